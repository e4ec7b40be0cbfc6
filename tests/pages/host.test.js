// What the renderer and its host owe each other.
'use strict';
const fs = require('node:fs');
const path = require('node:path');
const { execFile } = require('node:child_process');
const { test } = require('node:test');
const { boot, page, el, frame, px, h, eq, RED, BLUE } = require('./page.js');

const run = (...options) => new Promise((done) => {
  execFile(process.execPath, [path.join(__dirname, 'ending.js'), ...options],
    (error, out, errors) => done({ code: error ? error.code : 0, signal: error?.signal ?? null, out, errors }));
});

test('the process may end while it draws', async () => {
  for (let round = 0; round < (process.env.ROUNDS ?? 3); round++) {
    const ends = await Promise.all([run('end'), run('exit'), run('throw')]);
    eq(ends.map(({ code, signal }) => [code, signal]), [[0, null], [3, null], [1, null]], ends[0].errors);
  }
});

test('a buffer that is too small is left alone', async () => {
  for (const size of [String(8 + 200 * 200 * 4 - 1), '8', 'none']) {
    const { code, out, errors } = await run('buffer', size);
    eq(code, 0, errors);
    const { about, written } = JSON.parse(out.trim().split('\n').at(-1));
    eq(written, false, size);
    eq(about.length, 1, about.join('\n'));
  }
});

test('sheets, insets and colours of the host reach the page', async () => {
  const { compileSync } = require(path.join(process.env.BIN, 'brindle_ochre_css.node'));
  const { files, importIndex } = compileSync({ src: {
    'app.ztss': Buffer.from(`
      .compiled { width: 100px; height: 50px; background-color: #f00 }
      .inset { height: env(safe-area-inset-top) }
      @media (prefers-color-scheme: dark) { .compiled { background-color: #00f } }`),
  } });
  const read = (name) => name === 'imports.bocssb' ? importIndex : files[name.replace('.bocssb', '.ztss')]?.content;
  const { shell } = await boot({ width: 375, height: 667, prepare: (fresh) => {
    fresh.setSafeAreaEdgeInsets(0, 44, 0, 0);
    fresh.setLoadResourceCallback(({ path: name }) => read(name));
    fresh.setLoadResourceAsyncCallback(({ path: name, request_id: id }) => fresh.notifyResourceLoad(id, read(name)));
  } });
  // A page with one box of the sheet's, and one as high as what the host keeps free.
  const open = async (id) => {
    const { ctx } = await page(id);
    const group = ctx.createStyleSheetIndexGroup();
    ctx.appendStyleSheetIndex('imports.bocssb', group);
    ctx.appendCompiledStyleSheets([{ path: 'app', scopeId: 0, groupId: group, prefix: '' }]);
    el('view').setClass('compiled');
    const inset = el('view');
    inset.setClass('inset');
    await frame();
    return inset;
  };
  const inset = await open(1);
  eq(px(50, 25), RED);
  eq(Math.round(await h(inset)), 44);
  shell.onPlatformBrightnessChanged(2); // Dark.
  await open(2);
  eq(px(50, 25), BLUE);
});

// What the renderer and its host owe each other.
'use strict';
const path = require('node:path');
const { test } = require('node:test');
const { boot, page, el, frame, px, h, eq, RED, BLUE } = require('./page.js');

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
  const open = async () => {
    const { ctx } = await page();
    const group = ctx.createStyleSheetIndexGroup();
    ctx.appendStyleSheetIndex('imports.bocssb', group);
    ctx.appendCompiledStyleSheets([{ path: 'app', scopeId: 0, groupId: group, prefix: '' }]);
    el('view').setClass('compiled');
    const inset = el('view');
    inset.setClass('inset');
    await frame();
    return inset;
  };
  const inset = await open();
  eq(px(50, 25), RED);
  eq(Math.round(await h(inset)), 44);
  shell.onPlatformBrightnessChanged(2); // Dark.
  await open();
  eq(px(50, 25), BLUE);
});

// What pages leave of themselves in the process.
'use strict';
const fs = require('node:fs');
const path = require('node:path');
const { test } = require('node:test');
const v8 = require('node:v8');
const vm = require('node:vm');
const { boot, close, page, el, t, frame, once, until, ok } = require('./page.js');

v8.setFlagsFromString('--expose-gc');
const collect = vm.runInNewContext('gc');
const memory = () => {
  collect();
  return process.memoryUsage.rss();
};

const MB = 1 << 20;

let shell;

test('a large page that was closed gives its memory back', async () => {
  ({ shell } = await boot({ width: 100, height: 100 }));
  await page();
  await frame();
  const before = memory();
  await page();
  for (let i = 0; i < 4000; i++) t('text', `${i}`, '', el('view', 'height:20px'));
  await frame();
  const grown = memory() - before;
  await page();
  await until(() => memory() < before + grown * 0.7, () => `${memory() - before} of ${grown} bytes are still there`);
});

test('a font is kept once, however many pages load it', async () => {
  const file = path.join(__dirname, '../../engine/text/tests/fonts/blocks.ttf');
  const font = Buffer.concat([fs.readFileSync(file), Buffer.alloc(8 * MB)]);
  shell.setLoadResourceAsyncCallback(({ request_id: id }) => shell.notifyResourceLoad(id, font));
  const load = async () => {
    const { ctx } = await page();
    await once((loaded) => {
      TarnwellGlobal.runtime.registerFontFaceCallback(loaded);
      ctx.loadFontFace('blocks', 'blocks.ttf', 1);
    });
  };
  for (let i = 0; i < 3; i++) await load();
  const before = memory();
  for (let i = 0; i < 20; i++) await load();
  const more = memory() - before;
  ok(more < 80 * MB, `${more / MB} MB more`);
});

test('a closed window gives its memory back, with the pictures of its styles', async () => {
  await page();
  const before = memory();
  const photo = fs.readFileSync(path.join(__dirname, 'half.png'));
  for (let i = 0; i < 200; i++) {
    const src = Buffer.concat([photo, Buffer.alloc(MB / 8, i)]).toString('base64');
    el('view', `background-image:url(data:image/png;base64,${src})`);
  }
  await frame();
  const grown = memory() - before;
  close();
  await until(() => memory() < before + grown * 0.1, () => `${(memory() - before) / MB} of ${grown / MB} MB are still there`);
});

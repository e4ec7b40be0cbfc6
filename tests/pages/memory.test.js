// What pages leave of themselves in the process.
'use strict';
const { execFileSync } = require('node:child_process');
const fs = require('node:fs');
const path = require('node:path');
const { test } = require('node:test');
const { setTimeout: sleep } = require('node:timers/promises');
const {
  boot, openWindow, closeWindow, page, el, t, animation, frame, key, once, until, gc, memory, px, ok,
} = require('./page.js');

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
  await until(() => memory() < before + grown * 0.7, () => `${memory() - before} of ${grown} MB are still there`);
});

// What later tests leave in the process would hide it.
test('a moving picture that is shown small takes one frame of its own size', async () => {
  await page();
  const before = memory();
  // Of 16 MB each. What was freed may count once more for each thread that draws.
  for (let i = 0; i < 16; i++) el('image', 'width:20px;height:2px', undefined, { src: animation(0, 2000) });
  await sleep(1000); // Each frame takes 100 ms.
  const more = memory() - before;
  ok(more < 450, `${more} MB more`);
});

// The answer is the last one.
function addRows(parent) {
  let row;
  for (let i = 0; i < 1500; i++) row = t('text', `${i}`, '', el('view', 'height:20px', parent));
  return row;
}

async function staysLevel(show) {
  let before;
  for (let i = 0; i < 15; i++) {
    await show();
    gc();
    if (i === 4) before = memory();
  }
  await until(() => memory() < before + 15, () => `${memory() - before} MB more`);
}

test('what scripts have taken out of a page goes with the window', async () => {
  await page();
  await staysLevel(async () => {
    let list;
    await openWindow(2, (root) => {
      list = el('view', '', root);
      addRows(list);
    });
    list.getParentNode().removeChild(list);
    await frame();
    closeWindow(2);
  });
});

test('a row that scripts keep of a page keeps nothing around it', async () => {
  const kept = [];
  await staysLevel(async () => {
    await page();
    kept.push(addRows());
    await frame();
  });
});

test('a font is kept once, however many pages load it', async () => {
  const file = path.join(__dirname, '../../engine/text/tests/fonts/blocks.ttf');
  const font = Buffer.concat([fs.readFileSync(file), Buffer.alloc(8 << 20)]);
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
  ok(more < 80, `${more} MB more`);
});

test('what each key makes of a long text goes with the next ones', async () => {
  await page();
  el('input', 'height:50px', undefined, { value: 'a '.repeat(25e3), maxLength: -1, maxLines: true, focus: true });
  await frame();
  const before = memory();
  await key(...Array(200).fill('backspace'));
  const grown = memory() - before;
  ok(grown < 100, `${grown} MB`);
});

test('frames of a moving picture go when the next ones are shown', async () => {
  await page();
  // Alone, and repeated beside itself.
  for (const left of [0, 6]) {
    const view = el('view', `width:20px;height:20px;background:url(${animation(0, 2000)}) ${left}px 0`);
    await frame();
    const before = memory();
    // Of 16 MB each.
    for (let frames = 0; frames < 25; frames++) {
      const last = String(px(left + 2, 2));
      await until(() => String(px(left + 2, 2)) !== last, () => `the picture stays ${last}`);
    }
    const more = memory() - before;
    ok(more < 200, `${more} MB more`);
    view.updateStyle('display:none');
  }
});

test('what a large SVG takes to be drawn is given back', async () => {
  await page();
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9">${'<path d="M0 0h1v1z"/>'.repeat(1e5)}</svg>`;
  shell.setLoadResourceAsyncCallback(({ request_id: id }) => shell.notifyResourceLoad(id, Buffer.from(svg)));
  el('image', 'width:9px;height:9px', undefined, { src: 'map.svg' });
  // Megabytes of the largest process that was started here.
  const largest = () => Math.max(...String(execFileSync('ps', ['--ppid', process.pid, '-o', 'rss='])).split('\n')) / 2 ** 10;
  await until(() => largest() > 100, () => 'the SVG is never drawn');
  await until(() => largest() < 50, () => `${largest()} MB are still there`);
});

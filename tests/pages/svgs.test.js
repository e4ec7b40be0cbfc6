// SVGs that are made to do harm, and the program that draws them: each test is a process of its own.
'use strict';
const fs = require('node:fs');
const { test } = require('node:test');
const { eq, ok } = require('./page.js');
const { run } = require('./host_process.js');

// Opens a page with an SVG for each of these, all in the same place. `ended` is called whenever one is there or
// has failed, with what has been heard of all so far, and the image.
const SVGS = `
  const frame = Buffer.from(new ArrayBuffer(8 + size)), images = {};
  const show_svgs = (contents, ended) => {
    shell.setLoadResourceAsyncCallback(({ path, request_id }) => {
      const svg = '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9">' + contents[path] + '</svg>';
      setImmediate(() => shell.notifyResourceLoad(request_id, Buffer.from(svg)));
    });
    shell.setNotifyWindowReadyCallback(() => {
      const context = new TarnwellGlobal.PageContext(1, 1);
      shell.notifyAppLaunch(1, 1, {});
      const root = context.createElement('empty', 'view');
      const heard = {};
      TarnwellGlobal.runtime.registerTriggerEventCallback((image, event) => {
        heard[Object.keys(images).find((name) => images[name] === image)] = event;
        ended(heard, image);
      });
      for (const name in contents) {
        const image = images[name] = context.createElement('empty', 'image');
        image.setStyle('position:absolute;width:20px;height:10px');
        image.setAttribute('src', name);
        root.appendChild(image);
      }
      context.attach(root);
      context.startRender(() => {});
    });
    open(1, frame.buffer);
  };`;

test('SVGs that are made to do harm are missing, and hold up nothing else', async () => {
  const { end, said, log } = await run(`${SVGS}
    const rect = '<rect width="9" height="9" fill="red"/>';
    const filtered = (filter) => '<filter id="f">' + filter + '</filter><g filter="url(#f)">' + rect + '</g>';
    const endless = filtered('<feTurbulence baseFrequency=".1" numOctaves="1000000000"/>');
    show_svgs({
      endless,
      replaced: endless,
      fatal: filtered('<feFlood width="0"/><feTile/>'),
      unreadable: '<style>' + ':not('.repeat(3e4) + 'a' + ')'.repeat(3e4) + '{}</style>',
      good: rect,
    }, (heard) => {
      if (Object.keys(heard).length < 4) return;
      const shown = setInterval(() => {
        if (frame.readUInt32BE(8) !== 0xff0000ff) return;
        clearInterval(shown);
        shell.destroyWindow(1);
        say(heard);
      }, 2);
    });
    // No more than two are drawn at once, so the next one would wait for those that take all time.
    const replacing = setInterval(() => {
      if (!images.replaced) return; // The window isn't there yet.
      clearInterval(replacing);
      images.replaced.setAttribute('src', 'another');
    }, 300);`);
  eq([end, said], [0, [[{ replaced: 'load', fatal: 'error', unreadable: 'error', good: 'load' }]]], log);
  for (const name of ['fatal', 'unreadable']) ok(log.includes(`load ${name} fail`), log);
  // The window and the process have ended in the middle of the endless one.
  ok(!log.includes('it takes too long to draw'), log);
});

test('as long as svg_painter is missing beside the add-on, SVGs are, too, and the log says once why', async () => {
  const { BIN } = process.env;
  const copy = fs.mkdtempSync(`${BIN}/copy-`);
  try {
    for (const name of ['tarnwell.node', 'libapp.so']) fs.linkSync(`${BIN}/${name}`, `${copy}/${name}`);
    process.env.BIN = copy;
    const { said, log } = await run(`${SVGS}
      show_svgs({ a: '', b: '', c: '' }, (heard, image) => {
        const events = Object.values(heard);
        if (events.length < 3) return;
        say(...events);
        if (events.includes('load')) return shell.destroyWindow(1);
        require('node:fs').linkSync(process.env.BIN + '/../svg_painter', process.env.BIN + '/svg_painter');
        image.setAttribute('src', 'd');
      });`);
    eq(said.map((events) => events.sort()), [['error', 'error', 'error'], ['error', 'error', 'load']], log);
    eq(log.split(`${copy}/svg_painter can't be started: No such file or directory`).length, 2, log);
  } finally {
    process.env.BIN = BIN;
    fs.rmSync(copy, { recursive: true });
  }
});

// A process of its own for host.test.js: draws without end and then ends itself in the way that it is told,
// or opens a window with a buffer of this size and prints what the host is told.
'use strict';
const path = require('node:path');
const { setTimeout: sleep } = require('node:timers/promises');

const [how, size] = process.argv.slice(2);
const addon = path.join(process.env.BIN, 'tarnwell.node');
require(addon);
const shell = new TarnwellShell();
const buffer = size === 'none' ? undefined : new ArrayBuffer(Number(size ?? 8 + 200 * 200 * 4));

if (how === 'buffer') {
  const about = [];
  shell.setSendLogCallback((...parts) => {
    const line = parts.map((part) => JSON.stringify(part)).join(' ');
    if (/buffer/i.test(line)) about.push(line);
  });
  shell.setNotifyRouteDoneCallback(async () => {
    for (const start = Date.now(); !about.length && Date.now() - start < 20e3;) await sleep(10);
    await sleep(100); // For a second line, which would be one too many.
    console.log(`\n${JSON.stringify({ about, written: buffer ? new Uint8Array(buffer).some(Boolean) : false })}`);
    shell.destroyWindow(1);
  });
}

shell.setNotifyWindowReadyCallback(() => {
  shell.notifyAppLaunch(1, 1, {});
  const page = new TarnwellGlobal.PageContext(1, 1);
  const root = page.createElement('empty', 'view');
  page.attach(root);
  page.startRender(() => {});
  if (how === 'buffer') return root.setStyle('background-color:#f00');
  let step = 0;
  const draw = () => {
    root.updateStyle(`background-color:rgb(${++step % 256},0,0)`);
    if (step < 20) return setTimeout(draw, 5);
    if (how === 'end') return shell.destroyWindow(1);
    if (how === 'exit') process.exit(3);
    throw new Error('on purpose');
  };
  draw();
});
shell.createWindow(1, process.env.BIN, 100, 100, 2, true, buffer, addon);

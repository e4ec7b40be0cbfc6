// Windows close while their photos are still loading, and the process ends all the same.
'use strict';
const assert = require('node:assert/strict');
const { spawnSync } = require('node:child_process');
const path = require('node:path');
const { test } = require('node:test');
const { PATIENCE } = require('./page.js');

// Shows 60 photos in each of `count` windows, one after the other, and closes it after a while.
function showPhotos(addon, photo, count, exit_code) {
  require(addon);
  const shell = new TarnwellShell();
  shell.setLoadResourceAsyncCallback(({ request_id }) => {
    setImmediate(() => shell.notifyResourceLoad(request_id, photo));
  });
  const buffers = [];
  const open = (id) => {
    buffers.push(Buffer.from(new ArrayBuffer(8 + 750 * 1334 * 4)));
    shell.createWindow(id, require('node:path').dirname(addon), 375, 667, 2, true, buffers.at(-1).buffer, addon);
  };
  shell.setNotifyWindowReadyCallback((id) => {
    const ctx = new TarnwellGlobal.PageContext(id, id);
    shell.notifyAppLaunch(id, id, {});
    const root = ctx.createElement('empty', 'view');
    ctx.attach(root);
    ctx.startRender(() => {
      for (let i = 0; i < 60; i++) {
        const image = ctx.createElement('empty', 'image');
        image.setStyle('width:300px;height:10px');
        image.setAttribute('src', `${id}/${i}.png`);
        root.appendChild(image);
      }
      setTimeout(() => {
        if (id === count && exit_code) process.exit(exit_code);
        shell.destroyWindow(id);
        if (id < count) open(id + 1);
      }, 30 * id);
    });
  });
  open(1);
}

for (const exit_code of [0, 3]) {
  test(`ends with ${exit_code} while photos load`, () => {
    const addon = path.join(process.env.BIN, 'tarnwell.node');
    const photo = path.join(__dirname, 'half.png');
    const script = `(${showPhotos})(${JSON.stringify(addon)}, require('fs').readFileSync(${JSON.stringify(photo)}), 5, ${exit_code})`;
    const { status, signal } = spawnSync(process.execPath, ['-e', script], { timeout: PATIENCE, stdio: 'ignore' });
    assert.deepEqual([status, signal], [exit_code, null]);
  });
}

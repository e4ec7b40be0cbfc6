// Everybody waits for everybody: two windows are asked for at once, and a page of each starts as soon as
// its window is ready, while the renderer's threads ask the host for the page's stylesheets.
'use strict';
const path = require('node:path');
const { test } = require('node:test');
const { until, eq, RED, BLUE } = require('./page.js');
const { run } = require('./host_process.js');

const SIZE = 50;
const addon = path.join(process.env.BIN, 'tarnwell.node');

test('two windows open at once and start their pages inside of "ready"', async () => {
  const { compileSync } = require(path.join(process.env.BIN, 'brindle_ochre_css.node'));
  const { files, importIndex } = compileSync({ src: {
    'page1.ztss': Buffer.from('.all { width: 100%; height: 50px; background-color: #f00 }'),
    'page2.ztss': Buffer.from('.all { width: 100%; height: 50px; background-color: #00f }'),
  } });
  require(addon);
  const shell = new TarnwellShell();
  shell.setLoadResourceCallback(({ path: name }) =>
    name === 'imports.bocssb' ? importIndex : files[name.replace('.bocssb', '.ztss')]?.content);

  shell.setNotifyWindowReadyCallback((id) => {
    const context = new TarnwellGlobal.PageContext(id, id);
    shell.notifyAppLaunch(id, id, { backgroundColorContent: '#fff' });
    const groupId = context.createStyleSheetIndexGroup();
    context.appendStyleSheetIndex('imports.bocssb', groupId);
    context.appendCompiledStyleSheets([{ path: `page${id}`, scopeId: 0, groupId, prefix: '' }]);
    const root = context.createElement('empty', 'view');
    root.setClass('all');
    context.attach(root);
    context.startRender(() => {});
  });
  const frames = [1, 2].map((id) => {
    const frame = Buffer.from(new ArrayBuffer(8 + SIZE * SIZE * 16));
    shell.createWindow(id, process.env.BIN, SIZE, SIZE, 2, true, frame.buffer, addon);
    return frame;
  });
  const middle = (frame) => [...frame.subarray(8 + (SIZE * SIZE * 2 + SIZE) * 4).subarray(0, 3)];
  await until(() => String(frames.map(middle)) === String([RED, BLUE]), () => `only ${frames.map(middle)}`);
  for (const id of [1, 2]) shell.destroyWindow(id);
});

// Other cores are at work on them.
test('windows and the process end whatever their texts are doing', async () => {
  for (const delay of [0, 4, 8, 16, 32]) {
    const { end, said, log } = await run(`
      shell.setNotifyWindowReadyCallback((id) => {
        const context = new TarnwellGlobal.PageContext(id, id);
        shell.notifyAppLaunch(id, id, {});
        const root = context.createElement('empty', 'view');
        for (let i = 0; i < 1000; i++) root.appendChild(context.createTextNode('茶 tea ' + i));
        context.attach(root);
        context.startRender(() => {});
        setTimeout(() => {
          if (id === 4) process.exit(3);
          shell.destroyWindow(id);
          say(id);
          open(id + 1);
        }, ${delay});
      });
      open(1);`);
    eq([end, said.flat()], [3, [1, 2, 3]], log);
  }
});

for (const exit_code of [0, 3]) {
  test(`they do while photos load, with ${exit_code}`, async () => {
    const { end, log } = await run(`
      const photo = require('node:fs').readFileSync(${JSON.stringify(path.join(__dirname, 'half.png'))});
      shell.setLoadResourceAsyncCallback(({ request_id }) => {
        setImmediate(() => shell.notifyResourceLoad(request_id, photo));
      });
      const next = (id) => {
        const buffer = new ArrayBuffer(8 + 750 * 1334 * 4);
        shell.createWindow(id, process.env.BIN, 375, 667, 2, true, buffer, addon);
      };
      shell.setNotifyWindowReadyCallback((id) => {
        const context = new TarnwellGlobal.PageContext(id, id);
        shell.notifyAppLaunch(id, id, {});
        const root = context.createElement('empty', 'view');
        context.attach(root);
        context.startRender(() => {
          for (let i = 0; i < 60; i++) {
            const image = context.createElement('empty', 'image');
            image.setStyle('width:300px;height:10px');
            image.setAttribute('src', id + '/' + i + '.png');
            root.appendChild(image);
          }
          setTimeout(() => {
            if (id === 5 && ${exit_code}) process.exit(${exit_code});
            shell.destroyWindow(id);
            if (id < 5) next(id + 1);
          }, 30 * id);
        });
      });
      next(1);`);
    eq(end, exit_code, log);
  });
}

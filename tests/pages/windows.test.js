// Windows that open, are slow and end beside each other, and the end of the process with them.
'use strict';
const path = require('node:path');
const { test } = require('node:test');
const { until, eq, RED, BLUE } = require('./page.js');
const { run } = require('./host_process.js');

const SIZE = 50;
const addon = path.join(process.env.BIN, 'tarnwell.node');

// Everybody waits for everybody: two windows are asked for at once, and a page of each starts as soon as its window
// is ready, while the renderer's threads ask the host for the page's stylesheets.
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

for (const [what, draw] of Object.entries({
  'a page': '',
  'a picture on a page': "part.setAttribute('mode', 'picture')",
  'a picture for a script': 'part.takeSnapshot(1, 0, () => { taken = true; })',
})) {
  test(`${what} that is slow to draw holds no other window, nor its own end`, async () => {
    const { end, said, log } = await run(`
      const pages = {};
      const red = (id) => pages[id].pixels[0];
      const colour = (id, red) => pages[id].root.updateStyle('background-color:rgb(' + red + ',0,0)');
      const until = async (condition) => { while (!condition()) await new Promise((done) => setTimeout(done, 1)); };
      shell.setNotifyWindowReadyCallback((id) => {
        const context = new TarnwellGlobal.PageContext(id, id);
        const root = context.createElement('empty', 'view');
        Object.assign(pages[id], { context, root });
        colour(id, 1);
        shell.notifyAppLaunch(id, id, {});
        context.attach(root);
        context.startRender(() => {});
      });
      (async () => {
        for (const id of [1, 2]) {
          const buffer = new ArrayBuffer(8 + size);
          pages[id] = { pixels: new Uint8Array(buffer, 8) };
          open(id, buffer);
        }
        await until(() => red(1) === 1 && red(2) === 1);
        const add = (tag, style, parent) => {
          const element = pages[1].context.createElement('empty', tag);
          element.setStyle(style);
          parent.appendChild(element);
          return element;
        };
        const part = add('snapshot', '', pages[1].root), boxes = add('view', 'width:20px;height:10px', part);
        for (let i = 0; i < 5000; i++) {
          add('view', 'position:absolute;width:20px;height:10px;background-color:blue;filter:blur(100px)', boxes);
        }
        let taken = false;
        const blue = () => pages[1].pixels[2];
        ${draw};
        for (let step = 2; step < 12; step++) {
          colour(2, step);
          await until(() => red(2) === step);
        }
        say(blue(), taken);
        shell.destroyWindow(1);
        say(blue());
        shell.destroyWindow(2);
      })();`);
    eq([end, said], [0, [[0, false], [0]]], log);
  });
}

test('a window in place of one that was about to get ready hears of itself alone', async () => {
  const { end, said, log } = await run(`
    let ready, rendered;
    shell.setNotifyWindowReadyCallback((id) => {
      ready++;
      const context = new TarnwellGlobal.PageContext(id, id);
      shell.notifyAppLaunch(id, id, {});
      context.attach(context.createElement('empty', 'view'));
      context.startRender(rendered);
    });
    const shown = (id) => new Promise((done) => {
      ready = 0;
      rendered = done;
      open(id);
    });
    (async () => {
      await shown(1); // The second one opens within a few milliseconds.
      for (let round = 0; round < 40; round++) {
        open(2);
        for (const start = performance.now(); performance.now() - start < round / 8;) await new Promise(setImmediate);
        shell.destroyWindow(2);
        await shown(2);
        shell.destroyWindow(2);
        say(ready);
      }
      shell.destroyWindow(1);
    })();`);
  eq([end, said.flat()], [0, Array(40).fill(1)], log);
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
  test(`windows and the process end while photos load, with the code ${exit_code}`, async () => {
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

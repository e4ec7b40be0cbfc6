// The shell with its windows, and how a process with them ends.
'use strict';
const test = require('node:test');
const { eq, ok } = require('../../../tests/pages/page.js');
const { run } = require('../../../tests/pages/host_process.js');

test('ends', async () => {
  const ready = (script) => `shell.setNotifyWindowReadyCallback(() => { ${script} }); open(1);`;
  const rows = [
    ['', 0],
    [ready('shell.destroyWindow(1)'), 0],
    [ready('const timer = keep_drawing(show(1, () => { clearInterval(timer); shell.destroyWindow(1); }))'), 0],
    [ready('const timer = keep_drawing(show(1)); setTimeout(() => { shell.destroyWindow(1); clearInterval(timer); }, 50)'), 0],
    [ready('keep_drawing(show(1, () => process.exit(3)))'), 3],
    [ready("keep_drawing(show(1)); setTimeout(() => { throw new Error('on purpose'); }, 20)"), 1],
    ['open(1); process.exit(3)', 3],
    ['open(1); open(2); open(3); setTimeout(process.exit, 30, 3)', 3],
    // While that function is waited for.
    ['shell.setLoadResourceCallback(() => process.exit(3));' + ready(`
      const page = new TarnwellGlobal.PageContext(1, 1);
      page.appendStyleSheetIndex('a', page.createStyleSheetIndexGroup());`), 3],
  ];
  const times = Number(process.env.TIMES ?? 3);
  for (const [script, code] of rows) {
    const ends = await Promise.all(Array.from({ length: times }, async () => (await run(script)).end));
    eq(ends, ends.map(() => code), script);
  }
});

test('two windows in one tick; a page that starts while the first one gets ready', async () => {
  const { end, said } = await run(`
    const ready = [];
    shell.setNotifyRouteDoneCallback((id) => {
      say('route', id);
      if (id === 12) [1, 2].map((id) => shell.destroyWindow(id));
      else show(7, () => {}, () => shell.notifyNavigateTo(1, 7, 12, { backgroundColorContent: '#ff0000' }));
    });
    shell.setNotifyWindowReadyCallback((id) => {
      ready.push(id);
      if (id === 1) show(5);
    });
    open(1);
    open(2);
    process.on('exit', () => say(ready.sort()));`);
  eq([end, said], [0, [['route', 0], ['route', 12], [[1, 2]]]]);
});

test('promises and ticks of a callback come before the next task', async () => {
  const { said } = await run(`
    shell.setNotifyBootstrapDoneCallback(() => {
      say('bootstrap');
      Promise.resolve().then(() => say('promise'));
      process.nextTick(() => say('tick'));
    });
    shell.setNotifyWindowReadyCallback(() => { say('ready'); shell.destroyWindow(1); });
    open(1);`);
  eq(said.flat(), ['bootstrap', 'tick', 'promise', 'ready']);
});

test('frames go where there is room for them', async () => {
  const frame = (buffer) => run(`
    const buffer = ${buffer};
    const bytes = buffer && new Int32Array(buffer.buffer ?? buffer, buffer.byteOffset ?? 0, 2);
    const logs = [];
    shell.setSendLogCallback((entry) => logs.push(entry));
    const end = () => {
      if (!logs.length && !(bytes?.[0] >= 2)) return setTimeout(end, 5);
      say(bytes?.[0], bytes?.[1], logs.map(({ type }) => type), logs[0]?.log.slice(0, 71));
      shell.destroyWindow(1);
    };
    shell.setNotifyWindowReadyCallback(() => show(1, () => setTimeout(end, 200)));
    open(1, buffer);`);
  const complaint = (room) => `frame size exceeds buffer size, frame size: 3200, buffer size: ${room}`;
  const [exact] = (await frame('new ArrayBuffer(size + 8)')).said;
  ok(exact[0] >= 2);
  eq(exact.slice(1), [3200, [], null]);
  const [view] = (await frame('new Uint8Array(new ArrayBuffer(size + 16), 8)')).said;
  ok(view[0] >= 2);
  for (const [buffer, room] of [['new ArrayBuffer(size + 7)', 3199], ['new ArrayBuffer(8)', 0], ['null', 0]]) {
    const [[counter, , types, log]] = (await frame(buffer)).said;
    eq([counter || 0, types, log.startsWith(complaint(room).slice(0, 71))], [0, [2], true], buffer);
  }
});

test('a host may have a TarnwellGlobal of its own, even a frozen one', async () => {
  for (const own of ['{ own: 1 }', 'Object.freeze({ own: 1 })']) {
    const { end, said } = await run(`
      var TarnwellGlobal = ${own};
      shell.setNotifyWindowReadyCallback(() => {
        say(TarnwellGlobal.own, typeof TarnwellGlobal.workletModule.MutableValue);
        show(1, () => shell.destroyWindow(1));
      });
      open(1);`);
    eq([end, said], [0, [[1, 'function']]], own);
  }
});

test('a host without functions for images has none', async () => {
  const { end, said } = await run(`
    const sources = ['/missing.png', 'https://nowhere/missing.png'];
    shell.setNotifyWindowReadyCallback(() => {
      TarnwellGlobal.runtime.registerTriggerEventCallback((image, event) => {
        say(event);
        sources.pop();
        if (!sources.length) shell.destroyWindow(1);
      });
      const context = new TarnwellGlobal.PageContext(1, 1);
      shell.notifyAppLaunch(1, 1, {});
      const root = context.createElement('empty', 'view');
      for (const src of sources) {
        const image = context.createElement('empty', 'image');
        image.setStyle('width:10px;height:10px');
        image.setAttribute('src', src);
        root.appendChild(image);
      }
      context.attach(root);
      context.startRender(() => {});
    });
    open(1);`);
  eq([end, said], [0, [['error'], ['error']]]);
});

test('a Worker can load the add-on, but opens nothing', async () => {
  const { end, said } = await run(`
    const { Worker } = require('worker_threads');
    const worker = new Worker(\`
      require(process.env.BIN + '/tarnwell.node');
      let message;
      try { new TarnwellShell(); } catch (error) { message = error.message; }
      require('worker_threads').parentPort.postMessage([message, TarnwellDebugInfo.tarnwell_version]);\`, { eval: true });
    worker.on('message', (answer) => say(...answer));
    worker.on('exit', (code) => {
      say(code);
      shell.setNotifyWindowReadyCallback((id) => { say(id); shell.destroyWindow(1); });
      open(1);
    });`);
  eq([end, said], [0, [['tarnwell.node is in use by another thread', '1.4.0'], [0], [1]]]);
});

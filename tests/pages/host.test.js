// What the renderer and its host owe each other.
'use strict';
const { spawnSync } = require('node:child_process');
const path = require('node:path');
const { test } = require('node:test');
const {
  boot, close, page, el, frame, px, shows, h, key, once, until, busyUntil, eq, ok, RED, BLUE,
} = require('./page.js');
const { run } = require('./host_process.js');

let shell;

test('sheets, insets and colours of the host reach the page', async () => {
  const { compileSync } = require(path.join(process.env.BIN, 'brindle_ochre_css.node'));
  const { files, importIndex } = compileSync({ src: {
    'app.ztss': Buffer.from(`
      .compiled { width: 100px; height: 50px; background-color: #f00 }
      .inset { height: env(safe-area-inset-top) }
      @media (prefers-color-scheme: dark) { .compiled { background-color: #00f } }`),
  } });
  const read = (name) => name === 'imports.bocssb' ? importIndex : files[name.replace('.bocssb', '.ztss')]?.content;
  ({ shell } = await boot({ width: 375, height: 667, prepare: (fresh) => {
    fresh.setSafeAreaEdgeInsets(0, 44, 0, 0);
    fresh.setLoadResourceCallback(({ path: name }) => read(name));
    fresh.setLoadResourceAsyncCallback(({ path: name, request_id: id }) => fresh.notifyResourceLoad(id, read(name)));
  } }));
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

test('a host that hides "process" from scripts can load the add-on', () => {
  const addon = JSON.stringify(path.join(process.env.BIN, 'tarnwell.node'));
  for (const property of ['value: undefined', 'get() { throw Error(); }']) {
    const { status, stderr } = spawnSync(process.execPath, ['-e', `
      Object.defineProperty(globalThis, 'process', { ${property} });
      require(${addon});
      new TarnwellShell();`]);
    eq([property, status], [property, 0], String(stderr));
  }
});

test('other add-ons get their own libraries, and not those of the renderer', () => {
  eq(require(path.join(process.env.BIN, 'neighbour.node')).version, 7);
});

test('scripts that listen slowly hear where things are by now', async () => {
  await page();
  const view = el('scrollview', 'height:300px', undefined, { scrollY: true });
  for (const colour of ['#f00', '#00f']) el('view', `height:2000px;background-color:${colour}`, view);
  view.setAttribute('scrollTop', 1850);
  const heard = [];
  TarnwellGlobal.runtime.registerMouseCallback(({ type, clientY }) => heard.push([type, clientY]));
  TarnwellGlobal.runtime.registerTouchCallback(({ type, changedTouches: [{ clientY }] }) => heard.push([type, clientY]));
  view.onScrollEvent((top, left, width, height, x, y) => heard.push(['scroll', top + y]));
  await frame();
  heard.length = 0;
  for (let y = 290; y > 250; y--) shell.dispatchTouchOverEvent(1, 10, y);
  shell.dispatchTouchStartEvent(1, 10, 250);
  for (let y = 250; y >= 50; y--) shell.dispatchTouchMoveEvent(1, 10, y);
  busyUntil(() => shows(BLUE, 10, 10));
  await frame();
  eq(heard, [['mousemove', 251], ['touchstart', 250], ['touchmove', 50], ['scroll', 1850]]);
  shell.dispatchTouchEndEvent(1, 10, 50);
});

test('scripts that need longer for each frame than it lasts leave the host its turn', async () => {
  await page();
  const view = el('scrollview', 'height:300px', undefined, { scrollY: true });
  el('view', 'height:90000px', view);
  await frame();
  let reports = 0;
  const had_turn = once((done) => view.onScrollEvent(() => {
    if (reports++ === 0) setTimeout(() => done(reports), 1);
    busyUntil(() => false, 30);
  }));
  view.scrollTo({ top: 80000, animated: true, duration: 3000 });
  ok(await had_turn < 9);
});

test('what was copied is there for others after the last window has closed', async () => {
  const { root } = await page();
  const input = el('input', 'width:200px;height:20px', null, { value: 'tea' });
  let value;
  input.onKeyboardValueChange((text) => { value = text; });
  root.appendChild(input);
  input.focus();
  await frame();
  await key('ctrl+a', 'ctrl+c', 'end', 'ctrl+v');
  await until(() => value === 'teatea', () => `not copied: ${value}`);
  close();
  const { said } = await run(`
    let input; // The collector would take one that only the closed window has known, and what it is to hear.
    shell.setNotifyWindowReadyCallback(() => {
      const context = new TarnwellGlobal.PageContext(1, 1);
      shell.notifyAppLaunch(1, 1, {});
      input = context.createElement('empty', 'input');
      input.onKeyboardShow(() => shell.dispatchKeyboardEvent(1, 86, 0, 1, 2)); // Ctrl and V.
      input.onKeyboardValueChange((text) => {
        say(text);
        shell.destroyWindow(1);
        for (const start = Date.now(); Date.now() - start < 20;); // The host hears the rest before it ends.
      });
      input.onKeyboardComplete((text) => say('left', text));
      context.attach(input);
      context.startRender(() => input.focus());
    });
    open(1);`);
  eq(said, [['tea'], ['left', 'tea']]);
});

// What scripts hear of elements, and what the shell takes of the host's objects.
'use strict';
const fs = require('node:fs');
const path = require('node:path');
const { test } = require('node:test');
const { boot, page, el, frame, px, rect, once, until, sooner_or_later, eq, ok, RED, BLUE, WHITE } = require('./page.js');

const logs = [];
let shell;

test.before(async () => {
  ({ shell } = await boot({ width: 100, height: 100, prepare: (fresh) => fresh.setSendLogCallback(({ log }) => logs.push(log)) }));
});

test('an element that was removed stands nowhere', async () => {
  const { root } = await page();
  const box = el('view', 'width:20px;height:10px');
  await frame();
  eq((await rect(box)).width, 20);
  root.removeChild(box);
  eq(Object.values(await rect(box)).filter(Boolean), []);
});

test('what is seen is measured from 0, not from -0', async () => {
  await page();
  const [{ rootBounds }] = await once((answer) => {
    el('view', 'width:10px;height:10px').setIntersectionListener({ thresholds: [0] }, answer);
  });
  eq(rootBounds, { x: 0, y: 0, width: 100, height: 100, top: 0, right: 100, bottom: 100, left: 0 });
});

test('a source that is none leaves the picture, and what is known of it', async () => {
  await page();
  const photo = fs.readFileSync(path.join(__dirname, 'half.png')).toString('base64');
  const image = el('image', 'width:100px;height:50px', undefined, { src: `data:image/png;base64,${photo}` });
  await until(() => image.getImageLoadInfo().loaded, () => 'the picture never came');
  for (const take of [() => image.setAttribute('src', null), () => image.removeAttribute('src')]) {
    take();
    eq(image.getImageLoadInfo().loaded, true, String(take));
  }
});

test('a function that comes too late to be called is reported, once for its event', async () => {
  await page();
  const [early, late, later] = [0, 1, 2].map(() => el('scrollview', 'height:10px', null));
  const { root } = await page();
  early.onScrollToLowerEvent(() => {});
  for (const view of [early, late, later]) root.appendChild(view);
  for (const listener of [() => {}, null, () => {}]) early.onScrollToLowerEvent(listener);
  late.onScrollEvent(() => {}); // One of those that may come at any time.
  eq(logs, []);
  for (const view of [late, later]) view.onScrollToLowerEvent(() => {});
  eq(logs, ['onScrollToLowerEvent counts only if it is registered before the element is shown']);
});

test('what a page gets wrong is told', async () => {
  const { ctx } = await page();
  logs.length = 0;
  const view = el('scrollview', '', undefined, { scrollY: 'true', scrollX: false, scrollTop: '5px', lowerThreshold: null });
  view.setAttributes({ scrollY: true, type: 'list' });
  eq(logs, ["scrollview: scrollY can't be the text 'true'"]);
  new TarnwellGlobal.PageContext(5, 1).startRender();
  eq(logs.splice(1), ['nothing is shown: startRender has to come after attach']);
});

test('of what an element is given it reads only what it makes something of', async () => {
  await page();
  const touched = [];
  const tree = { get parent() { return touched.push('parent'); } }; // It may lead to the whole program.
  for (const tag of ['view', 'scrollview', 'image', 'picker-view-column', 'nestedscrollheader']) {
    const element = el(tag, '', undefined, { node: tree });
    element.setAttributes({ node: tree, hidden: true });
    element.createIntersectionObserver(tree, null, [0], () => {});
  }
  eq(touched, []);
});

test("a page's colour and flags are read, and nothing else of its configuration", async () => {
  const touched = [];
  const spy = (object) => Object.defineProperty(object, 'page', { enumerable: true, get: () => touched.push('page') });
  class Config { get backgroundColorContent() { return '#00f'; } }
  const configs = [
    [spy({ backgroundColorContent: '#f00' }), RED],
    [spy(Object.create({ backgroundColorContent: '#f00' })), RED],
    [new Config(), BLUE],
    [{ backgroundColorContent: { toString: () => '#f00' } }, RED],
    [{}, WHITE],
    [null, WHITE],
  ];
  for (const [index, [config, colour]] of configs.entries()) {
    await page(10 + index, () => shell.notifyAppLaunch(1, 10 + index, config));
    await frame();
    eq(px(50, 50), colour, `configuration ${index}`);
  }
  const ctx = new TarnwellGlobal.PageContext(30, 1, spy({ defaultBlockLayout: true }));
  ctx.updateRouteConfig(spy({ forceSecondaryAnimation: true }));
  TarnwellGlobal.runtime.setFeatureFlags(spy({}));
  eq(touched, []);
  const thrower = { get backgroundColorContent() { throw new RangeError('bad colour'); } };
  let error;
  try { shell.notifyAppLaunch(1, 20, thrower); } catch (caught) { error = caught; }
  ok(error instanceof RangeError);
});

test('answers of the host are asked for bytes, and for nothing else', async () => {
  const touched = [];
  const deep = { get socket() { return touched.push('socket'); } };
  const photo = fs.readFileSync(path.join(__dirname, 'half.png'));
  // Each of them returns what it happens to have.
  shell.setHttpRequestCallback(({ request_id: id }) => {
    setImmediate(() => shell.notifyHttpRequestComplete(id, 200, 0, deep, photo));
    return deep;
  });
  shell.setLoadResourceAsyncCallback(({ request_id: id }) => {
    shell.notifyResourceLoad(id, deep);
    return deep;
  });
  const events = [];
  TarnwellGlobal.runtime.registerTriggerEventCallback((image, event) => events.push(event));
  await page();
  for (const src of ['https://host/half.png', '/none.png']) el('image', 'width:10px;height:10px', undefined, { src });
  await until(() => events.length === 2, () => `only ${events}`);
  eq([events.sort(), touched], [['error', 'load'], []]);
});

test("fingers take hardly more of the host's time than letters", async () => {
  const best = (dispatch) => Math.min(...Array.from({ length: 5 }, () => {
    const start = process.hrtime.bigint();
    for (let i = 0; i < 1000; i++) dispatch(i);
    return Number(process.hrtime.bigint() - start);
  }));
  await sooner_or_later(() => {
    const letters = best(() => shell.dispatchCharEvent(1, 97));
    shell.dispatchTouchStartEvent(1, 50, 50);
    const moves = best((i) => shell.dispatchTouchMoveEvent(1, 50 + i % 9, 50));
    shell.dispatchTouchEndEvent(1, 50, 50);
    ok(moves < 5 * letters, `${moves / letters} times as much`);
  });
});

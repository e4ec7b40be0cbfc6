// From loading the add-on to the first pages: pixels, touches, routes.
'use strict';
const { execFileSync } = require('node:child_process');
const test = require('node:test');
const {
  addon, boot, page, el, t, frame, rest, px, rect, tap, routeDone, once, eq, ok, RED, BLUE, WHITE,
} = require('./page.js');

let shell, buffer, told;

test('loads', () => {
  const before = Object.getOwnPropertyNames(globalThis);
  eq(Object.keys(require(addon)), []);
  eq(Object.getOwnPropertyNames(globalThis).filter((name) => !before.includes(name)),
    ['TarnwellShell', 'TarnwellDebugInfo']);
  eq(TarnwellDebugInfo.tarnwell_version, '1.4.0');
});

test('without a display it says so and leaves nothing behind', () => {
  const { DISPLAY, WAYLAND_DISPLAY, ...env } = process.env;
  const script = `try { require(${JSON.stringify(addon)}); } catch ({ code, message }) {
    process.stdout.write([code, message, typeof TarnwellShell, typeof TarnwellDebugInfo].join('; '));
  }`;
  eq(execFileSync(process.execPath, ['-e', script], { env, encoding: 'utf8', stdio: 'pipe' }),
    '-10001; tarnwell desktop init failed; undefined; undefined');
});

test('opens a window', async () => {
  ({ shell, buffer, told } = await boot({ width: 375, height: 667 }));
  eq(told, ['bootstrap', 1]);
  eq(Object.keys(TarnwellGlobal), [
    'requestGarbageCollectionForTesting', 'userAgent', 'features', 'NavigatorBinding', 'navigator', 'PageContext',
    'TabBarContext', 'AppBarContext', 'RuntimeBinding', 'runtime', 'WorkletBinding', 'workletModule',
    'GestureHandler', 'gestureHandlerModule']);

  const methods = Object.getPrototypeOf(shell);
  const names = Object.getOwnPropertyNames(methods).filter((name) => name !== 'constructor');
  eq(names.length, 30);
  for (const name of names) ok(!Reflect.deleteProperty(methods, name), name);
});

test('the first frame has a red box on the colour of the page', async () => {
  await page(3, () => shell.notifyAppLaunch(1, 3, { backgroundColorContent: '#0000ff' }));
  el('view', 'width:100px;height:100px;background-color:#f00');
  await frame();
  ok(buffer.readInt32LE(0) >= 2);
  eq(buffer.readUInt32LE(4), 750 * 1334 * 4);
  eq([px(0, 0), px(99, 99), px(100, 50), px(50, 100), px(374, 600)], [RED, RED, BLUE, BLUE, BLUE]);
});

test('a frame writes only the pixels that it changes', async () => {
  await page();
  const box = el('view', 'width:50px;height:50px;background-color:#f00');
  await frame();
  const [inside, outside] = [25, 100].map((y) => 8 + 4 * 750 * 2 * y);
  buffer[inside] = buffer[outside] = 7;
  box.updateStyle('background-color:#00f');
  await frame();
  eq([buffer[inside], buffer[outside]], [0, 7]);
});

test('pixels follow changes', async () => {
  const { root } = await page();
  const box = el('view', 'width:100px;height:100px;background-color:#f00');
  await frame();
  eq([px(50, 50), px(150, 50)], [RED, WHITE]);
  const drawn = buffer.readInt32LE(0);

  box.updateStyle('width:200px;background-color:#00f');
  await frame();
  eq([px(50, 50), px(150, 50)], [BLUE, BLUE]);
  ok(buffer.readInt32LE(0) > drawn);

  root.removeChild(box);
  await frame();
  eq([px(50, 50), px(150, 50)], [WHITE, WHITE]);
});

test('touches know their element and their place', async () => {
  const seen = [];
  TarnwellGlobal.runtime.registerTouchCallback((event) => seen.push(event));
  const { root } = await page();
  const box = el('view', 'width:100px;height:60px;margin:10px 0 0 20px');
  await frame();
  await tap(30, 20);
  await tap(200, 300);
  eq(seen.map((event) => event.type), ['touchstart', 'touchend', 'touchstart', 'touchend']);
  ok(seen[0].target === box && seen[1].target === box && seen[2].target === root && seen[3].target === root);
  eq(seen.map(({ changedTouches: [touch] }) => [touch.clientX, touch.clientY, 'x' in touch]),
    [[30, 20, false], [30, 20, false], [200, 300, false], [200, 300, false]]);

  seen.length = 0;
  box.setTouchEventNeedsLocalCoords();
  await tap(30, 20);
  eq([seen[0].touches.length, seen[1].touches.length, seen[1].changedTouches.length], [1, 0, 1]);
  eq([seen[0].touches[0].clientX, seen[0].touches[0].x, seen[0].touches[0].y], [30, 10, 10]);
});

test('words and pseudo-elements are touched as the element around them', async () => {
  const { ctx } = await page();
  ctx.appendStyleSheet('.b::before{content:"";display:block;width:50px;height:20px;margin-left:30px}');
  const seen = [];
  TarnwellGlobal.runtime.registerTouchCallback((event) => seen.push(event));
  const box = el('view', 'width:100px;margin:10px 0 0 20px;padding-left:5px');
  box.setClass('b');
  box.appendChild(ctx.createTextNode('words'));
  const text = t('text', 'more words', 'margin-left:20px;padding:3px 0 0 10px');
  for (const element of [box, text]) element.setTouchEventNeedsLocalCoords();
  await frame();
  for (const y of [20, 40, 60]) await tap(60, y);
  eq(seen.map(({ target }) => [target === box, target === text]), [1, 1, 1, 1, 0, 0].map((b) => [!!b, !b]));
  eq(seen.map(({ changedTouches: [touch] }) => [touch.x, touch.y]), [[40, 10], [40, 10], [40, 30], [40, 30], [40, 10], [40, 10]]);
  eq(await once((answer) => ctx.getNodeFromPoint(60, 20, answer)) === box, true);
});

test('goes to a page and back', async () => {
  const first = await page();
  el('view', 'width:100px;height:100px;background-color:#f00');
  await frame();
  await page(7, () => {
    shell.notifyNavigateTo(1, 7, 12, { backgroundColorContent: '#ffffff' });
    return 12;
  });
  el('view', 'width:50px;height:100px;background-color:#00f');
  await frame();
  eq([px(25, 50), px(75, 50)], [BLUE, WHITE]);

  shell.notifyNavigateBack(1, 7, 1, true, 13);
  await routeDone(13);
  await frame(first);
  eq([px(25, 50), px(75, 50)], [RED, RED]);
});

test('who goes back from a page that still loads comes to the one before, and stays there', async () => {
  const go = (id) => page(id, () => {
    shell.notifyNavigateTo(1, id, id, { backgroundColorContent: '#fff' });
    return id;
  });
  await page();
  await go(20);
  const top = await go(21);
  top.root.updateStyle('background-color:#f00');
  shell.notifyNavigateTo(1, 22, 22, {});
  shell.notifyNavigateBack(1, 22, 1, true, 23);
  await routeDone(23);
  await rest();
  eq(px(50, 50), RED);
  // It has loaded by now, and nobody wants it.
  const late = new TarnwellGlobal.PageContext(22, 1);
  const blue = late.createElement('empty', 'view');
  blue.setStyle('background-color:#00f');
  late.attach(blue);
  late.startRender();
  await frame(top);
  eq(px(50, 50), RED);
});

test('boxes stand where their classes put them', async () => {
  const { ctx } = await page();
  ctx.appendStyleSheet(`
    .a { width: 100px; height: 60px; margin: 10px 0 0 20px; background-color: #f00 }
    .b { width: 50%; height: 40px; background-color: #00f }`);
  const a = el('view');
  a.setClass('a');
  el('view').setClass('b');
  await frame();
  eq([px(20, 10), px(19, 10), px(119, 69), px(120, 69)], [RED, WHITE, RED, WHITE]);
  eq([px(187, 71), px(188, 71)], [BLUE, WHITE]);
  eq(await rect(a), { x: 20, y: 10, left: 20, top: 10, right: 120, bottom: 70, width: 100, height: 60 });
});

test('round corners cut off what is inside', async () => {
  await page();
  const round = el('view', 'width:100px;height:100px;overflow:hidden;border-radius:50px');
  el('view', 'width:100px;height:100px;background-color:#f00', round);
  await frame();
  eq([px(2, 2), px(50, 50)], [WHITE, RED]);
  round.updateStyle('overflow:visible');
  await frame();
  eq(px(2, 2), RED);
});

test('what a box does to the things behind it fades with the box', async () => {
  await page();
  const pane = el('view', 'width:20px;height:20px;backdrop-filter:invert(1);opacity:0');
  const seen = [];
  for (const opacity of [0, 0.5, 1]) {
    pane.updateStyle(`opacity:${opacity}`);
    await frame();
    seen.push(px(5, 5)[0]);
  }
  ok(seen[0] === 255 && Math.abs(seen[1] - 127) < 3 && seen[2] === 0, `${seen}`);
});

test('rows of broken heights touch, also when they are moved', async () => {
  await page();
  for (let i = 0; i < 10; i++) el('view', 'width:100px;height:33.2px;background-color:#f00;transform:translateX(5px)');
  await frame();
  for (let y = 0; y < 330; y += 0.5) eq([y, px(50, y)], [y, RED]);
});

test('words that take no touches', async () => {
  await page();
  const below = el('view', 'position:absolute;left:0;top:0;width:200px;height:100px');
  const above = t('text', 'Look through me '.repeat(9), 'position:absolute;left:0;top:0;width:200px;height:100px;pointer-events:none');
  const hit = () => seen.splice(0).map((event) => event.target)[0];
  const seen = [];
  TarnwellGlobal.runtime.registerTouchCallback((event) => seen.push(event));
  await frame();
  await tap(50, 10);
  ok(hit() === below);
  above.updateStyle('pointer-events:auto');
  await frame();
  await tap(50, 10);
  ok(hit() === above);
});

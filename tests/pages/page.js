// What page tests share: opens the renderer in this process, builds pages, reads their pixels and
// touches them. `boot` comes first, once in a file; elements go into the page that was opened last.
//
//   test('a red box', async () => {
//     await page();
//     el('view', 'width:100px;height:100px;background-color:#f00');
//     await frame();
//     eq(px(50, 50), RED);
//   });
'use strict';
const assert = require('node:assert/strict');
const fs = require('node:fs');
const path = require('node:path');
const { after } = require('node:test');
const { setTimeout: sleep } = require('node:timers/promises');
const v8 = require('node:v8');
const vm = require('node:vm');

const WINDOW = 1;
const RATIO = 2;       // Pixels in a point; the shell takes no other.
const PATIENCE = 300e3; // Milliseconds until something that doesn't come is a failure, also on a busy machine.

const RED = [255, 0, 0], BLUE = [0, 0, 255], WHITE = [255, 255, 255];
const eq = assert.deepEqual;
const ok = assert.ok;

// Frees what scripts have dropped.
v8.setFlagsFromString('--expose-gc');
const gc = vm.runInNewContext('gc');
// Megabytes of the process.
function memory() {
  gc();
  return process.memoryUsage.rss() / 2 ** 20;
}
// The ids of the processes that this one has started.
const children = () => fs.readdirSync('/proc/self/task').flatMap((thread) =>
  fs.readFileSync(`/proc/self/task/${thread}/children`, 'utf8').match(/\d+/g) ?? []);

// The folder of the built programs, which ctest tells. Who starts a test by hand gets the release build.
process.env.BIN = path.resolve(process.env.BIN ?? path.join(__dirname, '../../build/release/bin'));
const bundle = process.env.BIN; // Holds libapp.so.
const addon = path.join(process.env.BIN, 'tarnwell.node');

let shell, size, buffer, shown;
const routes = []; // The ids of finished routes, until somebody has waited for them.
let last_page = 1e6; // Beyond those that tests number themselves.

// An open window keeps the process alive.
function close() {
  shell?.destroyWindow(WINDOW);
  shell = shown = null;
}
after(close);

// Calls `start` with a function and waits for what that one gets.
async function once(start) {
  let late; // It would keep the process if `start` throws.
  try {
    return await new Promise((resolve, reject) => {
      late = setTimeout(reject, PATIENCE, new Error(`nobody answered: ${start}`));
      start(resolve);
    });
  } finally {
    clearTimeout(late);
  }
}

// The condition may be a promise's.
async function until(condition, complaint, patience = PATIENCE) {
  for (const start = Date.now(); !await condition(); await sleep(2)) {
    if (Date.now() - start > patience) assert.fail(complaint());
  }
}

// Keeps the thread of the scripts to itself until then.
function busyUntil(condition, patience = PATIENCE) {
  for (const start = Date.now(); !condition() && Date.now() - start < patience;);
}

// For what is there only for a moment: a busy machine misses that now and then, but a fault is there each time.
async function sooner_or_later(attempt) {
  for (let left = 9; ; left--) {
    try {
      return await attempt();
    } catch (error) {
      if (left === 0) throw error;
    }
  }
}

// The answer is the window's id, when it is ready.
function createWindow(id, width, height, hidden = true, pixels = new ArrayBuffer(8 + width * RATIO * height * RATIO * 4)) {
  return once((ready) => {
    shell.setNotifyWindowReadyCallback(ready);
    shell.createWindow(id, bundle, width, height, RATIO, hidden, pixels, addon);
  });
}

// Loads the add-on and opens the window. `prepare` gets the shell before that, to set callbacks. The
// answer holds the shell, the buffer with the frames, and what the shell has told: "bootstrap", then
// the id of the window.
async function boot({ width, height, prepare = () => {}, hidden = true }) {
  require(addon);
  shell = new TarnwellShell();
  size = { width, height };
  buffer = Buffer.from(new ArrayBuffer(8 + width * RATIO * height * RATIO * 4));
  const told = [];
  shell.setNotifyBootstrapDoneCallback(() => told.push('bootstrap'));
  shell.setNotifyRouteDoneCallback((id) => routes.push(id));
  prepare(shell);
  told.push(await createWindow(WINDOW, width, height, hidden, buffer.buffer));
  return { shell, buffer, told };
}

// Waits until the shell has told that this route has come to its end: 0 for a launch, else the id of
// the task. Touches count from then on.
async function routeDone(id) {
  await until(() => routes.includes(id), () => `route ${id} never ended, but ${routes}`);
  routes.splice(0, routes.indexOf(id) + 1);
}

// A fresh page, white, shown and ready for touches. Who wants to name it gives it an id. `open` tells the
// host's shell to go there; the answer is the id of the route, if it isn't a launch.
async function page(id = ++last_page, open = () => shell.notifyAppLaunch(WINDOW, id, { backgroundColorContent: '#fff' })) {
  const ctx = new TarnwellGlobal.PageContext(id, WINDOW);
  const route = open() ?? 0;
  const root = ctx.createElement('empty', 'view');
  root.setStyle(`width:${size.width}px;height:${size.height}px;font-size:16px;line-height:20px`);
  ctx.attach(root);
  shown = { ctx, root, colour: 0 };
  shown.corner = el('view', 'position:absolute;right:0;bottom:0;width:1px;height:1px;z-index:1000000');
  await once((done) => ctx.startRender(done));
  await routeDone(route);
  return shown;
}

// Another window, which shows what `fill` puts into its root. Nobody keeps the page: it ends when memory is freed.
async function openWindow(id, fill) {
  await createWindow(id, 50, 50);
  const ctx = new TarnwellGlobal.PageContext(id, id);
  shell.notifyAppLaunch(id, id, {});
  const root = ctx.createElement('empty', 'view');
  ctx.attach(root);
  fill(root);
  await once((done) => ctx.startRender(done));
  await routeDone(0);
}
const closeWindow = (id) => shell.destroyWindow(id);

// An element in `parent`; null: in none yet.
function el(tag, style = '', parent = shown.root, attributes = {}) {
  const element = shown.ctx.createElement('empty', tag);
  if (style) element.setStyle(style);
  for (const [name, value] of Object.entries(attributes)) element.setAttribute(name, value);
  parent?.appendChild(element);
  return element;
}

// An element with this text.
function t(tag, text, style, parent = shown.root) {
  const element = el(tag, style, null);
  element.appendChild(shown.ctx.createTextNode(text));
  parent?.appendChild(element);
  return element;
}

// The source of a moving picture: red, green, blue and yellow, each for 100 ms. 0 more rounds: it never ends. The
// colours fill its upper left corner, 6 by 6 pixels, and the rest is empty. By a URL of its own, for all places that
// show one play it together.
let animations = 0;
function animation(more_rounds, size = 6) {
  const bytes = fs.readFileSync(path.join(__dirname, 'colours.gif'));
  bytes[bytes.indexOf('NETSCAPE2.0') + 13] = more_rounds;
  for (const at of [6, 8]) bytes.writeUInt16LE(size, at);
  return `data:image/gif;number=${++animations};base64,${bytes.toString('base64')}`;
}

// Waits until the buffer shows all that was done so far. Frames without changes are never drawn, so the
// page's lower right corner changes its colour, twice: a frame may still be on its way into the buffer
// when its colour is seen there, but not when that of the next one is.
async function frame(of = shown) {
  for (let i = 0; i < 2; i++) {
    of.colour = of.colour % 250 + 1;
    const colour = [of.colour, 100, 200];
    of.corner.updateStyle(`background-color:rgb(${colour})`);
    await until(() => shows(colour, size.width - 1, size.height - 1),
      () => `frame ${buffer.readInt32LE(0)} is still the last one, without the page's changes`);
  }
  await rect(of.corner); // Scripts hear this behind all that happened in these frames.
}

// Waits until no frame has come for a while, and makes none itself: for pages that have to get there alone.
async function rest() {
  const start = Date.now();
  for (let count; count !== (count = buffer.readInt32LE(0)); await sleep(100)) {
    if (Date.now() - start > PATIENCE) assert.fail('the page never rests');
  }
}

// Red, green and blue of the pixel at this point of the window.
function px(x, y) {
  const at = 8 + (y * RATIO * size.width * RATIO + x * RATIO) * 4;
  return [...buffer.subarray(at, at + 3)];
}

const shows = (colour, x, y) => String(px(x, y)) === String(colour);
const comes = (colour, x, y, what = 'the page') =>
  until(() => shows(colour, x, y), () => `${what} shows ${px(x, y)} at ${x}, ${y}, and never ${colour}`);

// Where an element stood in the last frame.
const rect = (element) => once((answer) => element.getBoundingClientRect(answer, true));
const h = async (element) => (await rect(element)).height;
// How far a scroll view has gone, and how large its content is.
const position = (view) => once((answer) => view.getScrollPosition(answer));

// All of these return when the page has heard of the input and shows what it made of it.
async function tap(x, y) {
  shell.dispatchTouchStartEvent(WINDOW, x, y);
  shell.dispatchTouchEndEvent(WINDOW, x, y);
  await frame();
}

// The finger rests before it leaves, so that nothing glides on.
async function drag([x, y], [to_x, to_y]) {
  shell.dispatchTouchStartEvent(WINDOW, x, y);
  for (let i = 1; i <= 10; i++) {
    await sleep(8);
    shell.dispatchTouchMoveEvent(WINDOW, x + (to_x - x) * i / 10, y + (to_y - y) * i / 10);
  }
  await sleep(80); // A rest of 50 counts, and timers are not that exact.
  shell.dispatchTouchEndEvent(WINDOW, to_x, to_y);
  await frame();
}

async function type(text) {
  for (const character of text) shell.dispatchCharEvent(WINDOW, character.codePointAt(0));
  await frame();
}

// The codes of GLFW. Letters and digits have those of their capitals.
const KEYS = {
  escape: 256, enter: 257, tab: 258, backspace: 259, delete: 261, right: 262, left: 263, down: 264, up: 265,
  pageup: 266, pagedown: 267, home: 268, end: 269, space: 32,
};
const MODIFIERS = { shift: 1, ctrl: 2, alt: 4, super: 8 };

// "a", "enter", "ctrl+shift+left": all in one tick, and without a wait.
function press(...combinations) {
  for (const combination of combinations) {
    const modifiers = combination.split('+');
    const name = modifiers.pop();
    const code = KEYS[name] ?? name.toUpperCase().codePointAt(0);
    const bits = modifiers.reduce((sum, modifier) => sum | MODIFIERS[modifier], 0);
    for (const pressed of [1, 0]) shell.dispatchKeyboardEvent(WINDOW, code, 0, pressed, bits);
  }
}
async function key(...combinations) {
  press(...combinations);
  await frame();
}

module.exports = {
  addon, boot, createWindow, openWindow, closeWindow, close, page, el, t, animation, frame, rest, px, shows, comes, rect, h,
  position, tap, drag, type, press, key, once, until, busyUntil, sooner_or_later, routeDone, gc, memory, children, eq, ok, PATIENCE,
  RED, BLUE, WHITE,
};

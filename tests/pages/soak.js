// A long day of use in some minutes: random pages, routes, windows and relaunches. What the process holds of
// memory, threads and files has to be level. By hand, for MINUTES, 5 unless told:
//   scripts/with-display node --test tests/pages/soak.js
'use strict';
const fs = require('node:fs');
const path = require('node:path');
const { test } = require('node:test');
const { setTimeout: sleep } = require('node:timers/promises');
const { addon, boot, page, el, t, frame, drag, type, once, routeDone, ok } = require('./page.js');
const { RandomPage } = require('./random_page.js');
const { worklet, startWorklets } = require('./worklet.js');
const { randomChoices } = require('../../scripts/browser_cases.js');

const WIDTH = 200, HEIGHT = 300, TIME = Number(process.env.MINUTES ?? 5) * 60e3;
const seed = Number(process.env.SEED ?? 1);
const { below, chance, pick } = randomChoices(seed);
const PICTURE = fs.readFileSync(path.join(__dirname, 'half.png'));
const FONT = fs.readFileSync(path.join(__dirname, '../../engine/text/tests/fonts/blocks.woff2'));

let shell, W, number = 1;
const pages = []; // Of the window, from the bottom.

// What an app's page has: a random tree, pictures, a font, fields, and worklets that call back.
async function fill(shown) {
  shown.ctx.appendStyleSheet('@font-face{font-family:Blocks;src:url(fonts/blocks.woff2)}');
  const box = el('view', 'width:200px;height:200px');
  const random = new RandomPage(++number, box);
  for (let i = 0; i < 60; i++) random.edit();
  t('text', 'words', 'font-family:Blocks');
  const list = el('scrollview', 'height:60px', shown.root, { scrollY: true, type: pick('list', 'custom') });
  for (let i = 0; i < 40; i++) {
    const src = `${pick('images/', 'http://host/')}${below(50)}.png`;
    el('image', 'width:100px;height:30px', el('view', `height:30px;background-image:url(images/${below(50)}.png)`, list), { src });
  }
  const x = W.makeMutable(0);
  const heard = () => list.updateStyle(`opacity:0.${below(9)}`);
  const mapperId = W.startMapper(1, worklet((window, tags = []) => {
    const { x, heard } = jsThis._closure;
    for (const tag of tags) workletUIModule.updateNodeStyle(tag, `transform:translateX(${x.value}px)`);
    heard.__callAsync();
  }, { x, heard }), [x], []);
  box.addAnimatedStyle({ mapperId, initialStyle: '' });
  const key = `onGestureHandlerEvent-${mapperId}`;
  W.registerEventHandler(key, worklet(() => jsThis._closure.heard.__callAsync(), { heard }));
  TarnwellGlobal.gestureHandlerModule.attachGestureHandler(mapperId, 3, { tag: 'pan' }, box);
  shown.leave = () => W.unregisterEventHandler(key);
  x.value = below(20);
  await frame();
  if (chance(0.3)) await drag([100, 250], [100, 210]);
  if (chance(0.2)) {
    el('input', 'position:absolute;top:0;width:100px;height:20px', shown.root, { focus: true });
    await type('tea');
  }
}

const closed = (left) => left.forEach(({ leave }) => leave());

async function go(route) {
  const id = ++number, options = { backgroundColorContent: '#fff' };
  const shown = await page(id, () => {
    if (route === 'notifyNavigateTo' || route === 'notifyRedirectTo') {
      shell[route](1, id, id, options);
      return id;
    }
    shell[route](1, id, options);
  });
  if (route === 'notifyRedirectTo') closed(pages.splice(-1));
  else if (route !== 'notifyNavigateTo') closed(pages.splice(0));
  pages.push(shown);
  await fill(shown);
}

async function back() {
  const delta = 1 + below(pages.length - 1), task = ++number;
  shell.notifyNavigateBack(1, 0, delta, chance(0.5), task);
  await routeDone(task);
  closed(pages.splice(-delta));
  await frame(pages.at(-1));
}

// Another window, which may be left as soon as it is there.
async function another() {
  const id = ++number;
  await once((ready) => {
    shell.setNotifyWindowReadyCallback(ready);
    shell.createWindow(id, process.env.BIN, 50, 50, 2, true, new ArrayBuffer(8 + 50 * 50 * 16), addon);
  });
  const context = new TarnwellGlobal.PageContext(id, id);
  shell.notifyAppLaunch(id, id, {});
  const root = context.createElement('empty', 'view');
  context.attach(root);
  for (let i = 0; i < 20; i++) {
    const image = context.createElement('empty', 'image');
    image.setAttribute('src', `images/${below(50)}.png`);
    root.appendChild(image);
  }
  if (chance(0.5)) {
    await once((done) => context.startRender(done));
    await routeDone(0);
  }
  shell.destroyWindow(id);
}

const state = () => ({
  MB: process.memoryUsage.rss() / 2 ** 20,
  threads: fs.readdirSync('/proc/self/task').length,
  files: fs.readdirSync('/proc/self/fd').length,
});

test(`${TIME / 60e3} minutes of use, with the seed ${seed}`, async () => {
  ({ shell } = await boot({
    width: WIDTH, height: HEIGHT,
    prepare: (shell) => {
      shell.setLoadResourceAsyncCallback(({ path, request_id }) =>
        setTimeout(() => shell.notifyResourceLoad(request_id, path.startsWith('fonts/') ? FONT : PICTURE), below(20)));
      shell.setHttpRequestCallback(({ request_id }) =>
        setTimeout(() => shell.notifyHttpRequestComplete(request_id, 0, 200, {}, PICTURE), below(200)));
    },
  }));
  W = startWorklets();
  await go('notifyAppLaunch');

  // The least of each sixth counts: what is free is given back now and then.
  const least = [];
  let steps = 0;
  for (let sixth = 1; sixth <= 6; sixth++) {
    const states = [];
    for (const end = Date.now() + TIME / 6; Date.now() < end; steps++) {
      if (pages.length > 1 && chance(0.5)) await back();
      else if (chance(0.2)) await another();
      else await go(pick(...Array(3).fill('notifyNavigateTo'), 'notifyRedirectTo', 'notifyReLaunch', 'notifyAutoReLaunch'));
      states.push(state());
      if (chance(0.05)) await sleep(1000);
    }
    least.push(Object.fromEntries(Object.keys(states[0]).map((name) => [name, Math.min(...states.map((state) => state[name]))])));
    console.log(steps, 'steps;', Object.entries(least.at(-1)).map(([name, value]) => `${Math.round(value)} ${name}`).join(', '));
  }
  const [, , before, , , after] = least; // By then the caches are full.
  for (const [name, most] of Object.entries({ MB: before.MB * 1.1, threads: before.threads, files: before.files })) {
    ok(after[name] <= most, `${before[name]} ${name}, and later ${after[name]}`);
  }
});

// A long day of use in some minutes: random pages, routes, windows and relaunches, moving pictures, SVGs and
// pastes. What the process holds of memory, threads, files and processes has to be level. By hand, for MINUTES, 30
// unless told; caches need some of them to fill:
//   scripts/with-display node --test tests/pages/soak.js
'use strict';
const { spawn } = require('node:child_process');
const fs = require('node:fs');
const path = require('node:path');
const { test, after } = require('node:test');
const { setTimeout: sleep } = require('node:timers/promises');
const {
  boot, createWindow, page, el, t, animation, frame, drag, type, key, once, routeDone, gc, children, ok,
} = require('./page.js');
const { RandomPage } = require('./random_page.js');
const { worklet, startWorklets } = require('./worklet.js');
const { randomChoices } = require('../../scripts/browser_cases.js');

const WIDTH = 200, HEIGHT = 300, TIME = Number(process.env.MINUTES ?? 30) * 60e3;
const seed = Number(process.env.SEED ?? 1);
const { below, chance, pick } = randomChoices(seed);
const PICTURE = fs.readFileSync(path.join(__dirname, 'half.png'));
const FONT = fs.readFileSync(path.join(__dirname, '../../engine/text/tests/fonts/blocks.woff2'));

const SVGS = [
  ...Array(47).fill(''),
  '<path d="M0 0h1v1z"/>'.repeat(1e4),
  // These end who draws them, at once or after some seconds.
  '<filter id="f"><feFlood width="0"/><feTile/></filter>',
  '<filter id="f"><feTurbulence baseFrequency=".1" numOctaves="1000000000"/></filter>',
].map((content) => Buffer.from(
  `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 9 9">${content}<rect width="9" height="9" filter="url(#f)"/></svg>`));

// Somebody who copies texts, too, and shows windows.
const desktop = spawn(path.join(process.env.BIN, 'desktop_stand_in'), { stdio: ['pipe', 'ignore', 'inherit'] });
after(() => desktop.stdin.end());

const contents = (file) => file.endsWith('.woff2') ? FONT : file.endsWith('.svg') ? SVGS[parseInt(file)] : PICTURE;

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
  const row = el('view', 'flex-direction:row');
  const playing = animation(below(2), pick(6, 50, 500, chance(0.1) ? 8000 : 1000));
  for (const src of [playing, playing, animation(0, 100), `${below(50)}.svg`, `${below(50)}.svg`]) {
    el('image', `width:${10 + below(10)}px;height:20px`, row, { src });
  }
  const x = W.makeMutable(0);
  const heard = () => list.updateStyle(`opacity:0.${below(9)}`);
  const mapperId = W.startMapper(1, worklet((window, tags = []) => {
    const { x, heard } = jsThis._closure;
    for (const tag of tags) workletUIModule.updateNodeStyle(tag, `transform:translateX(${x.value}px)`);
    heard.__callAsync();
  }, { x, heard }), [x], []);
  box.addAnimatedStyle({ mapperId, initialStyle: '' });
  const event = `onGestureHandlerEvent-${mapperId}`;
  W.registerEventHandler(event, worklet(() => jsThis._closure.heard.__callAsync(), { heard }));
  TarnwellGlobal.gestureHandlerModule.attachGestureHandler(mapperId, 3, { tag: 'pan' }, box);
  shown.leave = () => W.unregisterEventHandler(event);
  x.value = below(20);
  await frame();
  if (chance(0.3)) await drag([100, 250], [100, 210]);
  if (chance(0.2)) {
    el('input', 'position:absolute;top:0;width:100px;height:20px', shown.root, { focus: true });
    await type('tea');
    if (chance(0.5)) await key('ctrl+a', 'ctrl+c', 'end');
    else desktop.stdin.write(`copy UTF8_STRING milk\n${pick('give\n', '')}`); // Or it never comes.
    await key('ctrl+v');
  }
}

const closed = (left) => left.forEach(({ leave }) => leave?.());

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
  return shown;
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
  await createWindow(id, 50, 50, chance(0.5));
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

function state() {
  gc();
  const processes = ['self', ...children()];
  // Without files, whose pages come and go as the system likes.
  const kilobytes = (id) => Number(fs.readFileSync(`/proc/${id}/smaps_rollup`, 'utf8').match(/^Anonymous: +(\d+)/m)[1]);
  return {
    MB: Math.round(processes.reduce((sum, id) => sum + kilobytes(id) / 2 ** 10, 0)),
    processes: processes.length,
    threads: fs.readdirSync('/proc/self/task').length,
    files: fs.readdirSync('/proc/self/fd').length,
  };
}

test(`${TIME / 60e3} minutes of use, with the seed ${seed}`, async () => {
  ({ shell } = await boot({
    width: WIDTH, height: HEIGHT,
    prepare: (shell) => {
      shell.setLoadResourceAsyncCallback(({ path, request_id }) =>
        setTimeout(() => shell.notifyResourceLoad(request_id, contents(path)), below(20)));
      shell.setHttpRequestCallback(({ request_id }) =>
        setTimeout(() => shell.notifyHttpRequestComplete(request_id, 0, 200, {}, PICTURE), below(200)));
    },
  }));
  W = startWorklets();
  await go('notifyAppLaunch');

  const states = [];
  let steps = 0;
  for (let sixth = 1; sixth <= 6; sixth++) {
    for (const end = Date.now() + TIME / 6; Date.now() < end; steps++) {
      if (pages.length > 1 && chance(0.5)) await back();
      else if (chance(0.2)) await another();
      else await fill(await go(pick(...Array(3).fill('notifyNavigateTo'), 'notifyRedirectTo', 'notifyReLaunch', 'notifyAutoReLaunch')));
      if (chance(0.05)) await sleep(1000);
    }
    // What pages and windows have taken is given back when no other has gone for ten seconds.
    await go('notifyReLaunch');
    await sleep(15e3);
    states.push(state());
    console.log(steps, 'steps;', Object.entries(states.at(-1)).map(([name, value]) => `${value} ${name}`).join(', '));
  }
  const [, before, , , , after] = states; // By then the caches are full.
  for (const name in before) {
    // SVGs are drawn by two processes, which come and go with a file each.
    const most = name === 'MB' ? before.MB * 1.2 : before[name] + 2;
    ok(after[name] <= most, `${before[name]} ${name}, and later ${after[name]}`);
  }
});

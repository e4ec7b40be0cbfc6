// Transitions and keyframe animations on a shown page, and what scripts hear of them.
'use strict';
const test = require('node:test');
const {
  boot, page, el, frame, px, shows, comes, until, busyUntil, sooner_or_later, eq, ok, RED, WHITE,
} = require('./page.js');

let buffer;
const heard = [];
const tell = (event) => heard.push([event.type, event.animationName ?? event.propertyName, event.elapsedTime]);

test('an element moves, comes to rest and says so', async () => {
  ({ buffer } = await boot({ width: 200, height: 200 }));
  TarnwellGlobal.runtime.registerAnimationCallback(tell);
  TarnwellGlobal.runtime.registerTransitionCallback(tell);
  const { ctx } = await page();
  ctx.appendStyleSheet(`
    @keyframes slide { to { transform: translateX(100px) } }
    .box { width: 50px; height: 50px; background-color: #f00 }
    .away { animation: slide .3s linear forwards }
    .wide { transition: width .2s; width: 100px }`);
  const box = el('view');
  box.setClass('box');
  await frame();
  eq([px(10, 10), px(120, 10)], [RED, WHITE]);

  box.setClass('box away');
  await until(() => heard.length === 2, () => `heard only ${heard}`);
  eq(heard, [['animationstart', 'slide', 0], ['animationend', 'slide', 0.3]]);
  await frame();
  eq([px(10, 10), px(120, 10)], [WHITE, RED]);

  heard.length = 0;
  box.setClass('box wide');
  await until(() => heard.length === 1, () => `heard only ${heard}`);
  eq(heard, [['transitionend', 'width', 0.2]]);
  await frame();
  eq([px(10, 10), px(99, 10), px(101, 10)], [RED, RED, WHITE]);
});

test('each property has its own time, also behind one that can\'t move', async () => {
  await page();
  heard.length = 0;
  const box = el('view', 'width:50px;height:50px;transition:padding 2s,opacity .2s');
  await frame();
  box.updateStyle('opacity:.5;padding:5px');
  await until(() => heard.length === 1, () => `heard only ${heard}`);
  eq(heard, [['transitionend', 'opacity', 0.2]]);
});

test('an element that is caught while it glides stands where the script puts it', async () => {
  const { ctx } = await page();
  ctx.appendStyleSheet('.gliding { transition: left 1000s linear }');
  const box = el('view', 'position:absolute;left:0;top:0;width:50px;height:50px;background-color:#f00');
  box.setClass('gliding');
  await frame();
  box.updateStyle('left:100px');
  await frame();
  box.setClass('');
  await frame();
  box.updateStyle('left:60px');
  await frame();
  eq([px(10, 10), px(62, 10), px(108, 10)], [WHITE, RED, RED]);
});

test('what is visible at one end of an animation is seen all the way', async () => {
  const { ctx } = await page();
  ctx.appendStyleSheet('@keyframes hide { to { visibility: hidden } } @keyframes show { from { visibility: hidden } }');
  for (const animation of ['hide 4s -3s', 'show 4s -1s', 'hide 4s -5s forwards', 'show 4s 1s backwards']) {
    el('view', `height:20px;background-color:#f00;animation:${animation} linear paused`);
  }
  await frame();
  eq([10, 30, 50, 70].map((y) => px(10, y)), [RED, RED, WHITE, WHITE]);
});

test('what moves glides, and no line shows between boxes that touch', async () => {
  const { ctx, root } = await page();
  ctx.appendStyleSheet(`@keyframes drift { to { transform: translate(20px, 7px) } }
    .moves { animation: drift 3s linear infinite alternate }`);
  const box = 'width:20.6px;height:20px;background-color:#000';
  // A parent that moves with its children, boxes that move side by side, and pages of a swiper.
  const row = 'flex-direction:row;width:90px;height:20px;margin-bottom:20px';
  const parent = el('view', row);
  parent.setClass('moves');
  for (let i = 0; i < 4; i++) el('view', box, parent);
  const neighbours = el('view', row);
  for (let i = 0; i < 4; i++) el('view', box, el('view', '', neighbours)).setClass('moves');
  const swiper = el('swiper', 'width:61.2px;height:20px', root, { duration: 2000, displayMultipleItems: 2 });
  for (let i = 0; i < 5; i++) el('view', 'height:20px;background-color:#000', el('swiper-item', '', swiper));
  const glass = el('view', 'width:60px;height:20px;margin-top:20px;backdrop-filter:invert(1)');
  glass.setClass('moves');
  await frame();
  swiper.setAttribute('current', 3);

  const greys = (y) => Array.from({ length: 240 }, (_, x) => px(x / 2, y)[0]);
  const edge = () => greys(14).find((grey) => grey < 250);
  let samples = 0;
  await until(() => {
    for (const y of [14, 54, 90]) {
      const line = greys(y), start = line.findIndex((grey) => grey < 250), end = line.findLastIndex((grey) => grey < 250);
      const inside = line.slice(start + 1, end);
      ok(inside.every((grey) => grey < 5), `a line at ${y}: ${inside}`);
    }
    eq(px(40, 134), [0, 0, 0]); // It shows what is behind it on its way, too.
    return ++samples > 100 && edge() > 20; // Between two pixels.
  }, () => 'it goes in steps');
  parent.updateStyle('animation-play-state:paused');
  await until(() => edge() < 5, () => `at rest it has an edge of ${edge()}`);
  // Or the next tests hear of each round.
  for (const element of [parent, neighbours, glass]) root.removeChild(element);
  await frame();
});

test('what nobody sees moves on, but the host has no frames of it', async () => {
  const { ctx, root } = await page();
  ctx.appendStyleSheet(`
    @keyframes turn { to { transform: rotate(360deg) } }
    @keyframes cross { to { transform: translateX(100px) } }`);
  const parent = el('view', 'position:absolute;left:0;top:0');
  const box = 'width:50px;height:50px;background-color:#f00';
  const cover = el('view', 'position:absolute;width:200px;height:200px;background-color:#fff');
  el('view', `${box};animation:turn .08s linear infinite`, parent);
  el('view', `${box};animation:cross 3s linear forwards`, parent);
  const rounds = () => heard.filter(([type]) => type === 'animationiteration').map(([, , time]) => time);
  const next_rounds = async (count) => {
    const before = rounds().length;
    await until(() => rounds().length >= before + count, () => `heard only ${heard}`);
    return rounds().slice(before);
  };
  heard.length = 0;
  for (const hide of [() => {}, () => {
    parent.updateStyle('top:500px');
    root.removeChild(cover);
  }]) {
    hide();
    await frame();
    const count = buffer.readInt32LE(0);
    await next_rounds(5);
    eq(buffer.readInt32LE(0), count);
  }

  // After a while it is drawn only now and then, but scripts hear of each round.
  await until(() => heard.some(([type]) => type === 'animationend'), () => `heard only ${heard}`);
  await sooner_or_later(async () => {
    const [first, ...others] = await next_rounds(10);
    others.forEach((time, i) => eq(time.toFixed(2), (first + (i + 1) * .08).toFixed(2)));
  });
  parent.updateStyle('top:0');
  await frame();
  eq([px(10, 75), px(120, 75)], [WHITE, RED]);
  root.removeChild(parent);
  await frame();
});

test('a busy script stops nothing', async () => {
  const { ctx } = await page();
  ctx.appendStyleSheet('@keyframes fall { to { transform: translateY(100px) } }');
  heard.length = 0;
  el('view', 'width:50px;height:50px;background-color:#f00;animation:fall .3s linear forwards');
  await frame();
  busyUntil(() => shows(RED, 10, 120));
  // The frames were drawn meanwhile; what scripts are to hear waits for them.
  eq([px(10, 10), px(10, 120)], [WHITE, RED]);
  await until(() => heard.length === 2, () => `heard only ${heard}`);
  eq(heard.map(([type]) => type), ['animationstart', 'animationend']);
});

test('pseudo-elements move without a word', async () => {
  const { ctx } = await page();
  ctx.appendStyleSheet(`
    @keyframes slide { to { transform: translateX(100px) } }
    @keyframes next { to { transform: translateX(100px) } }
    .a::before { content: ""; display: block; width: 50px; height: 50px; background-color: #f00;
                 animation: slide .1s linear forwards }`);
  heard.length = 0;
  el('view').setClass('a');
  await comes(RED, 110, 10);
  // Whatever that one had to say would come before this one's words.
  el('view', 'width:50px;height:50px;animation:next .1s');
  await until(() => heard.some(([type, name]) => type === 'animationend' && name === 'next'), () => `heard only ${heard}`);
  eq(heard.map(([type, name]) => [type, name]), [['animationstart', 'next'], ['animationend', 'next']]);
});

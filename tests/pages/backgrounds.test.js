// What boxes are filled with, and what cuts them: images, gradients, shadows, masks.
'use strict';
const fs = require('node:fs');
const path = require('node:path');
const { test, before } = require('node:test');
const { boot, page, el, frame, px, comes, until, eq, ok, RED, BLUE, WHITE } = require('./page.js');

// 100 by 50, the left half red, the right one blue.
const URL = `data:image/png;base64,${fs.readFileSync(path.join(__dirname, 'half.png')).toString('base64')}`;

before(() => boot({ width: 375, height: 667 }));

test('backgrounds are placed and repeated without seams', async () => {
  await page();
  const style = `width:150px;height:60px;background-image:url(${URL});`;
  el('view', `${style}background-repeat:no-repeat;background-size:60px 30px;background-position:right 10px bottom 0`);
  el('view', `${style}background-size:7.5px 7.5px`);
  el('view', `${style}background-color:#0f0;background-size:contain;background-repeat:no-repeat`);
  el('view', `${style}background-repeat:repeat-y;background-size:60px 30px`);
  await comes(RED, 100, 45);
  await frame();
  eq([px(79, 45), px(81, 45), px(139, 45), px(141, 45), px(100, 29)], [WHITE, RED, BLUE, WHITE, WHITE]);
  for (let x = 0; x < 150; x++) {
    for (let y = 60; y < 120; y++) ok(px(x, y)[1] === 0, `the ground shows at ${x}, ${y}: ${px(x, y)}`);
  }
  eq([px(10, 150), px(110, 150), px(130, 150)], [RED, BLUE, [0, 255, 0]]);
  eq([px(0, 190), px(59, 225)], [RED, BLUE]);
});

test('a single pixel fills the longest list', async () => {
  await page();
  const dot = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAIAAACQd1PeAAAADElEQVR42mP4z8AAAAMBAQD3A0FDAAAAAElFTkSuQmCC';
  el('view', `flex-shrink:0;width:30px;height:50000px;background:url(data:image/png;base64,${dot}) 0 0/100% 100%`);
  await comes(RED, 5, 5);
});

test('tiles reach to the end of the longest list', async () => {
  await page();
  const view = el('scrollview', 'width:30px;height:100px', undefined, { scrollY: true });
  for (const tile of ['linear-gradient(90deg,#f00 50%,#00f 50%)', `url(${URL})`]) {
    const box = el('view', `height:100000px;background-image:${tile};background-size:10px 10px`, view);
    view.scrollTo({ offset: 0 });
    await comes(RED, 2, 5);
    for (const offset of [20000, 99900]) {
      view.scrollTo({ offset });
      await frame();
      eq([offset, px(2, 5), px(7, 5), px(12, 95), px(17, 95)], [offset, RED, BLUE, RED, BLUE]);
    }
    view.removeChild(box);
    await frame();
  }
});

test('an enlarged picture keeps to its rows down to the end of the longest list', async () => {
  await page();
  const view = el('scrollview', 'width:30px;height:100px', undefined, { scrollY: true });
  // A red pixel above a blue one.
  const picture = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAACCAIAAAAW4yFwAAAADUlEQVR42mP4zwAC/wEIAAH/Bs6pJQAAAABJRU5ErkJggg==';
  el('view', `height:100000px;background:url(data:image/png;base64,${picture}) 0 0/10px 10px`, view);
  await until(() => px(5, 5)[1] === 0, () => `still ${px(5, 5)}`);
  const rows = () => Array.from({ length: 20 }, (_, i) => px(5, i / 2));
  const first = rows();
  view.scrollTo({ offset: 99900 });
  await frame();
  rows().forEach((colour, i) => colour.forEach((value, n) => ok(Math.abs(value - first[i][n]) < 30, `${rows().join(' ')}, not ${first.join(' ')}`)));
});

test('a background may begin before its box', async () => {
  await page();
  el('view', `width:30px;height:10px;background:url(${URL}) no-repeat;background-size:20px 10px;` +
    'background-position:-100% 0');
  await comes(BLUE, 5, 5);
  eq([px(0, 5), px(9, 5), px(11, 5), px(25, 5)], [BLUE, BLUE, WHITE, WHITE]);
});

test('a gradient lies where its percentages and sums say, also outside of its box', async () => {
  await page();
  const stripes = 'width:30px;height:10px;background:linear-gradient(90deg,#f00 50%,#00f 50%) no-repeat';
  for (const place of ['left -50%', 'left calc(100% - 5px)', 'right -50%']) el('view', `${stripes} ${place} top 0/20px 10px`);
  el('view', 'height:10px;background:linear-gradient(#f00,#f00) 1e30px 0/20px 10px');
  await frame();
  const row = (y) => [2, 7, 12, 17, 27].map((x) => px(x, y));
  eq(row(5), [RED, BLUE, BLUE, WHITE, WHITE]);
  eq(row(15), [WHITE, RED, RED, BLUE, WHITE]);
  eq(row(25), [WHITE, WHITE, WHITE, RED, BLUE]);
  eq(px(50, 35), RED);
});

test('a turned gradient has soft edges, also where it is smaller than its box', async () => {
  await page();
  el('view', 'width:100px;height:40px;transform:rotate(5deg);background:linear-gradient(#000,#000) no-repeat 50% 50%/80px 20px');
  await frame();
  const greys = Array.from({ length: 60 }, (_, i) => px(i + 20, 11)[0]).filter((value) => value > 40 && value < 215);
  ok(greys.length > 0);
});

test('no thin lines around round boxes', async () => {
  await page();
  el('view', 'position:absolute;left:60px;top:10px;width:40px;height:40px;border-radius:50%;' +
    'background-color:#00f;box-shadow:0 0 0 4px #00f');
  el('view', 'width:40px;height:40px;background-color:#00f;border:4px solid #fff;border-radius:50%');
  await frame();
  eq(px(20, 20), BLUE);
  for (let x = 0; x < 40; x++) {
    for (let y = 0; y < 40; y++) {
      const distance = Math.hypot(x - 20, y - 20);
      if (distance > 18) eq(px(x, y), WHITE);
      if (distance < 22) eq(px(x + 60, y + 10), BLUE);
    }
  }
});

test('a mask shows what its picture covers, and nothing without one', async () => {
  await page();
  const box = 'width:60px;height:60px;background-color:#f00;';
  const tile = `mask-image:url(${URL});mask-size:20px 10px;mask-repeat:no-repeat`;
  const masked = el('view', box + tile);
  el('view', 'position:absolute;left:70px;width:10px;height:10px;background-color:#00f', masked);
  const missing = el('view', `${box}mask-image:url(images/none.png)`);
  await comes(RED, 5, 5);
  await frame();
  eq([px(5, 5), px(25, 5), px(5, 15), px(75, 5), px(30, 90)], [RED, WHITE, WHITE, WHITE, WHITE]);
  missing.updateStyle('mask-image:none');
  masked.updateStyle('width:90px;mask-repeat:repeat');
  await frame();
  eq([px(75, 5), px(85, 5), px(30, 90)], [BLUE, RED, RED]);
});

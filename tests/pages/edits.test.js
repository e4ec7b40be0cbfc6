// Elements come, go and move, one by one or at random: the page looks like one that was built that way.
'use strict';
const { test } = require('node:test');
const {
  boot, openWindow, closeWindow, page, el, t, frame, px, rect, h, once, gc, eq, RED, BLUE, WHITE,
} = require('./page.js');
const { RandomPage } = require('./random_page.js');

const WIDTH = 200, HEIGHT = 300;
const ROUNDS = Number(process.env.ROUNDS ?? 2), EDITS = 200; // ROUNDS=100 on days with more time.

// Edges of what is turned come out a little differently in a part of a picture.
function different(a, b) {
  let count = 0;
  for (let i = 0; i < a.length; i++) count += Math.abs(a[i] - b[i]) > 64;
  return count;
}

test(`${EDITS} edits`, async () => {
  const { buffer } = await boot({ width: WIDTH, height: HEIGHT });
  const cut = (pixels) => pixels.slice(0, -2 * WIDTH * 2 * 4); // the last row, where `frame` changes a corner
  const picture = () => cut(Uint8Array.from(buffer.subarray(8)));
  const open = async () => {
    await page();
    return el('snapshot', `width:${WIDTH}px;height:${HEIGHT}px`);
  };
  for (let seed = 1; seed <= ROUNDS; seed++) {
    const all = await open(), random = new RandomPage(seed, all);
    for (let i = 0; i < EDITS; i++) {
      random.edit();
      if (i % 10 !== 0) continue;
      await frame();
      // A window shows what it sees; a picture is made of everything.
      const whole = cut(new Uint8Array(await once((done) => all.takeSnapshot(1, 0, done, done))));
      eq([seed, i, different(picture(), whole)], [seed, i, 0]);
    }
    random.scrollAgain();
    await frame();
    const edited = picture();

    random.rebuild(await open());
    await frame();
    random.scrollAgain();
    await frame();
    eq([seed, different(edited, picture())], [seed, 0]);
  }
});

test('what is in a box comes with it, out of a text and into another page', async () => {
  await page();
  const text = el('text'), box = el('view', 'width:30px;height:20px', text);
  await frame();
  const around = el('view', 'padding:5px', null);
  around.appendChild(box);
  text.appendChild(around);
  await frame();
  eq((await rect(box)).x, 5);

  const { root } = await page();
  root.appendChild(around);
  await frame();
  eq((await rect(box)).x, 5);
});

test('an element that changes and moves into another page at once looks as that one says', async () => {
  const last = await page();
  last.ctx.appendStyleSheet('.card{background-color:#f00}');
  const card = el('view', 'width:50px;height:50px');
  await frame();
  const { ctx, root } = await page();
  ctx.appendStyleSheet('.card{background-color:#00f}');
  await frame();
  card.setClass('card');
  root.appendChild(card);
  await frame();
  eq(px(10, 10), BLUE);
  last.root.appendChild(card); // Keeps its page up to here.
});

test('what scripts keep of a closed window can be changed, and shown in another one', async () => {
  const { root } = await page();
  const cards = [];
  await openWindow(2, (around) => {
    for (const tag of ['snapshot', 'share-element', 'open-container']) {
      const card = el(tag, '', around), box = el('view', 'width:50px;height:10px;background-color:#f00', card);
      el('view', 'height:5px', box);
      cards.push({ card, box });
    }
  });
  gc();
  await frame();
  closeWindow(2);
  for (const { box } of cards) box.splice(0, 1, null);
  gc();
  await frame();
  for (const { card } of cards) root.appendChild(card);
  await frame();
  eq([5, 15, 25, 35].map((y) => px(10, y)), [RED, RED, RED, WHITE]);
});

// Nobody keeps the page but its window and what calls.
test('a page may be collected while it calls a script', async () => {
  await page();
  let text;
  await openWindow(3, (root) => { text = el('text', '', root); });
  const words = el('text', '', null);
  await once((done) => {
    words.getOffsetPosition(() => {
      gc();
      done();
    });
    text.appendChild(words);
  });
  await frame();
  closeWindow(3);
});

test('words follow the boxes among them', async () => {
  await page();
  const text = el('text'), box = el('view', 'width:10px;height:10px', text);
  t('text', 'MMM', 'color:#f00;background-color:#f00', text);
  await frame();
  eq([px(5, 12), px(15, 12)], [WHITE, RED]);
  box.updateStyle('width:20px');
  await frame();
  eq([px(15, 12), px(25, 12)], [WHITE, RED]);
});

test('a text follows a box in it that gets fewer lines', async () => {
  await page();
  const text = el('text', 'width:100px');
  const words = t('text', 'words for more lines than one', '', el('view', '', text));
  await frame();
  const before = [await h(text), await h(words)];
  words.setAttribute('maxLines', 1);
  await frame();
  eq(before[0] - await h(text), before[1] - 20);
});

test('words that leave a text keep what has just come into them', async () => {
  const { root } = await page();
  const text = el('text'), words = el('text', '', text), inner = el('text', '', words);
  await frame();
  const box = el('view', 'width:30px;height:20px', inner);
  text.removeChild(words);
  await frame();
  root.appendChild(words);
  await frame();
  eq((await rect(box)).width, 30);
});

test('words that move into another element are cut off as that one says', async () => {
  const { ctx } = await page();
  const text = 'MMMMMMMMMMMM', words = ctx.createTextNode(text);
  const [ellipsis, clip, first, second] = ['ellipsis', 'clip', 'ellipsis', 'clip']
    .map((how) => el('view', `width:60px;height:20px;overflow:hidden;white-space:nowrap;text-overflow:${how}`));
  for (const element of [ellipsis, clip]) element.appendChild(ctx.createTextNode(text));
  const shown = (line) => Array.from({ length: 60 * 20 }, (_, i) => px(i % 60, 20 * line + Math.floor(i / 60))[0]);
  for (const [element, line] of [[second, 1], [first, 0], [second, 1]]) {
    element.appendChild(words);
    await frame();
    eq(shown(line + 2), shown(line));
  }
  eq(different(shown(0), shown(1)) > 0, true);
});

test('a box among words has no size while they are not displayed', async () => {
  await page();
  const around = el('view'), box = el('view', 'width:30px;height:20px', el('text', '', around));
  await frame();
  eq((await rect(box)).width, 30);
  around.updateStyle('display:none');
  eq((await rect(box)).width, 0);
  around.updateStyle('display:flex');
  eq((await rect(box)).width, 30);
});

test('a fixed box leaves with the boxes around it, also if scripts have forgotten these', async () => {
  const { root } = await page();
  const open = () => {
    const dialog = el('view');
    el('view', 'position:fixed;left:0;top:0;width:50px;height:50px;background-color:#f00', el('view', '', dialog));
    return dialog;
  };
  for (let i = 0; i < 5; i++) {
    let dialog = open();
    await frame();
    eq(px(10, 10), RED);
    root.removeChild(dialog);
    dialog = null;
    gc();
    await frame();
    eq(px(10, 10), WHITE);
  }
});

test('an element that comes and goes at once keeps nobody waiting for sizes', async () => {
  const { ctx } = await page();
  const box = el('view', 'height:10px');
  await frame();
  box.removeChild(el('view', '', box));
  await frame();
  eq((await once((answer) => ctx.getComputedStyle(box, answer))).height, 10);
});

test('rows have no size while their scroll view is not displayed', async () => {
  const { ctx } = await page();
  const view = el('scrollview', 'height:50px'), row = el('view', 'height:10px', view);
  await frame();
  view.updateStyle('display:none');
  await frame();
  eq((await once((answer) => ctx.getComputedStyle(row, answer))).height, 0);
});

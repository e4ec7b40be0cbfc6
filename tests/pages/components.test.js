// Swipers, sheets, snapshots, shared elements.
'use strict';
const test = require('node:test');
const {
  boot, page, el, frame, rest, px, rect, h, drag, once, until, busyUntil, sooner_or_later, eq, ok, RED, BLUE, WHITE,
} = require('./page.js');

let shell;

test('a swiper shows the page that the script sets, and others beside it', async () => {
  ({ shell } = await boot({ width: 375, height: 667 }));
  const { root } = await page();
  const told = [];
  const w = el('swiper', 'width:200px;height:100px', root, { scrollWithAnimation: false });
  w.onChangeEvent((...values) => told.push(values));
  for (const colour of ['#f00', '#00f']) {
    el('view', `height:100%;background-color:${colour}`, el('swiper-item', '', w));
  }
  await frame();
  eq(px(10, 10), RED);
  w.setAttribute('current', 1);
  await frame();
  eq(px(10, 10), BLUE);
  eq(told, [[1, 0]]);
  w.removeAttribute('current');
  w.setAttributes({ circular: true, previousMargin: 20, nextMargin: 20 });
  await frame();
  eq([px(10, 50), px(100, 50), px(190, 50)], [RED, BLUE, RED]);
});

test('a part of the page becomes a picture', async () => {
  const { root } = await page();
  const m = el('snapshot', 'width:40px;height:20px', root);
  const c = el('view', 'width:40px;height:20px;background-color:#f00', m);
  await frame();
  const shot = (how, format) => once((done) => m.takeSnapshot(how, format, done, done));
  eq([...new Uint8Array(await shot(1, 1), 0, 4)], [0x89, 0x50, 0x4E, 0x47]);
  const raw = new Uint8Array(await shot(1, 0));
  eq([raw.length, ...raw.slice(0, 4)], [80 * 40 * 4, 255, 0, 0, 255]);
  m.setAttribute('mode', 'picture');
  await frame();
  eq([px(20, 10), px(50, 10)], [RED, WHITE]);
  c.updateStyle('background-color:#00f');
  await frame();
  eq(px(20, 10), BLUE);
  root.removeChild(m);
  eq((await shot(1, 1)).byteLength, 0);
  c.preventSnapshot();
  eq(await shot(1, 1), 'snapshot failed: aborted by descendants');
});

test('pictures come in the order in which scripts ask for them, however long each takes to draw', async () => {
  await page();
  const come = [];
  await Promise.all([300, 0].map((boxes) => {
    const part = el('snapshot', 'position:absolute;left:200px'), content = el('view', 'width:40px;height:20px', part);
    for (let i = 0; i < boxes; i++) el('view', 'position:absolute;width:40px;height:20px;background-color:#f00;filter:blur(50px)', content);
    return once((done) => part.takeSnapshot(1, 0, done)).then(({ byteLength }) => come.push([boxes, byteLength]));
  }));
  eq(come, [[300, 80 * 40 * 4], [0, 80 * 40 * 4]]);
});

test('a picture of a part of the page may hold another one', async () => {
  const { root } = await page(7);
  const outer = el('snapshot', 'width:40px;height:40px;background-color:#00f', root, { mode: 'picture' });
  const inner = el('snapshot', 'width:20px;height:20px', outer, { mode: 'picture' });
  el('view', 'width:20px;height:20px;background-color:#f00', inner);
  await frame();
  eq([px(10, 10), px(30, 30)], [RED, BLUE]);
});

test('wrappers are as large as what is in them', async () => {
  const { root } = await page();
  for (const tag of ['snapshot', 'share-element', 'open-container']) {
    const wrapper = el(tag, '', root);
    const child = el('view', 'width:30px;height:20px;background-color:#f00', wrapper);
    await frame();
    eq(await h(wrapper), 20);
    child.updateStyle('height:50px');
    await frame();
    eq(await h(wrapper), 50);
    eq(px(10, (await rect(wrapper)).top + 40), RED);
    // It may go and come back.
    for (const height of [0, 50]) {
      if (height) wrapper.appendChild(child);
      else wrapper.removeChild(child);
      await frame();
      eq(await h(wrapper), height);
    }
    // Of two lengths the style may give one.
    for (const [style, size] of [['width:80px', [80, 50]], ['width:auto;height:70px', [30, 70]]]) {
      wrapper.updateStyle(style);
      await frame();
      const { width, height } = await rect(wrapper);
      eq([tag, width, height], [tag, ...size]);
    }
    root.removeChild(wrapper);
  }
});

test('wrappers have room for the margins of what is in them', async () => {
  const { root } = await page();
  for (const tag of ['snapshot', 'share-element', 'open-container']) {
    const wrapper = el(tag, 'align-self:flex-start', root);
    const child = el('view', 'width:30px;height:20px;margin:10px', wrapper);
    await frame();
    const [outer, inner] = [await rect(wrapper), await rect(child)];
    eq([tag, outer.width, outer.height, inner.left - outer.left, inner.top - outer.top], [tag, 50, 40, 10, 10]);
  }
});

test('a sheet is drawn up', async () => {
  const { root } = await page();
  const room = el('draggable-sheet', 'width:375px;height:600px', root, { minChildSize: 0.25 });
  el('view', 'height:100%;background-color:#f00', room);
  await frame();
  eq([px(100, 290), px(100, 310)], [WHITE, RED]);
  await drag([100, 400], [100, 250]);
  eq([px(100, 140), px(100, 160)], [WHITE, RED]);
  room.scrollTo({ size: 0.5, pixels: 120 });
  await frame();
  eq([px(100, 290), px(100, 310)], [WHITE, RED]);
  room.scrollTo({ pixels: 150 });
  await frame();
  eq([px(100, 440), px(100, 460)], [WHITE, RED]);

  // Shown and opened in one go.
  root.removeChild(room);
  const dialog = el('draggable-sheet', 'width:375px;height:600px', root);
  el('view', 'height:100%;background-color:#f00', dialog);
  dialog.scrollTo({ pixels: 450 });
  await frame();
  eq([px(100, 140), px(100, 160)], [WHITE, RED]);
});

test('an untouched sheet follows its initial size, also beyond the limits that it has had', async () => {
  const { root } = await page();
  for (const [before, ...changes] of [
    [{ maxChildSize: 0.5 }, [{ initialChildSize: 0.9, maxChildSize: 1 }, 0.9], [{ minChildSize: 0.1, initialChildSize: 0.2 }, 0.2]],
    [{ minChildSize: 0.5 }, [{ initialChildSize: 0.2, minChildSize: 0.1 }, 0.2]],
  ]) {
    const room = el('draggable-sheet', 'width:200px;height:200px', root, before);
    const sheet = el('view', 'height:100%;background-color:#f00', room);
    for (const [attributes, part] of [[{}, 0.5], ...changes]) {
      room.setAttributes(attributes);
      await frame();
      const top = Math.round(200 - 200 * part);
      eq([await h(sheet), px(100, top - 5), px(100, top + 5)], [200 - top, WHITE, RED]);
    }
    root.removeChild(room);
  }
});

// Pages bind `current` to the change event. A busy script hears of that when a finger has turned further.
test('a script that repeats what it heard never turns pages back', async () => {
  const { root } = await page();
  const told = [];
  let repeats = true;
  const w = el('swiper', 'width:300px;height:100px', root);
  for (let i = 0; i < 12; i++) el('view', `height:100%;background-color:rgb(${20 * i},0,0)`, el('swiper-item', '', w));
  w.onChangeEvent((...change) => {
    told.push(change);
    if (repeats) w.setAttribute('current', change[0]);
  });
  await frame();
  const busy = (ms) => Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);
  const flick = (from, way, rest) => {
    shell.dispatchTouchStartEvent(1, from, 50);
    for (let i = 1; i <= 4; i++) {
      busy(8);
      shell.dispatchTouchMoveEvent(1, from + way * i / 4, 50);
    }
    busy(rest);
    shell.dispatchTouchEndEvent(1, from + way, 50);
  };
  const isWhole = (number) => [0, 299].every((x) => px(x, 50)[0] === 20 * number);
  for (let i = 1; i < 10; i += 2) {
    flick(290, -250, 0);
    busyUntil(() => isWhole(i));
    flick(290, -250, 0);
    await until(() => told.length > i, () => `nothing was told after ${told}`);
    await rest();
  }
  eq(told, told.map((_, i) => [i + 1, 2]));
  eq(told.length, 10);

  repeats = false;
  const change = async (start) => {
    const heard = told.length;
    start();
    await until(() => told.length > heard, () => `nothing was told after ${told}`);
    return told.at(-1);
  };
  eq(await change(() => w.setAttribute('current', 0)), [0, 0]);
  // A finger catches the page on its way and takes it back.
  w.setAttribute('duration', 100e3);
  w.setAttribute('current', 1);
  await until(() => px(299, 50)[0] === 20, () => 'no page comes');
  eq(await change(() => flick(20, 250, 80)), [0, 2]);
  w.setAttribute('duration', 500);
  eq(await change(() => w.setAttribute('current', 1)), [1, 0]);
});

test('an answer that comes when fingers have gone on undoes nothing', async () => {
  const cases = [
    ['swiper', 'swiper-item', (swiper, page) => swiper.setAttribute('current', page), [[290, 50], [20, 50]]],
    ['picker-view-column', 'view', (column, row) => column.setCurrent(row), [[50, 90], [50, 10]]],
  ];
  for (const [tag, item, set, way] of cases) {
    await sooner_or_later(async () => { // An answer comes within a second.
      const { root } = await page();
      const box = el(tag, 'width:300px;height:100px', null);
      const first = el(item, 'height:100px', box);
      for (let i = 0; i < 9; i++) el(item, 'height:100px', box);
      const told = [];
      box.onChangeEvent((value) => told.push(value));
      if (tag === 'swiper') box.setAttribute('scrollWithAnimation', false);
      root.appendChild(box);
      await frame();
      for (let i = 1; i <= 2; i++) {
        await drag(...way);
        await until(() => told.length === i, () => `${tag} has told ${told}`);
      }
      const places = async (...values) => {
        const seen = [];
        for (const value of values) {
          set(box, value);
          await frame();
          const { left, top } = await rect(first);
          seen.push(left + top);
        }
        return seen;
      };
      const [earlier, last] = await places(...told);
      eq([tag, earlier], [tag, last]);
      // Once answered it counts again.
      const [back] = await places(told[0]);
      ok(back > last, `${tag} stays at ${last}`);
      if (tag !== 'swiper') return;
      // Who goes elsewhere means what it sets then, also a page of which it has just heard.
      const count = told.length;
      await drag(...way);
      await until(() => told.length > count, () => `${tag} has told ${told}`);
      const [start, again] = await places(0, told.at(-1));
      ok(again < start, `${tag} stays at ${start}`);
    });
  }
});

test('a number that a script has heard means another page once that has moved', async () => {
  const item = () => el('swiper-item', '', null);
  const changes = { // Each returns the page that is to be seen then.
    'a page in front': (w, [first]) => {
      w.insertBefore(item(), first);
      w.setAttribute('current', 1);
      return first;
    },
    'the number first': (w, [first]) => {
      w.setAttribute('current', 1);
      w.insertBefore(item(), first);
      return first;
    },
    'a late answer': (w, [first]) => {
      const other = item();
      w.insertBefore(other, first);
      w.removeChild(first);
      w.setAttribute('current', 1);
      return other;
    },
  };
  for (const [name, change] of Object.entries(changes)) {
    await sooner_or_later(async () => { // An answer comes within a second.
      const { root, ctx } = await page();
      const w = el('swiper', 'width:300px;height:100px', null, { current: 2, duration: 100, scrollWithAnimation: false });
      w.appendChild(ctx.createTextNode('')); // As frameworks do.
      const items = Array.from({ length: 3 }, () => el('swiper-item', '', w)), told = [];
      w.onChangeEvent((page) => told.push(page));
      root.appendChild(w);
      await frame();
      for (const page of [1, 0]) {
        await drag([40, 50], [260, 50]);
        await until(() => told.includes(page), () => `only ${told}`);
      }
      const seen = change(w, items);
      await frame();
      eq([name, (await rect(seen)).left], [name, 0]);
    });
  }
});

test('what an element shows lies within its border and padding', async () => {
  const { root } = await page();
  const style = 'width:60px;height:60px;border:5px solid #00f;padding:10px';
  for (const tag of ['snapshot', 'share-element', 'open-container', 'draggable-sheet', 'swiper', 'scrollview']) {
    const box = el(tag, style, root, tag === 'draggable-sheet' ? { initialChildSize: 1 } : {});
    const inner = el('view', 'height:100%;background-color:#f00', tag === 'swiper' ? el('swiper-item', '', box) : box);
    await frame();
    const seen = [2, 10, 16, 44, 50, 58].map((x) => px(x, x));
    eq([tag, ...seen], [tag, BLUE, WHITE, RED, RED, WHITE, BLUE]);
    const { width, height } = await rect(inner);
    eq([tag, width, height], [tag, 30, 30]);
    root.removeChild(box);
  }
});

// Scroll views, from scripts to pixels.
'use strict';
const { test } = require('node:test');
const { setTimeout: sleep } = require('node:timers/promises');
const {
  boot, page, el, t, frame, px, rect, position, drag, once, until, sooner_or_later, eq, RED, BLUE, WHITE,
} = require('./page');

const WINDOW = 1;
let shell;
test('a window', async () => {
  ({ shell } = await boot({ width: 375, height: 667 }));
});

const fill = (parent, count) => Array.from({ length: count }, (_, i) =>
  el('view', `width:200px;height:50px;background-color:${i % 2 ? '#00f' : '#f00'}`, parent));

test('rows follow scripts and the finger', async () => {
  const { root } = await page();
  const s = el('scrollview', 'width:200px;height:100px', null, { scrollY: true, minDragDistance: 0 });
  const rows = fill(s, 10), calls = [];
  s.scrollIntoView(rows[5]);
  root.appendChild(s);
  s.onScrollEvent((...values) => calls.push(values));
  await frame();
  eq((await position(s)).scrollTop, 250);

  s.scrollTo({ offset: 60, easingFunction: 'linear', animated: false, duration: 0 });
  await frame();
  eq(await position(s), { scrollWidth: 200, scrollHeight: 500, scrollLeft: 0, scrollTop: 60 });
  eq(px(10, 10), BLUE);
  eq(px(10, 45), RED);

  await drag([10, 80], [10, 30]);
  eq(calls.findLast((values) => values[6]).slice(0, 4), [110, 0, 200, 500]);
});

test('rows follow the finger when their view is turned round', async () => {
  const { root } = await page();
  for (const [transform, to] of [['scaleY(-1)', [100, 150]], ['rotate(90deg)', [150, 100]], ['scale(0.5)', [100, 50]]]) {
    const s = el('scrollview', `width:200px;height:200px;transform:${transform}`, root, { scrollY: true, minDragDistance: 0 });
    fill(s, 10);
    await frame();
    await drag([100, 100], to);
    eq([transform, (await position(s)).scrollTop], [transform, transform === 'scale(0.5)' ? 100 : 50]);
    root.removeChild(s);
  }
});

test('a script that repeats what it heard neither holds the finger nor goes on for ever', async () => {
  const { root } = await page();
  const s = el('scrollview', 'width:200px;height:100px', root, { scrollY: true, minDragDistance: 0 }), calls = [];
  const [first] = fill(s, 30);
  await frame();
  s.onScrollEvent((top) => {
    calls.push(top);
    s.setAttribute('scrollTop', top);
  });
  for (let i = 0; i < 3; i++) await drag([10, 90], [10, 10]);
  eq([(await position(s)).scrollTop, calls], [240, calls.toSorted((a, b) => a - b)]);
  // Rows that came before what one reads have moved it without a word.
  s.setAttribute('scrollTop', 0);
  await frame();
  s.holdPosition();
  s.insertBefore(el('view', 'height:70px', null), first);
  await frame();
  eq((await position(s)).scrollTop, 70);
  s.setAttribute('scrollTop', 0);
  await frame();
  eq((await position(s)).scrollTop, 0);
});

test('a script that repeats places some frames late does neither', () => sooner_or_later(async () => {
  const { root } = await page();
  const s = el('scrollview', 'width:200px;height:100px', root, { scrollY: true, minDragDistance: 0, fastDeceleration: true });
  fill(s, 30);
  await frame();
  const heard = [];
  let answer = Math.floor, ends = 0;
  s.onScrollEvent((top) => {
    heard.push(top);
    setTimeout(() => s.setAttribute('scrollTop', answer(top)), 50);
  });
  s.onScrollEndEvent(() => ends++);
  for (let i = 0; i < 3; i++) await drag([10, 90], [10, 13]);
  eq([Math.round((await position(s)).scrollTop), heard], [231, heard.toSorted((a, b) => a - b)]);

  // Thrown, it glides on, and answers that come after its end don't move it any more.
  answer = (top) => Number(top.toFixed(1));
  shell.dispatchTouchStartEvent(WINDOW, 10, 90);
  for (let y = 80; y >= 40; y -= 10) {
    await sleep(8);
    shell.dispatchTouchMoveEvent(WINDOW, 10, y);
  }
  shell.dispatchTouchEndEvent(WINDOW, 10, 40);
  await until(() => ends === 4, () => `it has come to rest ${ends} times`);
  for (let i = 0; i < 10; i++) await frame();
  eq([ends, heard.at(-1) > 300], [4, true]);
}));

test('a script may go back to where the finger has just been', async () => {
  const { root } = await page();
  const s = el('scrollview', 'width:200px;height:100px', root, { scrollY: true, minDragDistance: 0 }), heard = [];
  fill(s, 30);
  await frame();
  let goal;
  s.onScrollEvent((top) => heard.push(top));
  s.onScrollEndEvent(() => s.setAttribute('scrollTop', goal ??= heard.at(-2)));
  const arrives = (at) => until(async () => (await position(s)).scrollTop === at, () => `not at ${at} after ${heard}`);
  await drag([10, 90], [10, 10]);
  await until(() => goal, () => 'it never rests');
  await arrives(goal);
  // Who doesn't listen any more hasn't heard where it is.
  s.onScrollEndEvent(null);
  await until(() => heard.at(-1) === goal, () => `only ${heard}`);
  s.onScrollEvent(null);
  await drag([10, 90], [10, 10]);
  s.setAttribute('scrollTop', goal);
  await arrives(goal);
});

test('half of it stays half of it', async () => {
  await page();
  const both = el('view', 'height:200px');
  const s = el('scrollview', 'flex:1', both, { scrollY: true });
  const half = el('view', 'height:50%', s), below = el('view', '', both);
  for (const height of [0, 100, 50]) {
    below.updateStyle(`height:${height}px`);
    await frame();
    eq((await rect(half)).height, (200 - height) / 2);
  }
});

test('what is in a hidden one says that it has no place', async () => {
  await page();
  const row = el('view', 'height:50px', el('scrollview', 'display:none', undefined, { scrollY: true }));
  eq((await once((answer) => row.getBoundingClientRect(answer))).height, 0);
});

test('rows that are taken out below what is seen were never in sight', async () => {
  await page();
  const s = el('scrollview', 'height:100px', undefined, { scrollY: true }), told = [];
  const rows = fill(s, 12);
  for (const row of [0, 11]) {
    rows[row].createIntersectionObserver(null, null, [0], ([{ isIntersecting }]) => told.push([row, isIntersecting]));
  }
  await frame();
  eq(told.splice(0).sort(), [[0, true], [11, false]]);
  for (const row of [11, 0]) s.removeChild(rows[row]);
  await frame();
  eq(told, [[0, false]]);
});

test('the padding of a scroll view moves with its rows', async () => {
  const { root } = await page();
  const view = el('scrollview', 'width:60px;height:60px;border:5px solid #00f;padding:10px', root, { scrollY: true });
  el('view', 'height:100px;background-color:#f00', view);
  await frame();
  eq([px(30, 10), px(30, 16), px(30, 54)], [WHITE, RED, RED]);
  view.scrollTo({ top: 1000 });
  await frame();
  eq([px(30, 2), px(30, 6), px(30, 44), px(30, 50), px(30, 58)], [BLUE, RED, RED, WHITE, BLUE]);
});

test('scripts move it, and hear of its ends', async () => {
  const { root } = await page();
  for (const type of ['default', 'list']) {
    const s = el('scrollview', 'width:200px;height:200px', null, { scrollY: true, type });
    const rows = fill(s, 30), told = [];
    s.onScrollToLowerEvent(() => told.push('lower'));
    s.onScrollToUpperEvent(() => told.push('upper'));
    root.appendChild(s);
    await frame();
    for (const offset of [5000, 0]) {
      s.scrollTo({ offset });
      await frame();
      await frame();
    }
    eq(told, ['lower', 'upper']);
    // One after the other in the same tick: both count.
    s.setAttribute('scrollTop', 300);
    s.setAttribute('scrollLeft', 0);
    await frame();
    eq((await position(s)).scrollTop, 300);
    // It ends what is on its way.
    s.scrollTo({ offset: 1000, animated: true, duration: 300 });
    await frame();
    s.scrollIntoView(rows[2]);
    await new Promise((resolve) => setTimeout(resolve, 400));
    eq((await position(s)).scrollTop, 100);
    root.removeChild(s);
  }
});

test('what one reads stays, whatever comes and goes before it', async () => {
  const { root } = await page();
  // Many pages have a box around all rows, here with a background.
  for (const [type, boxed] of [['default', false], ['list', false], ['default', true]]) {
    const s = el('scrollview', 'width:200px;height:100px', root, { scrollY: true, type });
    const around = boxed ? el('view', '', s) : s;
    if (boxed) el('view', 'position:absolute;top:0;bottom:0;width:100%', around);
    const rows = fill(around, 30);
    const older = () => {
      for (let i = 0; i < 20; i++) around.insertBefore(el('view', 'width:200px;height:30px', null), rows[0]);
    };
    const tops = async (...of) => [type, boxed, ...(await Promise.all(of.map((i) => rect(rows[i])))).map(({ top }) => Math.round(top))];
    await frame();
    s.holdPosition();
    older();
    await frame();
    eq(await tops(0), [type, boxed, 0]);
    s.scrollIntoView(rows[10], { offset: 10 });
    await frame();
    older();
    await frame();
    eq(await tops(10, 11), [type, boxed, -10, 40]);
    for (const display of ['none', 'flex']) {
      rows[9].updateStyle(`display:${display}`);
      await frame();
      eq(await tops(10, 11), [type, boxed, -10, 40]);
    }
    // Rows that begin above the edge are folded away, one after the other.
    rows[10].updateStyle('height:5px');
    await frame();
    eq(await tops(10, 11), [type, boxed, 35, 40]);
    rows[9].updateStyle('display:none');
    await frame();
    eq(await tops(10, 11), [type, boxed, 35, 40]);
    // All is as long as before: one part closes while another opens, and a row goes for a new one. What all rows
    // leave between each other is longer than the view.
    for (const row of rows) row.updateStyle('margin-bottom:10px');
    await frame();
    rows[8].updateStyle('height:0');
    rows[20].updateStyle('height:100px');
    around.removeChild(rows[7]);
    el('view', 'height:50px;margin-bottom:10px', around);
    await frame();
    eq(await tops(10, 11), [type, boxed, 45, 60]);
    root.removeChild(s);
  }
});

test('what is shown away from its place leaves no room for other rows', async () => {
  const { root } = await page();
  const away = {
    'a menu far below its row': (row) => el('view', 'position:absolute;top:300px;height:20px', row),
    'a row beside its place': (row, next) => next.updateStyle('height:110px;position:relative;top:150px'),
  };
  for (const [what, put] of Object.entries(away)) {
    const s = el('scrollview', 'width:200px;height:100px', root, { scrollY: true });
    const rows = fill(s, 30);
    rows[10].updateStyle('height:90px');
    el('view', 'height:20px', rows[10]);
    put(rows[10], rows[15]);
    s.scrollIntoView(rows[10]);
    await frame();
    s.removeChild(rows[25]);
    s.insertBefore(rows[25], rows[0]);
    await frame();
    eq([what, (await rect(rows[10])).top], [what, 0]);
    root.removeChild(s);
  }
});

test('who puts a row elsewhere goes on reading those around it', async () => {
  const { root } = await page();
  for (const boxed of [false, true]) {
    const s = el('scrollview', 'width:200px;height:100px', root, { scrollY: true });
    const around = boxed ? el('view', '', s) : s;
    const rows = fill(around, 30);
    s.scrollTo({ offset: 500 });
    await frame();
    around.insertBefore(rows[10], rows[0]);
    await frame();
    eq([boxed, (await position(s)).scrollTop, (await rect(rows[11])).top], [boxed, 500, 50]);
    // Of a list that is sorted nothing stays.
    for (const row of rows.reverse()) around.appendChild(row);
    await frame();
    eq([boxed, (await position(s)).scrollTop], [boxed, 500]);
    root.removeChild(s);
  }
});

test('a long list that its page builds by itself stays under the finger', async () => {
  const { root } = await page();
  const ROW = 50, ALL = 500 * ROW, SHOWN = 10;
  // How pages leave room for the rows that aren't there: above, and below.
  const ways = {
    padding(view) {
      const list = el('view', '', view);
      return { list, leave: (above, below) => list.updateStyle(`padding-top:${above}px;padding-bottom:${below}px`) };
    },
    margin(view) {
      const list = el('view', '', view);
      return { list, leave: (above, below) => list.updateStyle(`margin-top:${above}px;margin-bottom:${below}px`) };
    },
    boxes(view) {
      const boxes = [el('view', '', view), el('view', '', view)];
      return { list: view, last: boxes[1], leave: (...room) => boxes.forEach((box, i) => box.updateStyle(`height:${room[i]}px`)) };
    },
    place(view) {
      const list = el('view', 'position:absolute;width:100%', el('view', `height:${ALL}px`, view));
      return { list, leave: (above) => list.updateStyle(`top:${above}px`) };
    },
    transform(view) {
      const list = el('view', '', el('view', `height:${ALL}px`, view));
      return { list, leave: (above) => list.updateStyle(`transform:translateY(${above}px)`) };
    },
  };
  for (const [way, type, reuses] of [['padding', 'default', true], ['margin', 'list', true], ['boxes', 'default', true], ['boxes', 'list', false],
    ['place', 'list', true], ['transform', 'default', false]]) {
    const view = el('scrollview', 'width:200px;height:300px', null, { scrollY: true, minDragDistance: 0, type });
    const { list, last, leave } = ways[way](view);
    const row = () => {
      const made = el('view', `height:${ROW}px;background-color:#f00`, null);
      list.insertBefore(made, last);
      return made;
    };
    const rows = Array.from({ length: SHOWN }, row);
    let first = 0, late = 0;
    const show = (top) => {
      const next = Math.max(0, Math.floor(top / ROW) - 2);
      for (; !reuses && first < next; first++) {
        list.removeChild(rows.shift());
        rows.push(row());
      }
      leave(next * ROW, ALL - (next + SHOWN) * ROW);
      late--;
    };
    view.onScrollEvent((top) => {
      late++;
      setTimeout(show, 50, top);
    });
    leave(0, ALL - SHOWN * ROW);
    root.appendChild(view);
    await frame();
    for (let i = 0; i < 2; i++) await drag([100, 280], [100, 20]);
    await until(() => late === 0, () => `${late} answers never come`);
    await frame();
    // The third of the rows that are built is the first that one sees.
    eq([way, (await position(view)).scrollTop, (await rect(rows[2])).top], [way, 520, -20]);
    root.removeChild(view);
  }
});

test('a row that is dragged to another place stays under the finger', async () => {
  const { root } = await page();
  const s = el('scrollview', 'width:200px;height:400px', root, { scrollY: true });
  const all = el('view', 'height:3000px', s);
  const rows = Array.from({ length: 60 }, (_, i) => el('view', `position:absolute;top:${i * 50}px;width:100%;height:50px`, all));
  s.scrollTo({ offset: 1000 });
  await frame();
  for (const row of [21, 22, 23]) {
    rows[20].updateStyle(`top:${row * 50}px`);
    rows[row].updateStyle(`top:${row * 50 - 50}px`); // It makes way.
    await frame();
  }
  eq([(await position(s)).scrollTop, (await rect(rows[20])).top], [1000, 150]);
});

test('a row that is dragged leaves the others where they are, also in a list without anchoring', async () => {
  const { root } = await page();
  const s = el('scrollview', 'width:200px;height:400px', root, { scrollY: true, type: 'list', scrollAnchoring: false }), rows = fill(s, 60);
  s.scrollTo({ offset: 1000 });
  await frame();
  rows[20].updateStyle('top:200px');
  await frame();
  eq((await rect(rows[21])).top, 50);
});

test('a chat in sight that comes to the top leaves the others where they are', async () => {
  const { root } = await page();
  const s = el('scrollview', 'width:200px;height:400px', root, { scrollY: true }), rows = fill(s, 60);
  s.scrollTo({ offset: 1000 });
  await frame();
  s.insertBefore(rows[22], rows[0]);
  await frame();
  eq((await rect(rows[20])).top, 0);
});

test('the next rows close up where a row is taken out to be dragged', async () => {
  const { root } = await page();
  const s = el('scrollview', 'width:200px;height:400px', root, { scrollY: true });
  const list = el('view', '', s), rows = fill(list, 60);
  s.scrollTo({ offset: 1000 });
  await frame();
  rows[20].updateStyle('position:absolute;width:100%;top:1050px');
  await frame();
  eq([(await rect(rows[20])).top, (await rect(rows[21])).top], [50, 0]);
});

test('a row that goes to the start takes nobody along', async () => {
  const { root } = await page();
  const s = el('scrollview', 'width:200px;height:400px', root, { scrollY: true });
  const list = el('view', '', s), rows = fill(list, 60);
  s.scrollTo({ offset: 1000 });
  await frame();
  rows[20].updateStyle('position:absolute');
  await frame();
  eq((await rect(rows[21])).top, 50);
});

test('a header that a script keeps at the edge leaves the rows under the finger, also when a picture comes above', async () => {
  const { root } = await page();
  const ways = [(way) => `top:${way}px`, (way) => `margin-top:${way}px;margin-bottom:${-way}px`];
  for (const [i, place] of ways.entries()) {
    const s = el('scrollview', 'width:200px;height:400px', root, { scrollY: true, minDragDistance: 0 });
    const picture = el('view', 'height:100px', el('view', '', s)), header = el('view', 'height:100px', s), rows = fill(s, 60);
    s.onScrollEvent((top) => {
      header.updateStyle(place(Math.max(0, top - 100)));
      if (top > 300) picture.updateStyle('height:250px');
    });
    s.scrollTo({ offset: 150 });
    await frame();
    await drag([10, 380], [10, 140]);
    eq([i, (await rect(rows[10])).top], [i, 100 + 100 + 500 - 390]);
    root.removeChild(s);
  }
});

test('a list that drops its oldest row for each new one stays, whatever room lies below', async () => {
  const { root } = await page();
  for (const style of ['', 'transform:translateZ(0px)']) {
    const s = el('scrollview', 'width:200px;height:100px', root, { scrollY: true });
    const all = el('view', '', s), list = el('view', style, all), rows = fill(list, 30);
    el('view', 'height:150px', all);
    s.scrollTo({ offset: 520 });
    await frame();
    list.removeChild(rows[0]);
    fill(list, 1);
    await frame();
    eq([style, (await rect(rows[10])).top], [style, -20]);
    root.removeChild(s);
  }
});

test('a picture above leaves the rows where they are as a script moves a button along', async () => {
  const { root } = await page();
  const s = el('scrollview', 'width:200px;height:400px', root, { scrollY: true });
  const button = el('view', 'position:absolute;top:1300px;width:50px;height:50px', s), rows = fill(s, 60);
  s.scrollTo({ offset: 1000 });
  await frame();
  button.updateStyle('top:1310px');
  rows[0].updateStyle('height:200px');
  await frame();
  eq((await rect(rows[20])).top, 0);
});

test('a list that gets room at its side stays where one reads, though its words need more lines', async () => {
  const { root } = await page();
  for (const style of ['padding-left', 'margin-left', 'left']) {
    const s = el('scrollview', 'width:200px;height:400px', root, { scrollY: true }), list = el('view', '', s);
    const rows = Array.from({ length: 80 }, () => t('text', 'the first words of a letter', 'font-size:14px', list));
    s.scrollTo({ offset: 800 });
    await frame();
    const before = (await rect(rows[40])).top;
    list.updateStyle(`width:150px;${style}:50px`); // for marks to choose some by
    await frame();
    eq([style, (await rect(rows[40])).top], [style, before]);
    root.removeChild(s);
  }
});

test('a list that shows its next rows in the same boxes stays under the finger, however long it gets', async () => {
  const { root } = await page();
  const s = el('scrollview', 'width:200px;height:400px', root, { scrollY: true, minDragDistance: 0 });
  const list = el('view', '', s);
  fill(list, 30);
  s.onScrollEvent((top) => list.updateStyle(`margin-top:${Math.max(0, Math.floor(top / 50) - 2) * 50}px`));
  await frame();
  for (let i = 0; i < 2; i++) await drag([10, 380], [10, 120]);
  eq((await position(s)).scrollTop, 520);
});

test('a list that is turned round stays under the finger while boxes make room for its rows, however long it gets', async () => {
  const { root } = await page();
  const s = el('scrollview', 'width:200px;height:400px', root, { scrollY: true, reverse: true, minDragDistance: 0 });
  const before = el('view', '', s);
  fill(s, 20);
  const behind = el('view', 'height:5000px', s);
  s.onScrollEvent((top) => {
    const room = Math.max(0, Math.floor(top / 50) - 2) * 50;
    before.updateStyle(`height:${room}px`);
    behind.updateStyle(`height:${5000 + room}px`);
  });
  await frame();
  for (let i = 0; i < 2; i++) await drag([10, 120], [10, 380]);
  eq((await position(s)).scrollTop, 520);
});

test('older rows leave what one reads in its place, also if the room of their spinner goes with them', async () => {
  const { root } = await page();
  for (const style of ['padding-top', 'margin-top']) {
    const s = el('scrollview', 'width:200px;height:400px', root, { scrollY: true });
    const list = el('view', `${style}:40px`, s), rows = fill(list, 60);
    s.scrollTo({ offset: 1040 });
    await frame();
    for (let i = 0; i < 10; i++) list.insertBefore(el('view', 'height:50px', null), rows[0]);
    list.updateStyle(`${style}:0`);
    await frame();
    eq([style, (await rect(rows[20])).top], [style, 0]);
    root.removeChild(s);
  }
});

test('a picture above leaves the rows where they are while their list slides in', async () => {
  const { root } = await page();
  const s = el('scrollview', 'width:200px;height:400px', root, { scrollY: true });
  const list = el('view', 'transition:transform 100s', s), rows = fill(list, 60);
  s.scrollTo({ offset: 1000 });
  await frame();
  list.updateStyle('transform:translateX(100px)');
  await frame();
  rows[0].updateStyle('height:200px');
  await frame();
  eq((await rect(rows[20])).top, 0);
});

test('a list that is turned round stays as far from its start', async () => {
  const { root } = await page();
  const s = el('scrollview', 'width:200px;height:100px', root, { scrollY: true });
  const rows = fill(s, 30);
  s.scrollTo({ offset: 120 });
  for (const reverse of [true, false]) {
    await frame();
    s.setAttribute('reverse', reverse);
    await frame();
    eq([(await position(s)).scrollTop, (await rect(rows[2])).top], [120, reverse ? 70 : -20]);
  }
});

test('each brick of a masonry grid goes to the shortest column', async () => {
  const { root } = await page();
  const s = el('scrollview', 'width:300px;height:400px', null, { type: 'custom', scrollY: true });
  const grid = el('gridview', '', s, { type: 'masonry', crossAxisCount: 3 });
  const heights = [30, 45, 60, 75, 30, 45, 60, 75, 30];
  const bricks = heights.map((height) => el('view', `height:${height}px`, grid));
  root.appendChild(s);
  await frame();
  const lengths = [0, 0, 0];
  const expected = heights.map((height) => {
    const column = lengths.indexOf(Math.min(...lengths));
    return [column * 100, (lengths[column] += height) - height];
  });
  eq((await Promise.all(bricks.map(rect))).map(({ left, top }) => [left, top]), expected);
});

test('a view can move into what was its row', async () => {
  const { root } = await page();
  const s = el('scrollview', 'width:100px;height:100px;background-color:#f00', root, { scrollY: true });
  const row = el('view', '', s);
  await frame();
  const inner = el('view', '', row);
  root.appendChild(row);
  inner.appendChild(s);
  await frame();
  eq(px(50, 50), RED);
});

test('builders are asked for what is near', async () => {
  const { root } = await page();
  // The functions count if they are there when the builder comes into the page.
  for (const late of [false, true]) {
    const built = [], gone = [];
    const s = el('scrollview', 'width:200px;height:100px', root, { scrollY: true, type: 'custom', cacheExtent: 0 });
    const b = el('listbuilder', '', late ? s : null, { childCount: 100, childHeight: 50 });
    b.onDisposeChild((i) => gone.push(i));
    b.onBuildChild((i) => {
      built.push(i);
      el('view', 'width:200px;height:50px;background-color:#f00', el('listbuilderitem', '', b, { index: i }));
    });
    if (!late) s.appendChild(b);
    await frame();
    await frame();
    eq(px(10, late ? 110 : 10), late ? WHITE : RED);
    s.scrollTo({ offset: 500 });
    await frame();
    await frame();
    eq([built, gone.sort()], late ? [[], []] : [[0, 1, 10, 11], [0, 1]]);
  }
});

test('the end of a list that scripts build is its end', async () => {
  const { root } = await page();
  for (const [animated, delay] of [[false, 0], [true, 0], [true, 40]]) {
    const s = el('scrollview', 'width:200px;height:100px', null, { scrollY: true, type: 'custom' });
    const b = el('listbuilder', '', s, { childCount: 100 }), rows = [];
    const build = (i) => { rows[i] = el('view', `height:${60 + i}px`, el('listbuilderitem', '', b, { index: i })); };
    b.onBuildChild((i) => (delay ? setTimeout(build, delay, i) : build(i)));
    root.appendChild(s);
    await frame();
    s.scrollTo({ top: 1e6, animated });
    let end;
    await until(async () => rows[99] && (end = Math.round((await rect(rows[99])).bottom)) === 100,
      () => `animated: ${animated}, ${delay} ms for a row: the last one ends at ${end}`);
    root.removeChild(s);
  }
});

test('the way back to the start of a list ends there, past rows that nobody has seen yet', async () => {
  const { root } = await page();
  const s = el('scrollview', 'width:200px;height:100px', null, { scrollY: true, type: 'list' });
  for (let i = 0; i < 300; i++) el('view', `height:${i < 50 ? 20 : 90}px`, s);
  root.appendChild(s);
  await frame();
  s.scrollTo({ top: 5000 });
  await frame();
  s.scrollTo({ top: 0, animated: true });
  let top;
  await until(async () => (top = (await position(s)).scrollTop) === 0, () => `it ends at ${top}`);
});

test('builders get back what they have disposed of', async () => {
  const { root } = await page();
  const s = el('scrollview', 'width:200px;height:100px', root, { scrollY: true, type: 'custom', cacheExtent: 0 });
  const b = el('listbuilder', '', null, { childCount: 100, childHeight: 50 }), items = [], built = [];
  b.onBuildChild((i) => {
    built.push(i);
    items[i] = el('listbuilderitem', '', b, { index: i });
    el('view', 'height:50px;background-color:#f00', items[i]);
  });
  b.onDisposeChild((i) => b.removeChild(items[i]));
  s.appendChild(b);
  await frame();
  s.setAttribute('cacheExtent', 50);
  await frame();
  await frame();
  eq(built, [0, 1, 2]);
  s.scrollTo({ offset: 5000 });
  await frame();
  await frame();
  // The content gets shorter, so for a moment nothing seems to be near.
  b.setAttribute('childHeight', 25);
  for (let i = 0; i < 4; i++) await frame();
  eq([px(10, 10), px(10, 90)], [RED, RED]);
});

test('pulling down shows the header and refreshes', async () => {
  const { ctx, root } = await page();
  const s = el('scrollview', 'width:200px;height:300px', null, { scrollY: true, refresherEnabled: true, minDragDistance: 0 });
  el('view', 'width:200px;height:300px;background-color:#f00', s);
  const header = el('view', 'width:100%;height:60px;background-color:#fff', null);
  el('view', 'height:60px', header).setClass('head');
  s.setRefresherHeader(header);
  const told = [];
  s.onRefresherStatusChangeEvent((status) => told.push(status));
  s.onRefresherRefreshEvent(() => told.push('refresh'));
  s.onRefresherRestoreEvent(() => told.push('restore'));
  s.onScrollToLowerEvent(() => told.push('lower'));
  root.appendChild(s);
  await frame();
  eq(px(10, 10), RED);

  await drag([100, 50], [100, 200]);
  await until(() => told.includes('refresh'), () => `only ${told}`);
  s.requestRefresherRefresh(true, 0, '');  // It is open already.
  ctx.appendStyleSheet('.head{background-color:#00f}');
  const rests = async () => (await position(s)).scrollTop === -45;
  while (!await rests()) await frame();
  await frame();
  eq(px(10, 40), BLUE);
  eq(px(10, 50), RED);
  s.setAttribute('refresherTriggered', false);
  await until(() => told.at(-1) === 0, () => `still ${told}`);
  eq(told, [1, 2, 'refresh', 3, 'restore', 0]);
});

test('scroll views in the headers of each other harm nothing', async () => {
  const { root } = await page();
  const [first, second, shown] = [1, 2, 3].map(() => el('scrollview', 'height:50px', null, { refresherEnabled: true }));
  const headerWith = (view) => {
    const header = el('view', '', null);
    header.appendChild(view);
    return header;
  };
  const header = headerWith(first);
  first.setRefresherHeader(headerWith(second));
  second.setRefresherHeader(header);
  shown.setRefresherHeader(header);
  el('view', 'height:50px;background-color:#f00', shown);
  root.appendChild(shown);
  await frame();
  eq(px(10, 10), RED);

  // The same with two that share their headers.
  const headers = [1, 2].map(() => headerWith(el('view', '', null)));
  for (const [around, i] of [[root, 0], [root, 1], [headers[1], 0], [headers[0], 1]]) {
    const view = el('scrollview', 'height:50px', null, { refresherEnabled: true });
    view.setRefresherHeader(headers[i]);
    around.appendChild(view);
  }
  await frame();
  eq(px(10, 10), RED);
});

test('nonsense in attributes harms nothing', async () => {
  const { root } = await page();
  const cycle = [];
  cycle.push(cycle);
  const attributes = ['type', 'scrollX', 'scrollY', 'scrollTop', 'scrollLeft', 'scrollIntoViewOffset', 'cacheExtent',
    'lowerThreshold', 'refresherEnabled', 'refresherThreshold', 'refresherBackground', 'refresherTriggered',
    'refresherTwoLevelEnabled', 'refresherTwoLevelThreshold', 'minDragDistance', 'prelayoutEnabled',
    'prelayoutThreshold', 'prelayoutEstimatedExtent', 'padding', 'associativeContainer', 'paintOrder', 'reverse',
    'crossAxisCount', 'mainAxisGap', 'crossAxisGap', 'maxCrossAxisExtent', 'childCount', 'childHeight', 'index',
    'pushPinnedHeader', 'offsetTop'];
  for (const value of [true, false, null, '', cycle, 1e39, -1e39, NaN, -1, { a: 1 }]) {
    const s = el('scrollview', 'width:200px;height:100px', root, { scrollY: true, type: 'custom' });
    const inner = ['listview', 'gridview', 'gridbuilder', 'listbuilder', 'stickysection', 'stickyheader',
      'nestedscrollheader', 'nestedscrollbody'].map((tag) => el(tag, '', s));
    for (const part of inner) el('view', 'height:20px', part);
    await frame();
    for (const element of [s, ...inner]) for (const name of attributes) element.setAttribute(name, value);
    await frame();
    root.removeChild(s);
  }
  const s = el('scrollview', 'width:200px;height:100px', root,
    { scrollY: true, refresherEnabled: true, refresherThreshold: NaN, refresherTriggered: true });
  el('view', 'width:100px;height:100px;background-color:#f00', s);
  await frame();
  eq((await position(s)).scrollTop, 0);
  eq(px(50, 50), RED);
});

test('a long list shows at once, anywhere', async () => {
  const { root } = await page();
  const s = el('scrollview', 'width:200px;height:100px', null, { scrollY: true, type: 'list' });
  fill(s, 1000);
  root.appendChild(s);
  await frame();
  eq(px(10, 10), RED);
  eq(px(10, 60), BLUE);
  s.scrollTo({ offset: 25050 });
  await frame();
  eq(px(10, 10), BLUE);
  eq(px(10, 60), RED);
  // Nobody knows yet how long these are, but the end is the end.
  for (let i = 0; i < 100; i++) el('view', 'height:200px', s);
  s.scrollTo({ offset: 1e9 });
  await frame();
  const { scrollTop, scrollHeight } = await position(s);
  eq(Math.round(scrollHeight - scrollTop), 100);
});

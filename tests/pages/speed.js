// How fast pages are, as a table:  scripts/with-display node --test tests/pages/speed.js
'use strict';
const { after, test } = require('node:test');
const { readFileSync } = require('node:fs');
const { setTimeout: sleep } = require('node:timers/promises');
const { boot, page, el, t, frame, px, once, gc } = require('./page.js');
const { worklet, startWorklets } = require('./worklet.js');

const NODES = 1000;
const rows = [];
const row = (what, value, unit) => rows.push(`${what.padEnd(58)}${value.toFixed(1).padStart(9)} ${unit}`);
const passed = async (work) => {
  const start = performance.now();
  await work();
  return performance.now() - start;
};

// Half of the nodes are boxes, the others texts in them.
function fill(nodes) {
  for (let i = 0; i < nodes / 2; i++) {
    const box = el('view', `flex-shrink:0;height:20px;background-color:rgb(${i % 200},150,200)`);
    t('text', `Row ${i} of the page`, '', box);
  }
}

// A list as people write it: classes, and in each row a picture, texts and a button.
const STYLES = `
  .card { flex-direction:row; align-items:center; margin:8px 12px; padding:12px; border-radius:8px;
    background-color:#fff; box-shadow:0 1px 4px rgba(0,0,0,.2) }
  .picture { width:48px; height:48px; border-radius:24px; margin-right:12px }
  .words { flex:1 }
  .name { font-size:18px; line-height:24px }
  .note { font-size:13px; color:#888 }
  .buy { padding:6px 14px; border-radius:14px; color:#fff; background-image:linear-gradient(120deg,#4a7a4c,#8fb573) }`;
const PICTURE = `data:image/png;base64,${readFileSync(`${__dirname}/half.png`, 'base64')}`;
function cards(count, list) {
  const element = (tag, name, parent, words) => {
    const made = words ? t(tag, words, '', parent) : el(tag, '', parent);
    made.setClass(name);
    return made;
  };
  for (let i = 0; i < count; i++) {
    const card = element('view', 'card', list);
    element('image', 'picture', card).setAttribute('src', PICTURE);
    const words = element('view', 'words', card);
    element('text', 'name', words, `Tea number ${i}`);
    element('text', 'note', words, '龙井 · from the hills of Hangzhou, picked in spring');
    element('text', 'buy', card, 'Buy');
  }
}

test('speed', async () => {
  let told;
  row(`window and first frame of ${NODES} nodes with text`, await passed(async () => {
    told = await boot({ width: 375, height: 667 });
    await page();
    fill(NODES);
    await frame();
  }), 'ms');

  const box = el('view', 'position:absolute;left:0;top:0;width:50px;height:50px;background-color:#f00');
  await frame();
  const waits = [];
  for (let i = 0; i < 20; i++) {
    await sleep(30);
    waits.push(await passed(async () => {
      box.updateStyle(`background-color:rgb(${i + 1},0,0)`);
      while (px(25, 25)[0] !== i + 1) await sleep(1);
    }));
  }
  row('from a style to its pixel, median of 20', waits.sort((a, b) => a - b)[10], 'ms');

  const frames = () => told.buffer.readInt32LE(0);
  const start = frames();
  const time = await passed(async () => {
    for (let i = 0; i < 250; i++) {
      box.updateStyle(`transform:translate(${i}px,0)`);
      await sleep(8);
    }
  });
  row('frames while one box moves', (frames() - start) * 1000 / time, '/s');

  const shown = el('snapshot', 'width:375px;height:600px;overflow:hidden');
  el('view', 'height:600px;background-image:linear-gradient(#f00,#00f)', shown);
  const longestFrame = async (between) => {
    let seen = frames(), since = performance.now(), longest = 0;
    for (let i = 0; i < 250; i++) {
      box.updateStyle(`transform:translate(${i}px,0)`);
      between(i);
      await sleep(2);
      if (frames() === seen) continue;
      longest = Math.max(longest, performance.now() - since);
      seen = frames();
      since = performance.now();
    }
    return longest;
  };
  await frame();
  row('longest frame while one box moves', await longestFrame(() => {}), 'ms');
  row('longest frame while PNGs are made, too',
    await longestFrame((i) => i % 25 === 0 && shown.takeSnapshot(1, 1, () => {})), 'ms');

  row(`${NODES} rows more, with a text each`, await passed(async () => {
    fill(NODES * 2);
    await frame();
  }), 'ms');

  const { ctx } = await page();
  ctx.appendStyleSheet(STYLES);
  const list = el('scrollview', 'width:375px;height:667px', undefined, { scrollY: true });
  await frame();
  row('500 cards with pictures', await passed(async () => {
    cards(500, list);
    await frame();
  }), 'ms');
  row('longest frame while they are scrolled', await longestFrame((i) => list.scrollTo({ offset: i * 20 })), 'ms');

  const memory = [];
  for (let i = 0; i < 50; i++) {
    await page();
    fill(200);
    await frame();
    gc(); // Else it is the collector that is measured.
    if (i % 10 === 9) memory.push(process.memoryUsage().rss / 2 ** 20);
  }
  row('memory after 10 pages', memory[0], 'MB');
  row('memory after 50 pages', memory[4], 'MB');
});

test('scripts', async () => {
  const { ctx, root } = await page();
  const nanoseconds = (call) => {
    const times = [];
    for (let round = 0; round < 20; round++) {
      const start = performance.now();
      for (let i = 0; i < 1e5; i++) call();
      times.push((performance.now() - start) * 10);
    }
    return times.sort((a, b) => a - b)[10];
  };
  row('a native method that does nothing', nanoseconds(() => TarnwellGlobal.requestGarbageCollectionForTesting()), 'ns');
  row('the same of an element', nanoseconds(() => root.release()), 'ns');
  for (const nodes of [1000, 10000]) {
    const kept = [];
    const time = await passed(() => {
      for (let i = 0; i < nodes; i++) {
        const node = ctx.createElement('empty', 'view');
        node.setClass('a b');
        node.setStyle(`width:${i}px`);
        node.setAttribute('hidden', false);
        kept.push(node);
      }
    });
    row(`a node with class, style and attribute, of ${nodes}`, time * 1000 / nodes, 'µs');
  }
});

// Times in worklets are whole milliseconds.
test('worklets', async () => {
  const W = startWorklets();
  const ui = (f, closure) => once((done) => W.makeShareable(worklet(f, { ...closure, done }))());

  for (const mappers of [100, 1000]) {
    const { ctx } = await page();
    const x = W.makeMutable(0);
    const move = worklet((windowId, tags) => {
      workletUIModule.updateNodeStyle(tags[0], `transform:translateX(${jsThis._closure.x.value}px)`);
    }, { x });
    for (let i = 0; i < mappers; i++) {
      el('view', 'width:1px;height:1px').addAnimatedStyle({
        mapperId: W.startMapper(ctx.getWindowId(), move, [x], [], { flush: 'sync' }), initialStyle: '',
      });
    }
    await frame();
    const writes = 20000 / mappers;
    const time = await ui(() => {
      const { x, writes, done } = jsThis._closure;
      const start = workletUIModule.getCurrentTime();
      for (let i = 1; i <= writes; i++) x.value = i;
      done.__callAsync(workletUIModule.getCurrentTime() - start);
    }, { x, writes });
    row(`a mapper that moves its node, of ${mappers}`, time * 1000 / writes / mappers, 'µs');
  }

  for (const busy of [false, true]) {
    const late = await ui(() => {
      const { done } = jsThis._closure;
      const times = [];
      const step = (time) => {
        if (time) times.push(workletUIModule.getCurrentTime() - time);
        if (times.length < 120) workletUIModule.requestFrame(1, step);
        else done.__callAsync(times.sort((a, b) => a - b));
      };
      step();
      if (jsThis._closure.busy) jsThis._closure.work.__callAsync();
    }, { busy, work: () => { for (const start = Date.now(); Date.now() - start < 2000;) Array(1000).fill({}); } });
    row(`a frame's worklets, later than the earliest${busy ? ', busy page' : ''}: median`, late[60] - late[0], 'ms');
    row('  and at most', late[119] - late[0], 'ms');
  }
});

after(() => console.log(rows.join('\n')));

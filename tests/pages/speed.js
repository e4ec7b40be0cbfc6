// How fast pages are, as a table:  BIN=build/release/bin (absolute) xvfb-run -a node --expose-gc --test speed.js
'use strict';
const { test } = require('node:test');
const { setTimeout: sleep } = require('node:timers/promises');
const { boot, page, el, t, frame, px } = require('./page.js');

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
    const box = el('view', `height:20px;background-color:rgb(${i % 200},150,200)`);
    t('text', `Row ${i} of the page`, '', box);
  }
}

test('speed', async () => {
  let told;
  row(`window and first frame of ${NODES} nodes with text`, await passed(async () => {
    told = await boot({ width: 375, height: 667 });
    await page(1);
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

  const memory = [];
  for (let i = 0; i < 50; i++) {
    await page(100 + i);
    fill(200);
    await frame();
    global.gc?.(); // Else it is the collector that is measured.
    if (i % 10 === 9) memory.push(process.memoryUsage().rss / 2 ** 20);
  }
  row('memory after 10 pages', memory[0], 'MB');
  row('memory after 50 pages', memory[4], 'MB');
  console.log(rows.join('\n'));
});

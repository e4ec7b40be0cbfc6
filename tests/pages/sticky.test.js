// Headers that stay in sight, and scroll views that move with what is around them.
'use strict';
const { test } = require('node:test');
const { boot, page, el, frame, px, rect, position, drag, eq, RED, BLUE, WHITE } = require('./page');

test('a window', () => boot({ width: 375, height: 667 }));

const GREEN = [0, 128, 0];
const scrollTop = async (view) => (await position(view)).scrollTop;
const fill = (parent, count) => {
  for (let i = 0; i < count; i++) el('view', `height:50px;background-color:${i % 2 ? '#00f' : '#f00'}`, parent);
};

test('headers stick as long as their section is seen', async () => {
  const { root } = await page();
  const view = el('scrollview', 'width:200px;height:400px', root, { scrollY: true, type: 'custom' });
  const told = [];
  const headers = [0, 1].map((number) => {
    const section = el('stickysection', '', view);
    const header = el('stickyheader', '', section);
    header.onStickOnTopChangeEvent((sticks) => told.push([number, sticks]));
    fill(section, 5);
    return el('view', 'height:30px;background-color:green', header);
  });
  fill(view, 20);
  await frame();
  const tops = async () => [(await rect(headers[0])).top, (await rect(headers[1])).top];
  eq(await tops(), [0, 280]);
  const scrollTo = async (offset) => {
    view.scrollTo({ offset });
    await frame();
    await frame();
    return tops();
  };
  eq(await scrollTo(100), [0, 180]);
  eq([px(10, 10), px(10, 35), px(10, 85)], [GREEN, RED, BLUE]);
  eq(await scrollTo(260), [-10, 20]);
  eq((await scrollTo(290))[1], 0);
  eq(await scrollTo(0), [0, 280]);
  eq(told, [[0, true], [1, true], [0, false], [1, false]]);
});

test('a header scrolls away before the list below it', async () => {
  const { root } = await page();
  const view = el('scrollview', 'width:200px;height:400px', root, { scrollY: true, type: 'nested', minDragDistance: 0 });
  el('view', 'height:100px;background-color:green', el('nestedscrollheader', '', view));
  const list = el('scrollview', 'width:100%;height:100%', el('nestedscrollbody', '', view),
    { scrollY: true, type: 'list', associativeContainer: 'nested-scroll-view', minDragDistance: 0 });
  fill(list, 100);
  await frame();
  eq([px(10, 50), px(10, 110), px(10, 410)], [GREEN, RED, WHITE]);
  await drag([100, 350], [100, 200]);
  eq([await scrollTop(view), await scrollTop(list)], [100, 50]);
  eq(px(10, 10), BLUE);
  await drag([100, 200], [100, 280]);
  eq([await scrollTop(view), await scrollTop(list)], [70, 0]);
});

test('a list goes on where its sheet ends', async () => {
  const { root } = await page();
  const sheet = el('draggable-sheet', 'width:375px;height:600px', root);
  const list = el('scrollview', 'height:100%', sheet,
    { scrollY: true, associativeContainer: 'draggable-sheet', minDragDistance: 0 });
  fill(list, 100);
  await frame();
  eq([px(10, 290), px(10, 310)], [WHITE, RED]);
  await drag([100, 590], [100, 190]);
  eq([px(10, 10), await scrollTop(list)], [RED, 100]);
  await drag([100, 200], [100, 350]);
  eq([px(10, 40), px(10, 60), await scrollTop(list)], [WHITE, RED, 0]);
});

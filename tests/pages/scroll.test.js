// Scroll views, from scripts to pixels.
'use strict';
const { test } = require('node:test');
const { boot, page, el, frame, px, drag, once, until, eq, RED, BLUE, WHITE } = require('./page');

test('a window', () => boot({ width: 375, height: 667 }));

test('rows follow scripts and the finger', async () => {
  const { root } = await page(1);
  const s = el('scrollview', 'width:200px;height:100px', null, { scrollY: true, minDragDistance: 0 });
  const rows = [], calls = [];
  const position = () => once((answer) => s.getScrollPosition(answer));
  for (let i = 0; i < 10; i++) {
    rows.push(el('view', `width:200px;height:50px;background-color:${i % 2 ? '#00f' : '#f00'}`, s));
  }
  s.scrollIntoView(rows[5]);
  root.appendChild(s);
  s.onScrollEvent((...values) => calls.push(values));
  await frame();
  eq((await position()).scrollTop, 250);

  s.scrollTo({ offset: 60, easingFunction: 'linear', animated: false, duration: 0 });
  await frame();
  eq(await position(), { scrollWidth: 200, scrollHeight: 500, scrollLeft: 0, scrollTop: 60 });
  eq(px(10, 10), BLUE);
  eq(px(10, 45), RED);

  await drag([10, 80], [10, 30]);
  eq(calls.findLast((values) => values[6]).slice(0, 4), [110, 0, 200, 500]);
});

test('builders are asked for what is near', async () => {
  const { root } = await page(2);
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

test('pulling down shows the header and refreshes', async () => {
  const { ctx, root } = await page(4);
  const s = el('scrollview', 'width:200px;height:300px', null, { scrollY: true, refresherEnabled: true, minDragDistance: 0 });
  el('view', 'width:200px;height:600px;background-color:#f00', s);
  const header = el('view', 'width:100%;height:60px;background-color:#fff', null);
  el('view', 'height:60px', header).setClass('head');
  s.setRefresherHeader(header);
  const told = [];
  s.onRefresherStatusChangeEvent((status) => told.push(status));
  s.onRefresherRefreshEvent(() => told.push('refresh'));
  s.onRefresherRestoreEvent(() => told.push('restore'));
  root.appendChild(s);
  await frame();
  eq(px(10, 10), RED);

  await drag([100, 50], [100, 200]);
  await until(() => told.includes('refresh'), () => `only ${told}`);
  s.requestRefresherRefresh(true, 0, '');  // It is open already.
  ctx.appendStyleSheet('.head{background-color:#00f}');
  const rests = async () => (await once((answer) => s.getScrollPosition(answer))).scrollTop === -45;
  while (!await rests()) await frame();
  await frame();
  eq(px(10, 40), BLUE);
  eq(px(10, 50), RED);
  s.setAttribute('refresherTriggered', false);
  await until(() => told.at(-1) === 0, () => `still ${told}`);
  eq(told, [1, 2, 'refresh', 3, 'restore', 0]);
});

test('nonsense in attributes harms nothing', async () => {
  const { root } = await page(5);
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
  el('view', 'width:100px;height:100px;background-color:#f00');
  await frame();
  eq(px(50, 50), RED);
});

test('a long list shows at once, anywhere', async () => {
  const { root } = await page(3);
  const s = el('scrollview', 'width:200px;height:100px', null, { scrollY: true, type: 'list' });
  for (let i = 0; i < 1000; i++) {
    el('view', `width:200px;height:50px;background-color:${i % 2 ? '#00f' : '#f00'}`, s);
  }
  root.appendChild(s);
  await frame();
  eq(px(10, 10), RED);
  eq(px(10, 60), BLUE);
  s.scrollTo({ offset: 25050 });
  await frame();
  eq(px(10, 10), BLUE);
  eq(px(10, 60), RED);
});

// Scroll views, from scripts to pixels.
'use strict';
const { test } = require('node:test');
const { boot, page, el, frame, px, drag, once, eq, ok, RED, BLUE } = require('./page');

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

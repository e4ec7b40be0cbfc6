// Gestures: what scripts attach to elements, and the worklets that hear of it.
'use strict';
const assert = require('node:assert/strict');
const test = require('node:test');
const { boot, page, el, frame, px, position, tap, drag, eq, ok, RED, WHITE } = require('./page.js');
const { worklet, startWorklets } = require('./worklet.js');
const { hearTaps } = require('../../examples/tea-shop/app.js');

let shell, W, gestures;
// What a handler hears, as "state:value" for each name that it asks for.
function listen(id, ...names) {
  const heard = W.makeMutable('');
  W.registerEventHandler(`onGestureHandlerEvent-${id}`, worklet((event) => {
    const { heard, names } = jsThis._closure;
    heard.value += `${[event.state, ...names.map((name) => event[name])].join(':')} `;
  }, { heard, names }));
  return heard;
}

test.before(async () => {
  ({ shell } = await boot({ width: 200, height: 200 }));
  W = startWorklets();
  gestures = TarnwellGlobal.gestureHandlerModule;
});

test('a worklet follows the finger', async () => {
  const { ctx } = await page();
  const node = el('view', 'width:50px;height:50px;background-color:#f00');
  const x = W.makeMutable(0), mapperId = W.startMapper(ctx.getWindowId(), worklet((windowId, tags) => {
    for (const tag of tags) workletUIModule.updateNodeStyle(tag, `transform:translateX(${jsThis._closure.x.value}px)`);
  }, { x }), [x], []);
  node.addAnimatedStyle({ mapperId, initialStyle: '' });
  gestures.attachGestureHandler(7, 3, { tag: 'pan', simultaneousHandlers: [] }, node);
  W.registerEventHandler('onGestureHandlerEvent-7', worklet((e) => { jsThis._closure.x.value = e.absoluteX; }, { x }));
  await frame();
  await drag([10, 10], [110, 10]);
  await frame();
  eq(px(109, 10), WHITE);
  eq(px(111, 10), RED);
});

test('handlers come and change while the page is shown', async () => {
  await page();
  const outer = el('view', 'width:200px;height:100px');
  const inner = el('view', 'width:100px;height:100px;background-color:#f00', outer);
  await frame();
  const first = listen(1, 'absoluteX', 'absoluteY'), second = listen(2, 'deltaY'), third = listen(3);
  gestures.attachGestureHandler(1, 0, { tag: 1 }, inner);
  await frame();
  await tap(20, 30);
  eq(first.value, '0:20:30 3:20:30 ');
  eq(px(10, 10), RED);

  // The drag of the inner one ends that of the outer one, until one names the other.
  gestures.attachGestureHandler(2, 6, { tag: '' }, inner);
  gestures.attachGestureHandler(3, 6, {}, outer);
  await frame();
  await drag([20, 10], [20, 60]);
  eq(second.value.startsWith('0:0 1:20 2:5 '), true, second.value);
  eq(second.value.endsWith('2:5 3:0 '), true, second.value);
  eq(third.value, '0 4 ');
  third.value = '';
  gestures.updateGestureHandler(3, outer, { simultaneousHandlers: [2] });
  await frame();
  await drag([20, 10], [20, 60]);
  eq(third.value.endsWith('2 3 '), true, third.value);
  gestures.dropGestureHandler(3);
  third.value = '';
  await tap(150, 50);
  eq(third.value, '0 4 ');
});

test('scroll views and swipers tell of their own movement', async () => {
  const { root } = await page();
  const list = el('scrollview', 'width:200px;height:100px', null, { scrollY: true, minDragDistance: 0 });
  el('view', 'width:200px;height:500px', list);
  const swiper = el('swiper', 'width:200px;height:100px');
  for (let i = 0; i < 2; i++) el('swiper-item', 'width:200px;height:100px', swiper);
  const top = async () => (await position(list)).scrollTop;

  const of_list = listen(11), of_swiper = listen(12, 'deltaX');
  gestures.proxyScrollViewGestureHandler(11, 6, { tag: 'list' }, list);
  root.insertBefore(list, swiper);
  await frame();
  gestures.attachNativeViewGestureHandler(12, 7, { tag: 'pages' }, swiper);
  await frame();
  await drag([100, 90], [100, 40]);
  eq([await top(), /^0 1 (2 )+3 $/.test(of_list.value), of_swiper.value], [50, true, '']);
  await drag([190, 150], [90, 150]);
  ok(/^0:0 1:-20 (2:-10 )+3:0 $/.test(of_swiper.value), of_swiper.value);

  W.registerEventHandler('shouldResponseOnMove-11', worklet(({ type, deltaY, localY, clientY }) =>
    !(type === 'touchmove' && deltaY < 0 && localY === clientY)));
  await drag([100, 90], [100, 40]);
  eq(await top(), 50);
  await drag([100, 50], [100, 70]);
  eq(await top(), 30);
});

test('what is wrong is told', async () => {
  await page();
  const node = el('view', 'width:10px;height:10px');
  const attach = 'attachGestureHandler expects 4 argument', native = 'attachNativeViewGestureHandler expects 4 argument';
  assert.throws(() => gestures.attachGestureHandler(1, 0, {}), { message: attach });
  assert.throws(() => gestures.attachNativeViewGestureHandler(1, 0, {}), { message: native });
  assert.throws(() => gestures.proxyScrollViewGestureHandler(1, 0, {}, node, 5), { message: native });
  for (const odd of [null, undefined, 7, 'x', [], {}]) {
    for (const type of [0, 3, 8, -1]) {
      gestures.attachGestureHandler(1, type, odd, node);
      gestures.attachNativeViewGestureHandler(1, type, { simultaneousHandlers: odd }, node);
    }
    gestures.attachGestureHandler(1, 0, {}, odd);
    gestures.updateGestureHandler(odd, node, odd);
  }
  eq(new TarnwellGlobal.GestureHandler().attachGestureHandler(1, 0, {}, node), undefined);
  await frame();
  await tap(5, 5);
});

// Authors copy that.
test('the example app tells taps from scrolls', async () => {
  const { root } = await page();
  const button = el('view', 'height:50px'), taps = [];
  el('view', 'height:20px', button);
  hearTaps(new Map([[button, () => taps.push('button')], [root, () => taps.push('page')]]));
  await frame();
  await drag([10, 10], [10, 40]);
  // There and back.
  shell.dispatchTouchStartEvent(1, 10, 10);
  for (const y of [60, 10]) {
    shell.dispatchTouchMoveEvent(1, 10, y);
    await frame();
  }
  shell.dispatchTouchEndEvent(1, 10, 10);
  await tap(10, 10);
  eq(taps, ['button', 'page']);
});

// Worklets: values that a page shares with the UI thread, and what runs there.
'use strict';
const assert = require('node:assert/strict');
const test = require('node:test');
const { boot, page, el, frame, px, tap, comes, once, until, busyUntil, eq, ok, RED, BLUE, WHITE } = require('./page.js');
const { worklet, startWorklets } = require('./worklet.js');

let W, renderer;
// Runs f on the UI thread; resolves with its answer.
const ui = (f, closure) => once((done) => W.makeShareable(worklet(() => {
  const { f, done } = jsThis._closure;
  done.__callAsync(f());
}, { f: worklet(f, closure), done }))());

test.before(async () => {
  renderer = await boot({ width: 200, height: 100 });
  W = startWorklets();
});

test('values on their way', async () => {
  const m = (value) => W.makeMutable(value);
  const o = { a: { b: 1 } };
  const v = m(o);
  eq([Object.isFrozen(o), Object.isFrozen(o.a), v.value === v.value, v.value !== o], [true, true, true, true]);
  eq(await ui(() => jsThis._closure.v.value === jsThis._closure.v.value, { v }), false);
  eq(m([1, , 3]).value, [1, undefined, 3]);
  eq([m(new Number(3)).value, m(el.name).value, m(Symbol()).value, m(10n).value], [3, 'el', undefined, undefined]);
  eq([m(Promise.resolve()).value, m(Object.create(o)).value], [{}, {}]);
  const bytes = new Uint8Array([7]);
  eq(m(bytes).value, { 0: 7 });
  bytes[0] = 8;
  eq(m(bytes).value, { 0: 8 });
  for (const own of [v, W.makeRemote({ a: 1 }), el.bind]) eq([m(own).value === own, m({ own }).value.own === own], [true, true]);
  eq(await ui(() => [jsThis._closure.remote, Object.isFrozen(jsThis._closure.remote)], { remote: W.makeRemote({ a: 1 }) }),
    [{ a: 1 }, false]);
  const cyclic = {};
  cyclic.c = [cyclic];
  assert.throws(() => m(cyclic), { name: 'TypeError', message: "a value that contains itself can't be shared" });
  assert.throws(() => m({ deep: { kept: 1 }, get bad() { throw new Error('bad'); } }), { message: 'bad' });
  eq(Object.isFrozen(cyclic), false);
  // What is wrapped again and again gets deep, too.
  let deep = {};
  assert.throws(() => { for (let i = 0; i < 2000; ++i) m(deep = { deep }); }, { message: "a value with more than 1000 levels can't be shared" });
  let shared = {};
  for (let i = 0; i < 40; ++i) shared = { l: shared, r: shared };
  eq(await ui(() => typeof jsThis._closure.shared.l.r, { shared }), 'object');
});

test('values that are computed from each other come to rest', async () => {
  const compute = (values) => {
    for (const value of values) value.installGetter(worklet(() => jsThis._closure.first.value + 1, { first: values[0] }), values);
    values[0].value = 1;
  };
  const own = W.makeMutable(0);
  compute([own]);
  compute([0, 0, 0].map(W.makeMutable, W));
  eq(await ui(() => 'rests'), 'rests');
  eq(own.value, 2);
});

test('functions on their way', async () => {
  const [captured, own] = await once((done) => W.makeShareable(worklet(() => {
    const { inner, f } = jsThis._closure;
    f.__callAsync(inner, () => {});
  }, { f: (...functions) => done(functions), inner: worklet(() => { jsThis._closure.heard.__callAsync(1); }, { heard: (value) => heard(value) }) }))());
  let heard;
  eq([typeof captured, own], ['function', undefined]);
  eq(await once((done) => {
    heard = done;
    eq(captured(), undefined);
  }), 1);
  // What stands for a worklet is one, too.
  eq(await once((done) => {
    heard = done;
    W.startMapper(1, W.makeShareable(captured), [], []);
  }), 1);
});

test('texts that make no function do nothing', async () => {
  for (const asString of ['unknown', '(', '5']) W.makeShareable(Object.assign(worklet(() => {}), { asString }))();
  eq(await ui(() => 'goes on'), 'goes on');
});

// Doubles what worklets write, and what is written again.
test('the core function decides what becomes of a value', async () => {
  W.installCoreFunctions(worklet(function (value, set) { this._value = set ? value : value * 2; }));
  const v = W.makeMutable(0), values = [];
  for (const write of [() => { v.value = 5; }, () => { v.value = 5; }, () => ui(() => { jsThis._closure.v.value = 3; }, { v })]) {
    await write();
    await ui(() => {});
    values.push(v.value);
  }
  eq(values, [5, 10, 6]);
  startWorklets();
});

test('worklets write and are heard', async () => {
  const v = W.makeMutable(0);
  eq(await ui(() => {
    jsThis._closure.v.value = 7;
    return _WORKLET;
  }, { v }), true);
  eq(v.value, 7);
  v.value = 5;
  eq(v.value, 5);
  eq(await ui(() => jsThis._closure.v.value, { v }), 5);

  const log = W.makeMutable(''), input = W.makeMutable(0);
  const id = W.startMapper(1, worklet(() => { jsThis._closure.log.value += jsThis._closure.input.value; }, { log, input }),
    [input], [log], { flush: 'sync' });
  eq(await ui(() => {
    const { input, log } = jsThis._closure;
    input.value = 1;
    input.value = 2;
    return log.value;
  }, { input, log }), '12');
  W.stopMapper(1, id);
  input.value = 3;
  eq(await ui(() => jsThis._closure.log.value, { log }), '12');
});

test('a worklet moves an element', async () => {
  const { ctx } = await page();
  const box = el('view', 'width:50px;height:50px;background-color:#f00');
  await frame();
  const x = W.makeMutable(0);
  const mapperId = W.startMapper(ctx.getWindowId(), worklet((windowId, tags) => {
    for (const tag of tags) workletUIModule.updateNodeStyle(tag, `transform:translateX(${jsThis._closure.x.value}px)`);
  }, { x }), [x], []);
  box.addAnimatedStyle({ mapperId, initialStyle: '' });
  eq([px(10, 10), px(110, 10)], [RED, WHITE]);
  x.value = 100;
  await frame();
  eq([px(10, 10), px(110, 10), px(151, 10)], [WHITE, RED, WHITE]);
  box.updateStyle('height:20px');
  await frame();
  eq([px(110, 10), px(110, 30)], [RED, WHITE]);
  eq(await ui(() => {
    try {
      workletUIModule.scrollTo(jsThis._closure.ref, { offset: 1 });
    } catch ({ message }) {
      return message;
    }
  }, { ref: box.ref }), 'ScrollviewContext.scrollTo fail: can not find ScrollView node');
  const rect = await ui(() => workletUIModule.getBoundingClientRect(jsThis._closure.ref), { ref: box.ref });
  eq([rect.width, rect.height], [50, 20]);
});

test('words have the colour that a worklet gives their element', async () => {
  const { ctx } = await page();
  const text = el('text', 'font-size:40px;line-height:40px;color:#f00');
  text.appendChild(ctx.createTextNode('■■'));
  await frame();
  eq(px(30, 22), RED);
  const colour = W.makeMutable('#f00');
  const mapperId = W.startMapper(ctx.getWindowId(), worklet((windowId, tags) => {
    for (const tag of tags) workletUIModule.updateNodeStyle(tag, `color:${jsThis._closure.colour.value}`);
  }, { colour }), [colour], []);
  text.addAnimatedStyle({ mapperId, initialStyle: '' });
  colour.value = '#00f';
  await comes(BLUE, 30, 22);
});

// To the worklets' collector it is a small function, so what it holds is easily forgotten.
test('pages go, though their worklets could call them', async () => {
  const ways = {
    mapper: (f) => W.stopMapper(1, W.startMapper(1, f, [], [])),
    element: (f) => el('view').addAnimatedStyle({ mapperId: W.startMapper(1, f, [], []), initialStyle: '' }),
    handler: (f) => {
      W.registerEventHandler('tap', f);
      W.unregisterEventHandler('tap');
    },
    call: (f) => W.makeShareable(f)(),
    getter: (f) => W.makeMutable(0).installGetter(f, []),
  };
  // A handler that knows no page serves them all, by its number.
  let heard = false;
  const attach = () => TarnwellGlobal.gestureHandlerModule.attachGestureHandler(1, 0, {}, el('view', 'height:50px'));
  W.registerEventHandler('onGestureHandlerEvent-1', worklet(() => jsThis._closure.hear.__callAsync(), { hear: () => { heard = true; } }));
  const gone = new Set();
  const pages = new FinalizationRegistry((way) => gone.add(way));
  for (const [way, use] of Object.entries(ways)) {
    const shown = await page();
    pages.register(shown.ctx, way);
    attach();
    use(worklet(() => jsThis._closure.done.__callAsync(), { done: () => shown }));
  }
  await page();
  // The host's own collector comes when there is something to do for it.
  const garbage = [];
  const busy = () => {
    garbage.unshift(new ArrayBuffer(1e7));
    return garbage.splice(10);
  };
  await until(() => busy() && gone.size === Object.keys(ways).length, () => `only those went: ${[...gone]}`);
  attach();
  await frame();
  await tap(10, 10);
  await until(() => heard, () => 'the handler went with them');
});

test('a worklet makes a picture of a snapshot, by its tag alone', async () => {
  const { ctx } = await page();
  const large = el('view', 'width:10px;height:10px;transform-origin:0 0;transform:scale(10)');
  const snapshot = el('snapshot', 'width:10px;height:10px', large);
  const halves = el('view', 'width:10px;height:10px;flex-direction:row', snapshot);
  for (const colour of ['#f00', '#00f']) el('view', `width:5px;height:10px;background-color:${colour}`, halves);
  const change = async (mode) => {
    await ui(() => {
      const { window, tag, mode } = jsThis._closure;
      workletUIModule.snapshotChangeMode(window, tag, { mode });
    }, { window: ctx.getWindowId(), tag: snapshot.viewTag, mode });
    await frame();
    return px(50, 50);
  };
  eq(await change('view'), BLUE);
  const blurred = await change('picture'); // its few pixels are drawn larger
  ok(blurred[0] > 50 && blurred[2] > 50, String(blurred));
  eq(await change('view'), BLUE);
});

test('frames and errors', async () => {
  const times = await once((done) => W.makeShareable(worklet(() => {
    const { done } = jsThis._closure;
    workletUIModule.requestFrame(1, (time) => {
      const inside = _frameTimestamp;
      workletUIModule.requestFrame(1, (next) => done.__callAsync([time === inside, next > time]));
    });
  }, { done }))());
  eq(times, [true, true]);
  eq(await ui(() => {
    const { thrower } = jsThis._closure;
    try {
      thrower();
    } catch (error) {
      return [error.message, typeof jsThis._closure.thrower];
    }
  }, { thrower: worklet(() => { throw new Error('x'); }) }), ['x', 'function']);
  ok(await ui(() => workletUIModule.getCurrentTime() > 0));

  // The outer worklet is itself again, and the error was told where worklets log.
  const told = W.makeMutable('');
  eq(await ui(() => {
    const { told, thrower } = jsThis._closure;
    const silent = console;
    workletUIModule.setGlobalConsole({ error: (text) => { told.value = text; } });
    try { thrower(); } catch { /* On purpose. */ }
    workletUIModule.setGlobalConsole(silent);
    return jsThis._closure.told === undefined;
  }, { told, thrower: worklet(() => { throw Error('x'); }) }), false);
  ok(told.value.startsWith('Javascript worklet error\ntest.js:1: Error: x\nError: x\n    at '), told.value);
});

test('a promise that nobody handles is an error', async () => {
  const told = await once((done) => W.makeShareable(worklet(() => {
    const { done } = jsThis._closure;
    const silent = console, texts = [];
    workletUIModule.setGlobalConsole({ error: async (text) => {
      texts.push(text);
      throw Error('of the console');
    } });
    Promise.reject(Error('handled')).catch(() => {});
    (async () => { throw Error('left'); })();
    Promise.reject(5);
    setTimeout(() => {
      workletUIModule.setGlobalConsole(silent);
      done.__callAsync(texts);
    }, 50);
  }, { done }))());
  eq(told.map((text) => text.split('\n')[1]), ['test.js:9: Error: left', '5']);
});

// 60 times a second, whatever the page does. The document hears of it later.
test('a busy page stops no worklet', async () => {
  const { ctx } = await page();
  const { buffer } = renderer;
  ctx.appendStyleSheet('.red{background-color:#f00} .blue{background-color:#00f}');
  const box = el('view', 'width:10px;height:10px');
  box.setClass('red');
  const x = W.makeMutable(0), goes = W.makeMutable(true);
  const mapperId = W.startMapper(ctx.getWindowId(), worklet((windowId, [tag]) => {
    const x = jsThis._closure.x.value;
    workletUIModule.updateNodeStyle(tag, `transform:translateX(${x}px);z-index:${x}`);
  }, { x }), [x], []);
  box.addAnimatedStyle({ mapperId, initialStyle: '' });
  await ui(() => {
    const { x, goes } = jsThis._closure;
    const step = () => {
      x.value = (x.value + 1) % 100;
      if (goes.value) workletUIModule.requestFrame(1, step);
    };
    step();
  }, { x, goes });

  const frames = () => buffer.readInt32LE(0);
  const before = frames();
  busyUntil(() => frames() - before > 5);
  ok(frames() - before > 5, `${frames() - before} frames while the page was busy`);
  box.setClass('blue');
  goes.value = false;
  const place = await once((done) => W.makeShareable(worklet(() => {
    const { x, done } = jsThis._closure;
    workletUIModule.requestFrame(1, () => done.__callAsync(x.value)); // Behind the last step.
  }, { x, done }))());
  await frame();
  eq([px(place + 1, 5), px(place + 9, 5), px((place + 50) % 100, 5)], [BLUE, BLUE, WHITE]);
  let known;
  await until(async () => {
    known = (await once((answer) => ctx.getComputedStyle(box, answer))).zIndex;
    return known === place;
  }, () => `the document has ${known} in place of ${place}`);
});

test('random calls in a worklet', async () => {
  const { ctx } = await page();
  const box = el('view', 'width:10px');
  box.addAnimatedStyle({ mapperId: W.startMapper(ctx.getWindowId(), worklet(() => {}), [], []), initialStyle: '' });
  await frame();
  const count = Number(process.env.CALLS ?? 20000);
  const done = await ui(() => {
    const { ref, tag, mutable, text, seed, count } = jsThis._closure;
    let state = seed;
    const random = (below) => {
      state = (Math.imul(state, 1103515245) + 12345) >>> 0;
      return (state >>> 8) % below;
    };
    const any = (list) => list[random(list.length)];
    const cyclic = {};
    cyclic.self = cyclic;
    const objects = [workletUIModule, mutable, ref, text];
    const pool = [
      objects, objects, [tag],
      [undefined, null, NaN, 0, 1, 2, -1, 2 ** 53, Symbol('s'), 10n, true, '', 'width:2px', 'transform:initial', '\0', '\ud800'],
      [() => {}, () => { throw new Error('thrown on purpose'); }, class {}, { valueOf() { throw 1; } }, cyclic,
        new Proxy({}, { get() { throw 1; } }), [1, , [2]], { mode: 'picture' }, { offset: 1 }, new Uint8Array(9)],
    ];
    // These would close the window, or talk to the console of the test.
    const skipped = ['navigatorPop', 'setGlobalConsole', 'constructor'];
    const methods = Object.getOwnPropertyNames(Object.getPrototypeOf(workletUIModule)).filter((name) => !skipped.includes(name));
    for (let i = 0; i < count; ++i) {
      const values = Array.from({ length: random(5) }, () => any(any(pool)));
      try {
        if (random(4)) {
          Reflect.apply(workletUIModule[any(methods)], random(10) ? workletUIModule : any(any(pool)), values);
        } else {
          mutable[any(['value', '_value', '_windowId', '_animation'])] = values[0];
          mutable.installGetter(...values);
        }
      } catch (error) { /* Of the script, so all is well. */ }
    }
    return count;
  }, { ref: box.ref, tag: box.viewTag, mutable: W.makeMutable(0), text: 'text', seed: Number(process.env.SEED ?? 1), count });
  eq(done, count);
  await frame();
  eq(await ui(() => _WORKLET), true);
});

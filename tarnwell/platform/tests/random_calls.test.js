// Any member, called on anything with anything, harms neither the process nor the trees nor what is shown.
//   SEED=7 ROUNDS=1000 node --test random_calls.test.js
'use strict';
const assert = require('node:assert/strict');
const test = require('node:test');
const { setTimeout: sleep } = require('node:timers/promises');
const { boot, page, el, frame, px, gc, eq, ok, RED } = require('../../../tests/pages/page.js');

let state = Number(process.env.SEED ?? 1);
const random = (below) => {
  state = (Math.imul(state, 1103515245) + 12345) >>> 0;
  return (state >>> 8) % below;
};
const any = (list) => list[random(list.length)];

const ROUNDS = Number(process.env.ROUNDS ?? 4), CALLS = 10000;
const SIZE = 100;

const TAGS = ['view', 'text', 'span', 'image', 'input', 'share-element', 'scrollview', 'texture', 'swiper', 'swiper-item',
  'stickysection', 'stickyheader', 'listview', 'gridview', 'listbuilder', 'listbuilderitem', 'gridbuilder', 'gridbuilderitem',
  'snapshot', 'picker-view-column', 'draggable-sheet', 'nestedscrollheader', 'nestedscrollbody', 'open-container'];
const STYLES = ['width:50px;height:30px', 'display:none', 'position:fixed;left:1px', 'overflow:hidden;border-radius:5px', 'opacity:.5',
  'transform:rotate(20deg)', 'transition:all .05s;margin:-9px', 'animation:k .1s infinite', 'filter:blur(2px);width:1e30px', 'font-size:0'];
// They would end what is shown, cover it, or keep the test from hearing that the next page is there.
const SPARED = {
  DevtoolsShell: ['destroyWindow', 'setNotifyRouteDoneCallback'], PageContext: ['release'], AppBarContext: ['attach'],
};

// A page with elements of all kinds in each other, and with pseudo-elements.
async function showSomething(id) {
  const { ctx, root } = await page(id);
  ctx.appendStyleSheet('.a::before{content:"b"} .a::after{content:"";display:block;width:9px;height:9px} ' +
    '.b::before{content:"x";position:absolute} @keyframes k{to{opacity:0;width:80px}}');
  const elements = [root];
  for (const tag of TAGS.concat(TAGS)) {
    const element = el(tag, any(STYLES), any(elements));
    element.setClass(any(['a', 'b', 'a b', '']));
    elements.push(element);
  }
  await frame();
  const pseudo = elements.flatMap((element) => [element.getBeforePseudoNode(), element.getAfterPseudoNode()]).filter(Boolean);
  ok(pseudo.length > 0);
  return { ctx, elements, pseudo };
}

async function callAnything(shell, id) {
  const { PageContext, AppBarContext, navigator, runtime, workletModule, gestureHandlerModule } = TarnwellGlobal;
  const { ctx, elements: shown, pseudo } = await showSomething(id);
  const pages = [ctx, new PageContext(id + 1, 1), new AppBarContext(id + 2, 1)];
  const elements = [...shown, ...TAGS.map((tag) => any(pages).createElement('empty', tag))];
  const texts = [1, 2, 3].map((text) => ctx.createTextNode(text));
  const fragments = pages.map((page) => page.createFragment());
  const mutable = workletModule.makeMutable(0);
  const objects = [
    shell, navigator, runtime, workletModule, gestureHandlerModule, ...pages, ...elements, ...pseudo, ...texts,
    ...fragments, pages[0].preCompileStyleSheets([{}])[0], new elements[0].constructor(), mutable,
  ];

  const cyclic = { list: [1, , 'a'] };
  cyclic.self = cyclic;
  const detached = new ArrayBuffer(8);
  structuredClone(detached, { transfer: [detached] });
  const revoked = Proxy.revocable([], {});
  revoked.revoke();
  let depth = 0;
  const call = () => {
    if (depth > 2) return 1;
    ++depth;
    const object = any(objects);
    const names = members.get(object);
    const values = Array.from({ length: random(7) }, () => any(any(pool)));
    try {
      const name = any(names);
      const receiver = random(10) ? object : any(any(pool));
      const prototype = Object.getPrototypeOf(object);
      const getter = Object.getOwnPropertyDescriptor(object, name)?.get;
      Reflect.apply(getter ?? prototype[name], receiver, values);
      mutable[any(['value', '_value', '_windowId', '_animation'])] = values[0];
    } catch (error) {
      if (error instanceof RangeError && /stack/.test(error.message)) throw error;
    } finally {
      --depth;
    }
    return 1;
  };
  const pool = [
    objects, elements, elements,
    [undefined, null, NaN, 0, 1, 2, -1, 2 ** 53, 1e300, Symbol('s'), 10n, true, '', 'a', 'width:1px', '.a{color:red}', '\0',
      'x'.repeat(1000), '\ud800', 'view', 'empty', 'text', 'fragment'],
    [() => {}, call, () => { throw new Error('thrown on purpose'); }, class {}],
    [cyclic, new Proxy([1, 2], {}), new Proxy({}, { get() { throw 1; } }), revoked.proxy, { get a() { throw 1; } },
      { valueOf: call, toString: call }, { valueOf() { throw 1; } }, { path: 'a', prefix: {}, scopeId: call },
      Object.create(elements[0]), { length: 2 ** 32 }, [{ content: '.b{}' }, 3]],
    [new Uint8Array(9), new Uint8Array(new ArrayBuffer(8, { maxByteLength: 16 }), 4), detached, new DataView(new ArrayBuffer(2))],
  ];
  const members = new Map(objects.map((object) => [object, [
    ...Object.getOwnPropertyNames(Object.getPrototypeOf(object)), ...Object.getOwnPropertyNames(object),
  ].filter((name) => !SPARED[object.constructor.name]?.includes(name))]));

  for (let i = 0; i < CALLS; ++i) {
    call();
    // Meanwhile the window draws, touches arrive and answers come back.
    if (i % 500 === 0) {
      const place = () => random(SIZE);
      shell.dispatchTouchStartEvent(1, place(), place());
      shell.dispatchTouchMoveEvent(1, place(), place());
      await sleep(random(10));
      shell.dispatchTouchEndEvent(1, place(), place());
    }
  }
  gc();

  const parents = [...elements, ...fragments];
  for (const parent of parents) {
    const positions = [...elements, ...texts].map((child) => {
      const position = parent.findChildPosition(child);
      eq(position >= 0, child.getParentNode() === parent);
      return position;
    }).filter((position) => position >= 0);
    eq(new Set(positions).size, positions.length);
    const length = parent.getChildNode();
    ok(positions.every((position) => position < length) && positions.length <= length);
  }
}

test('random calls', async () => {
  const { shell } = await boot({ width: SIZE, height: SIZE });
  let id = 1;
  for (let round = 0; round < ROUNDS; ++round, id += 3) await callAnything(shell, id);

  await page(id);
  const box = el('view', 'width:50px;height:50px;background-color:#f00');
  await frame();
  eq(px(10, 10), RED);

  // These would never end, or take all memory. Once is enough, for they take their time.
  const twice = {};
  twice.left = twice.right = twice;
  const long = Array(2 ** 32 - 1);
  box.setAttributes({ twice, long });
  assert.throws(() => TarnwellGlobal.workletModule.makeMutable({ long }), TypeError);
});

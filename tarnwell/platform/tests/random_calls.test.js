// Any member, called on anything with anything, harms neither the process nor the trees.
//   SEED=7 CALLS=1000000 node --test random_calls.test.js
'use strict';
const assert = require('node:assert/strict');
const test = require('node:test');
const v8 = require('node:v8');
const vm = require('node:vm');
const { boot, eq, ok } = require('../../../tests/pages/page.js');

v8.setFlagsFromString('--expose-gc');
const collect = vm.runInNewContext('gc');

let state = Number(process.env.SEED ?? 1);
const random = (below) => {
  state = (Math.imul(state, 1103515245) + 12345) >>> 0;
  return (state >>> 8) % below;
};
const any = (list) => list[random(list.length)];

test('random calls', async () => {
  const { shell } = await boot({ width: 10, height: 10 });
  const { PageContext, AppBarContext, navigator, runtime, workletModule, gestureHandlerModule } = TarnwellGlobal;
  const pages = [new PageContext(1, 1), new PageContext(2, 1), new AppBarContext(3, 1)];
  const tags = ['view', 'text', 'span', 'image', 'input', 'share-element', 'scrollview', 'texture', 'swiper', 'swiper-item',
    'stickysection', 'stickyheader', 'listview', 'gridview', 'listbuilder', 'listbuilderitem', 'snapshot',
    'picker-view-column', 'draggable-sheet', 'nestedscrollheader', 'nestedscrollbody', 'open-container'];
  const elements = tags.concat(tags).map((tag) => any(pages).createElement('empty', tag));
  const texts = [1, 2, 3].map((text) => pages[0].createTextNode(text));
  const fragments = pages.map((page) => page.createFragment());
  const mutable = workletModule.makeMutable(0);
  const objects = [
    shell, navigator, runtime, workletModule, gestureHandlerModule, ...pages, ...elements, ...texts, ...fragments,
    pages[0].preCompileStyleSheets([{}])[0], new elements[0].constructor(), mutable,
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
    ...Object.getOwnPropertyNames(Object.getPrototypeOf(object)), ...Object.getOwnPropertyNames(object)]]));

  const count = Number(process.env.CALLS ?? 50000);
  for (let i = 0; i < count; ++i) {
    call();
    if (i % 10000 === 0) {
      collect();
      await new Promise(setImmediate);
    }
  }

  // These would never end, or take all memory. Once is enough, for they take their time.
  const twice = {};
  twice.left = twice.right = twice;
  const long = Array(2 ** 32 - 1);
  elements[0].setAttributes({ twice, long });
  assert.throws(() => workletModule.makeMutable({ long }), TypeError);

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
});

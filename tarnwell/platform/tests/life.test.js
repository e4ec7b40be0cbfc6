// Who keeps whom: a page keeps all that belongs to it, and nothing keeps a page that scripts have dropped.
'use strict';
const fs = require('node:fs');
const path = require('node:path');
const test = require('node:test');
const { setTimeout: sleep } = require('node:timers/promises');
const { addon, boot, page, el, frame, px, shows, tap, until, gc, eq, ok, RED, WHITE } = require('../../../tests/pages/page.js');

async function collect() {
  for (let i = 0; i < 4; ++i) {
    gc();
    await sleep(5);
  }
}

// Counts those that are gone. The UI thread may have to let go of them first, and be busy.
function watch() {
  let gone = 0;
  const registry = new FinalizationRegistry(() => ++gone);
  return {
    register: (object) => registry.register(object),
    async gone(count) {
      await until(async () => {
        await collect();
        return gone >= count;
      }, () => `${gone} of ${count} are gone`);
      eq(gone, count);
    },
  };
}

let shell;
test.before(async () => {
  ({ shell } = await boot({ width: 100, height: 100 }));
});

test('a page keeps its elements with their functions', async () => {
  const context = (await page(1)).ctx;
  const layouts = [], touches = [];
  (() => {
    const leaf = el('view', 'width:10px;height:10px', el('view', '', el('view', 'width:50px;height:50px')));
    leaf.name = 'leaf';
    leaf.setClass('leaf');
    leaf.setLayoutCallback(({ width }) => layouts.push(width));
  })();
  await frame();
  await collect();
  TarnwellGlobal.runtime.registerTouchCallback(({ target }) => touches.push(target.name));
  await tap(5, 5);
  context.appendStyleSheet('.leaf{min-width:20px}');
  await frame();
  eq([layouts.at(-1), touches], [20, ['leaf', 'leaf']]);
  TarnwellGlobal.runtime.registerTouchCallback();
});

test('what scripts drop goes', async () => {
  const watched = watch();
  const open = async (id) => {
    const { ctx, root } = await page(id);
    for (const object of [ctx, root, el('view'), el('text'), ctx.createFragment()]) watched.register(object);
    root.setLayoutCallback(() => ctx); // A function may hold its page.
    await frame();
  };
  let after_five;
  const count = Number(process.env.PAGES ?? 20);
  for (let id = 2; id < 2 + count; ++id) {
    await open(id);
    if (id === 6) {
      await collect();
      after_five = process.memoryUsage().rss;
    }
  }
  await page(1000); // The harness holds the last one.
  await watched.gone(5 * count);
  // The address sanitizer keeps memory that has been freed.
  if (process.env.ASAN_OPTIONS) return;
  const more = process.memoryUsage().rss - after_five;
  ok(more < 30e6, `${more / 1e6} MB more`);
});

test('a script that waits for its page goes on, also if nobody else knows it', async () => {
  const watched = watch();
  let count = 0;
  const open = async (id, window = 1) => {
    const ctx = new TarnwellGlobal.PageContext(id, window);
    watched.register(ctx);
    ctx.attach(ctx.createElement('empty', 'view'));
    await new Promise((done) => ctx.startRender(done));
    ++count;
  };
  for (let id = 2000; id < 2003; ++id) {
    shell.notifyAppLaunch(1, id, {});
    open(id);
    gc();
    await until(() => count === id - 1999, () => `${count} of the pages have come`);
  }
  open(2003); // Nobody goes there.
  // This window closes before it can show anything.
  shell.createWindow(2, process.env.BIN, 9, 9, 2, true, new ArrayBuffer(8 + 18 * 18 * 4), addon);
  open(2004, 2);
  shell.destroyWindow(2);
  await page();
  await watched.gone(5);
  eq(count, 3);
});

test('a script that waits for a picture of its page gets it, also if nobody else knows the page', async () => {
  const watched = watch();
  const takePicture = async (id) => {
    const ctx = new TarnwellGlobal.PageContext(id, 1);
    watched.register(ctx);
    const [root, snapshot, box] = ['view', 'snapshot', 'view'].map((tag) => ctx.createElement('empty', tag));
    box.setStyle('height:9px');
    snapshot.appendChild(box);
    root.appendChild(snapshot);
    ctx.attach(root);
    await new Promise((done) => ctx.startRender(done));
    return new Promise((done) => snapshot.takeSnapshot(1, 1, done));
  };
  for (let id = 2020; id < 2030; ++id) {
    let picture;
    shell.notifyAppLaunch(1, id, {});
    takePicture(id).then((bytes) => { picture = bytes; });
    await until(() => {
      gc();
      return picture;
    }, () => `no picture of page ${id}`);
    ok(picture.byteLength > 0);
  }
  await page();
  await watched.gone(10);
});

test('an element that moves while its picture is taken leaves its page free to go', async () => {
  const watched = watch();
  const other = await page();
  const open = async () => {
    watched.register((await page()).ctx);
    const snapshot = el('snapshot');
    await frame();
    await new Promise((done) => {
      snapshot.takeSnapshot(1, 1, done);
      other.root.appendChild(snapshot);
    });
  };
  await open();
  await page();
  await watched.gone(1);
  ok(other.ctx.getRootNode()); // That one is still there.
});

test('an element keeps the style that it gets after its page has gone', async () => {
  const watched = watch();
  const element = (() => {
    const ctx = new TarnwellGlobal.PageContext(2010, 1);
    watched.register(ctx);
    return ctx.createElement('empty', 'view');
  })();
  await watched.gone(1);
  element.setStyle('width:50px;height:50px;background-color:#00f');
  element.updateStyle('background-color:#f00');
  const { root } = await page();
  root.appendChild(element);
  await frame();
  eq(px(25, 25), RED);
});

// An answer that never comes keeps nobody.
test('elements that go before they are laid out take their questions along', async () => {
  const { ctx, root } = await page();
  const watched = watch();
  await (async () => {
    const rows = Array.from({ length: 100 }, () => el('view'));
    await frame();
    for (const row of rows) {
      watched.register(row);
      ctx.getComputedStyle(row, () => row);
      root.removeChild(row);
    }
  })();
  await frame();
  await watched.gone(100);
});

test('an element keeps what scripts put on its children, as long as they stand in it', async () => {
  await page();
  const watched = watch();
  const parents = [1, 2, 3].map((count) => {
    const parent = el('view');
    for (let i = 0; i < count; ++i) watched.register(el('view', '', parent));
    return parent;
  });
  await watched.gone(0);
  for (const expected of [3, 5, 6]) {
    for (const parent of parents) parent.splice(0, 1, null);
    await frame();
    await watched.gone(expected);
  }
});

test('pages that come and go at once take no room', { skip: process.env.ASAN_OPTIONS }, () => {
  const before = process.memoryUsage().rss;
  for (let id = 1; id <= 1000; ++id) new TarnwellGlobal.PageContext(10000 + id, 1);
  const more = process.memoryUsage().rss - before;
  ok(more < 250e6, `${more / 1e6} MB more`);
});

test('pictures of a page that is dropped are still painted', async () => {
  const photo = path.join(__dirname, '../../../tests/pages/half.png');
  const src = `data:image/png;base64,${fs.readFileSync(photo).toString('base64')}`;
  const open = async (id) => {
    const shown = await page(id);
    el('image', 'width:100px;height:50px', undefined, { src });
    await frame();
    await sleep(60);
    const late = el('view');
    for (let i = 0; i < 20; ++i) el('image', 'width:100px;height:10px', late, { src });
    await sleep(id % 6); // They are shown, but not painted yet.
    shown.ctx = shown.root = shown.corner = null; // The harness holds the last one.
  };
  for (let id = 3000; id < 3006; ++id) {
    await open(id);
    await collect();
  }
  await page(3006);
  await frame();
});

// Its last rows are laid out when they come into sight.
test('a list that is dropped with its page still moves', async () => {
  const shown = await page();
  const watched = watch();
  (() => {
    const list = el('scrollview', 'height:100px', undefined, { scrollY: true, type: 'list', minDragDistance: 0 });
    for (let i = 0; i < 300; i++) {
      const wrapper = el(['snapshot', 'share-element', 'open-container'][i % 3], '', list);
      el('view', `height:20px;background-color:${i ? '#00f' : '#f00'}`, wrapper); // Only the first one is red.
    }
    watched.register(list);
  })();
  await frame();
  eq(px(5, 5), RED);
  shown.ctx = shown.root = shown.corner = null; // The harness holds the last one.
  await watched.gone(1);
  shell.dispatchTouchStartEvent(1, 50, 90);
  for (let y = 90; y >= -500; y--) shell.dispatchTouchMoveEvent(1, 50, y);
  await until(() => !shows(RED, 5, 5), () => 'it stands still');
  shell.dispatchTouchEndEvent(1, 50, -500);
});

test('a list goes from page to page with its header', async () => {
  const list = await (async () => {
    await page();
    const list = el('scrollview', 'height:60px;background-color:#f00', null, { refresherEnabled: true });
    const header = el('view', '', null);
    el('view', 'height:20px', header);
    list.setRefresherHeader(header);
    return list;
  })();
  for (let i = 0; i < 3; ++i) {
    const { root } = await page();
    root.appendChild(list);
    await frame();
    eq(px(5, 5), RED);
    await collect(); // The page before has gone.
    root.removeChild(list);
    await frame();
    eq(px(5, 5), WHITE);
  }
});

test('a pseudo-element is no child, and may outlive its element', async () => {
  const { ctx, root } = await page(2000);
  ctx.appendStyleSheet('.host::before{content:"a"}');
  let before;
  await (async () => {
    const host = el('view'), child = el('view', '', host);
    host.setClass('host');
    await frame();
    before = host.getBeforePseudoNode();
    host.removeChild(before);
    root.appendChild(before);
    host.insertBefore(el('view', '', null), before);
    before.appendChild(child);
    eq([before.getParentNode() === host, before.isConnected, before.length()], [true, true, 0]);
    eq([host.length(), host.findChildPosition(child), host.findChildPosition(before)], [1, 0, -1]);
    root.removeChild(host);
  })();
  await frame();
  await collect();
  eq([before.getParentNode(), before.isConnected], [undefined, false]);
  before.setId('a');
});

test('trees of any depth and width go without taking the stack', async () => {
  const { ctx } = await page(1001);
  const watched = watch();
  const build = (deep) => {
    let top = ctx.createElement('empty', 'view');
    for (let i = 0; i < 200000; ++i) {
      const node = ctx.createElement('empty', 'view');
      (deep ? node : top).appendChild(deep ? top : node);
      if (deep) top = node;
    }
    watched.register(top);
  };
  build(false);
  build(true);
  await watched.gone(2);
});

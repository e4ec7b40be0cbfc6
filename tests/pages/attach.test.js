// Pages and bars that are attached with a host around them, and again while they are shown.
'use strict';
const { test } = require('node:test');
const { boot, page, frame, px, once, routeDone, gc, eq, RED, BLUE, WHITE } = require('./page.js');

const SIZE = 50;
let shell;

// First the one, then the other, or several at once: "!" is a root with forceDetached(), a letter the
// host around it, and "-" says that the host was in an element meanwhile.
const SAME_HOST = ['>', '!>', '>!', 'a>a', 'a>!a', '!a>a', '!a>!a'];
const OTHER_HOST = ['>a', 'a>', 'a>b', 'a>!b', '!a>b', '!a>', '!>a', 'a>b>a', 'a>-a'];

const makerOf = (ctx) => (style) => {
  const element = ctx.createElement('empty', 'view');
  element.setStyle(style);
  return element;
};

function makeRoot(view, colour) {
  const root = view(`background-color:rgb(${colour})`);
  const corner = view('position:absolute;right:0;bottom:0;width:1px;height:1px');
  root.appendChild(corner);
  return { root, corner, colour: 0 };
}

async function launch(ctx, id) {
  shell.notifyAppLaunch(1, id, { backgroundColorContent: '#fff' });
  await once((done) => ctx.startRender(done));
  await routeDone(0);
}

// A page of this colour in the host.
async function showIn(host, id, colour) {
  const ctx = new TarnwellGlobal.PageContext(id, 1);
  const shown = makeRoot(makerOf(ctx), colour);
  ctx.attach(shown.root, host);
  await launch(ctx, id);
  return { ...shown, ctx };
}

// The first one is red, the last one blue, from corner to corner.
async function attachTwice(ctx, row, show) {
  const view = makerOf(ctx);
  const hosts = { a: view(''), b: view('') };
  const attach = (how, colour) => {
    const shown = makeRoot(view, colour), { root } = shown;
    if (how.startsWith('!')) root.forceDetached();
    const host = hosts[how.replace(/[!-]/, '')];
    if (how.startsWith('-')) {
      const element = view('');
      element.appendChild(host);
      element.removeChild(host);
    }
    if (host) ctx.attach(root, host);
    else ctx.attach(root);
    return shown;
  };
  const [first, ...others] = row.split('>');
  let shown = attach(first, RED);
  await show();
  for (const colour of [RED, BLUE]) {
    if (colour === BLUE) for (const how of others) shown = attach(how, BLUE);
    await frame(shown);
    eq([px(1, 1), px(SIZE - 3, SIZE - 3)], [colour, colour], row);
  }
}

test('the root that a page was given last fills the window', async () => {
  ({ shell } = await boot({ width: SIZE, height: SIZE }));
  for (const [id, row] of [...SAME_HOST, ...OTHER_HOST].entries()) {
    const ctx = new TarnwellGlobal.PageContext(id, 1);
    await attachTwice(ctx, row, () => launch(ctx, id));
  }
});

test('a root that stands in its host is shown in its place', async () => {
  const ctx = new TarnwellGlobal.PageContext(100, 1);
  const view = makerOf(ctx), host = makeRoot(view, WHITE);
  const [first, last] = [RED, BLUE].map((colour) => view(`background-color:rgb(${colour})`));
  for (const element of [first, view('height:10px;flex-shrink:0'), last]) host.root.insertBefore(element, host.corner);
  const ends = async () => {
    await frame(host);
    return [px(1, 1), px(1, SIZE - 3)];
  };
  ctx.attach(first, host.root);
  await launch(ctx, 100);
  eq(await ends(), [RED, WHITE]);
  ctx.attach(last, host.root);
  eq(await ends(), [WHITE, BLUE]);
});

test('a host belongs to the page that was given it last', async () => {
  const maker = new TarnwellGlobal.PageContext(101, 1);
  const host = makerOf(maker)('');
  for (const [id, colour] of [[102, RED], [103, BLUE]]) {
    await frame(await showIn(host, id, colour));
    eq([px(1, 1), px(SIZE - 3, SIZE - 3)], [colour, colour]);
  }
});

// Those who use elements again keep some of pages that have gone.
test('a host leaves the element in which it stood', async () => {
  const keep = async () => {
    const ctx = new TarnwellGlobal.PageContext(104, 1);
    const view = makerOf(ctx), card = view(''), host = view('');
    card.appendChild(host);
    ctx.attach(card);
    await launch(ctx, 104);
    return { card, host };
  };
  const { card, host } = await keep();
  await page();
  gc();
  const shown = await showIn(host, 105, RED);
  card.removeChild(host);
  await frame(shown);
  eq([px(1, 1), px(SIZE - 3, SIZE - 3)], [RED, RED]);
});

test('a host stays when the scroll view goes whose header it was', async () => {
  const ctx = new TarnwellGlobal.PageContext(106, 1);
  const view = makerOf(ctx), list = ctx.createElement('empty', 'scrollview'), host = view('');
  host.appendChild(view('height:10px'));
  list.setRefresherHeader(host);
  const { root } = makeRoot(view, BLUE);
  root.appendChild(list);
  ctx.attach(root);
  await launch(ctx, 106);

  const shown = await showIn(host, 107, RED);
  root.removeChild(list);
  await frame(shown);
  eq(px(1, SIZE - 3), RED);
});

test('a page whose host stands in another one leaves its fixed boxes to that', async () => {
  const ctx = new TarnwellGlobal.PageContext(108, 1);
  const view = makerOf(ctx), host = view(''), root = view('');
  const fixed = view('position:fixed;width:10px;height:10px;background-color:#f00');
  root.appendChild(fixed);
  ctx.attach(root, host);
  await launch(ctx, 108);
  view('').appendChild(host);

  const shown = await page();
  shown.root.appendChild(fixed);
  await frame();
  fixed.appendChild(host);
  await frame();
  ctx.createElement('empty', 'scrollview').scrollIntoView(host); // The first page is updated before the other one.
  shown.root.appendChild(host);
  root.appendChild(fixed);
  await frame();
  eq(px(1, 1), RED);
});

test('the root that a bar was given last fills the window', async () => {
  await page();
  for (const row of OTHER_HOST) {
    const ctx = new TarnwellGlobal.AppBarContext(1, 1);
    await attachTwice(ctx, row, () => once((done) => ctx.startRender(done)));
  }
});

// Pages and bars that are attached with a host around them, and again while they are shown.
'use strict';
const { test } = require('node:test');
const { boot, page, frame, px, once, routeDone, eq, RED, BLUE } = require('./page.js');

const SIZE = 50;

// First the one, then the other, or several at once: "!" is a root with forceDetached(), a letter the
// host around it.
const SAME_HOST = ['>', '!>', '>!', 'a>a', 'a>!a', '!a>a', '!a>!a'];
const OTHER_HOST = ['>a', 'a>', 'a>b', 'a>!b', '!a>b', '!a>', '!>a', 'a>b>a'];

// The first one is red, the last one blue, from corner to corner.
async function attachTwice(ctx, row, show) {
  const view = (style) => {
    const element = ctx.createElement('empty', 'view');
    element.setStyle(style);
    return element;
  };
  const hosts = { a: view(''), b: view('') };
  const attach = (how, colour) => {
    const root = view(`background-color:rgb(${colour})`);
    const corner = view('position:absolute;right:0;bottom:0;width:1px;height:1px');
    root.appendChild(corner);
    if (how.startsWith('!')) root.forceDetached();
    const host = hosts[how.replace('!', '')];
    if (host) ctx.attach(root, host);
    else ctx.attach(root);
    return { corner, colour: 0 };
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
  const { shell } = await boot({ width: SIZE, height: SIZE });
  for (const [id, row] of [...SAME_HOST, ...OTHER_HOST].entries()) {
    const ctx = new TarnwellGlobal.PageContext(id, 1);
    await attachTwice(ctx, row, async () => {
      shell.notifyAppLaunch(1, id, { backgroundColorContent: '#fff' });
      await once((done) => ctx.startRender(done));
      await routeDone(0);
    });
  }
});

test('so does that of a bar', async () => {
  await page();
  for (const row of OTHER_HOST) {
    const ctx = new TarnwellGlobal.AppBarContext(1, 1);
    await attachTwice(ctx, row, () => once((done) => ctx.startRender(done)));
  }
});

// Pages that are attached with a host around them, and again while they are shown.
'use strict';
const { test } = require('node:test');
const { boot, frame, px, once, routeDone, eq, RED, BLUE } = require('./page.js');

const SIZE = 50;

test('whatever was attached last fills the window', async () => {
  const { shell } = await boot({ width: SIZE, height: SIZE });
  let id = 0;
  // First the one, then the other: "!" is a root with forceDetached(), a letter the host around it.
  for (const rows of ['> > !> >!', 'a>a a>!a !a>a !a>!a', '>a a> a>b a>!b !a>b !a> !>a'].join(' ').split(' ')) {
    const ctx = new TarnwellGlobal.PageContext(++id, 1);
    const view = (style) => {
      const element = ctx.createElement('empty', 'view');
      element.setStyle(style);
      return element;
    };
    const hosts = { a: view(''), b: view('') };
    const attach = async (how, colour) => {
      const root = view(`background-color:rgb(${colour})`);
      const corner = view('position:absolute;right:0;bottom:0;width:1px;height:1px');
      root.appendChild(corner);
      if (how.startsWith('!')) root.forceDetached();
      const host = hosts[how.replace('!', '')];
      if (host) ctx.attach(root, host);
      else ctx.attach(root);
      return { corner, colour: 0 };
    };
    const seen = () => [px(1, 1), px(SIZE - 3, SIZE - 3)];

    const [first, then] = rows.split('>');
    shell.notifyAppLaunch(1, id, { backgroundColorContent: '#fff' });
    const shown = await attach(first, RED);
    await once((done) => ctx.startRender(done));
    await routeDone(0);
    await frame(shown);
    eq(seen(), [RED, RED], `${rows}: the first one`);
    await frame(await attach(then, BLUE));
    eq(seen(), [BLUE, BLUE], rows);
  }
});

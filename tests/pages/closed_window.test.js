// What a window leaves of itself in the process. It is the last one, for it has to be quiet for a while.
'use strict';
const fs = require('node:fs');
const path = require('node:path');
const { test } = require('node:test');
const { boot, close, page, el, frame, until, memory } = require('./page.js');

test('a closed window gives its memory back, with the pictures of its styles', async () => {
  await boot({ width: 100, height: 100 });
  await page();
  const before = memory();
  const photo = fs.readFileSync(path.join(__dirname, 'half.png'));
  for (let i = 0; i < 200; i++) {
    const src = Buffer.concat([photo, Buffer.alloc(1 << 17, i)]).toString('base64');
    el('view', `background-image:url(data:image/png;base64,${src})`);
  }
  await frame();
  const grown = memory() - before;
  close();
  await until(() => memory() < before + grown * 0.1, () => `${memory() - before} of ${grown} MB are still there`);
});

// What pages leave of themselves in the process.
'use strict';
const { test } = require('node:test');
const v8 = require('node:v8');
const vm = require('node:vm');
const { boot, page, el, t, frame, until } = require('./page.js');

v8.setFlagsFromString('--expose-gc');
const collect = vm.runInNewContext('gc');
const memory = () => {
  collect();
  return process.memoryUsage.rss();
};

test('a large page that was closed gives its memory back', async () => {
  await boot({ width: 100, height: 100 });
  await page();
  await frame();
  const before = memory();
  await page();
  for (let i = 0; i < 4000; i++) t('text', `${i}`, '', el('view', 'height:20px'));
  await frame();
  const grown = memory() - before;
  await page();
  await until(() => memory() < before + grown * 0.7, () => `${memory() - before} of ${grown} bytes are still there`);
});

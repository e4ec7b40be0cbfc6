// The same pages as a browser has drawn them: see scripts/record_pages.js.
'use strict';
const fs = require('node:fs');
const path = require('node:path');
const { test } = require('node:test');
const { boot, page, el, t, frame, px, ok } = require('./page.js');
const { cases, ROOT, WIDTH, HEIGHT } = require('./browser/cases.js');
const { readPng } = require('./browser/png.js');

// Edges are softened and letters drawn a little differently, so the averages of small squares are
// compared: the largest difference of one, and how many may differ visibly.
const SQUARE = 5; // Points.
const VISIBLE = 12;
const LARGEST = { boxes: 40, text: 100, languages: 80 }, MOST = { boxes: 0.005, text: 0.05, languages: 0.08 };

function build([style, ...content], parent) {
  if (typeof content[0] === 'string') return t('text', content[0], style, parent);
  const element = el('view', style, parent);
  for (const child of content) build(child, element);
}

function average(colour, left, top) {
  const sum = [0, 0, 0];
  for (let y = top; y < top + SQUARE; y++) {
    for (let x = left; x < left + SQUARE; x++) colour(x, y).forEach((value, i) => { sum[i] += value; });
  }
  return sum.map((value) => value / SQUARE ** 2);
}

test('pages look as in a browser', async (pages) => {
  await boot({ width: WIDTH, height: HEIGHT });
  for (const [name, elements] of Object.entries(cases)) {
    await pages.test(name, async () => {
      const expected = readPng(fs.readFileSync(path.join(__dirname, 'browser', `${name}.png`)));
      const { root } = await page();
      build([ROOT, ...elements], root);
      await frame();
      const differences = [];
      // The page tests' own mark stands in the last corner.
      for (let y = 0; y + SQUARE < HEIGHT; y += SQUARE) {
        for (let x = 0; x + SQUARE < WIDTH; x += SQUARE) {
          const theirs = average((...at) => [...expected.at(2 * at[0], 2 * at[1])], x, y);
          const by = Math.max(...average(px, x, y).map((value, i) => Math.abs(value - theirs[i])));
          differences.push({ by, x, y });
        }
      }
      differences.sort((a, b) => b.by - a.by);
      const visible = differences.filter(({ by }) => by > VISIBLE).length / differences.length;
      const worst = JSON.stringify(differences.slice(0, 8));
      ok(differences[0].by <= LARGEST[name], `too different: ${worst}`);
      ok(visible <= MOST[name], `${(visible * 100).toFixed(1)} % differ, most of all ${worst}`);
    });
  }
});

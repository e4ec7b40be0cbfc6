// Draws the pages of tests/pages/browser/cases.js in a browser, for the test that compares them with
// ours. Needs a Chromium (see browser_cases.js).
'use strict';
const fs = require('node:fs');
const path = require('node:path');
const { takePicture } = require('./browser_cases.js');
const { cases, ROOT, WIDTH, HEIGHT } = require('../tests/pages/browser/cases.js');

const toHtml = (node) => typeof node === 'string' ? node :
  `<div style='${node[0]}'>${node.slice(1).map(toHtml).join('')}</div>`;

const folder = path.join(__dirname, '../tests/pages/browser');
for (const [name, elements] of Object.entries(cases)) {
  const html = `<!doctype html><meta charset="utf-8"><body style="margin:0">${toHtml([ROOT, ...elements])}`;
  fs.writeFileSync(path.join(folder, `${name}.png`), takePicture(html, WIDTH, HEIGHT));
}

// Compares the engine, from text to the stored form, with Lightning CSS parsing and printing the same
// text, both inside one Node process:
//
//   npm install --prefix FOLDER lightningcss bootstrap animate.css
//   BIN=build/release/bin node css/bench/speed.js FOLDER
'use strict';
const fs = require('node:fs');
const { createRequire } = require('node:module');
const path = require('node:path');

const requirePackage = createRequire(path.resolve(process.argv[2], 'package.json'));
const engine = require(path.resolve(process.env.BIN, 'brindle_ochre_css.node'));
const lightningcss = requirePackage('lightningcss');

// A megabyte of what the pages of apps are made of.
function ordinaryRules() {
  const declarations = `
  display: flex;
  width: 750px;
  margin: 0 auto 20px;
  color: #333333;
  background-color: rgba(255, 255, 255, 0.9);
  font-size: 28px;
  border: 1px solid #eee;
  border-radius: 8px;
`;
  let text = '';
  for (let i = 0; text.length < 1e6; ++i) text += `.item-${i} .title-${i} > text {${declarations}}\n`;
  return Buffer.from(text);
}

const texts = {
  ordinary: ordinaryRules(),
  bootstrap: fs.readFileSync(requirePackage.resolve('bootstrap/dist/css/bootstrap.css')),
  'animate.css': fs.readFileSync(requirePackage.resolve('animate.css/animate.css')),
};

function milliseconds(work) {
  const start = process.hrtime.bigint();
  work();
  return Number(process.hrtime.bigint() - start) / 1e6;
}

// Both take turns, and the best time of each counts: others may use the machine.
for (const [name, text] of Object.entries(texts)) {
  let own = Infinity;
  let other = Infinity;
  for (const end = Date.now() + 3000; Date.now() < end;) {
    own = Math.min(own, milliseconds(() => engine.compileSingleSync({ fileName: 'a', fileContent: text })));
    other = Math.min(other, milliseconds(() => lightningcss.transform({ filename: 'a.css', code: text })));
  }
  console.log(`${name.padEnd(12)}${own.toFixed(2).padStart(8)} ms, Lightning CSS` +
    `${other.toFixed(2).padStart(8)} ms, ${(other / own).toFixed(2)} times as fast`);
}

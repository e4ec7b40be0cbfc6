// Compares the engine, from text to the stored form, with Lightning CSS parsing and printing the same
// text, both inside one Node process:
//
//   BIN=build/release/bin node css/bench/speed.js FOLDER
//
// FOLDER is where the npm package lightningcss is installed.
'use strict';
const { createRequire } = require('node:module');
const path = require('node:path');

const engine = require(path.resolve(process.env.BIN, 'brindle_ochre_css.node'));
const lightningcss = createRequire(path.resolve(process.argv[2], 'package.json'))('lightningcss');

const rules = {
  ordinary: `
  display: flex;
  width: 750px;
  margin: 0 auto 20px;
  color: #333333;
  background-color: rgba(255, 255, 255, 0.9);
  font-size: 28px;
  border: 1px solid #eee;
  border-radius: 8px;
`,
  variables: `
  --main-color: #07c160;
  --gap: calc(var(--unit) * 2);
  color: var(--main-color);
  margin: var(--gap) 0;
`,
  images: `
  background: linear-gradient(to right, #ff0000 10%, rgba(0, 0, 255, 0.5) 20px, green) no-repeat;
  box-shadow: 0 2px 8px rgba(0, 0, 0, 0.15), inset 0 0 1px red;
  transform: translate(-50%, -50%) rotate(45deg);
  transition: opacity 0.3s ease-in-out;
`,
};

function sheet(declarations, size) {
  let text = '';
  for (let i = 0; text.length < size; ++i) text += `.item-${i} .title-${i} > text {${declarations}}\n`;
  return Buffer.from(text);
}

// The median time, in milliseconds.
function time(work) {
  const times = Array.from({ length: 21 }, () => {
    const start = process.hrtime.bigint();
    work();
    return Number(process.hrtime.bigint() - start) / 1e6;
  });
  return times.sort((a, b) => a - b)[10];
}

for (const [name, declarations] of Object.entries(rules)) {
  const text = sheet(declarations, 1e6);
  const own = time(() => engine.compileSingleSync({ fileName: 'a', fileContent: text }));
  const other = time(() => lightningcss.transform({ filename: 'a.css', code: text }));
  console.log(`${name.padEnd(12)}${own.toFixed(1).padStart(8)} ms, Lightning CSS` +
    `${other.toFixed(1).padStart(8)} ms, ${(other / own).toFixed(1)} times as fast`);
}

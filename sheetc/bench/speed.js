// Measures the compiler as the tool runs it, from the start of the process to its end:
//
//   BIN=build/release/bin node sheetc/bench/speed.js [FOLDER]
//
// In FOLDER the npm packages lightningcss, esbuild and postcss may be installed. They then parse and
// print the same stylesheet, each in a process of its own.
'use strict';
const { execFileSync } = require('node:child_process');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');

const program = path.resolve(process.env.BIN, 'sheetc');
const packages = process.argv[2] && path.resolve(process.argv[2]);

// Rules as pages have them; no two are the same.
function stylesheet(size) {
  const rules = [];
  for (let i = 0, length = 0; length < size; ++i) {
    rules.push(`/* section ${i} */
.card-${i} .card__title, .list-${i} > .item:hover {
  display: flex;
  padding: ${i % 40}rpx 24rpx;
  color: #${(i % 4096).toString(16).padStart(3, '0')};
  transition: opacity .3s ease-in-out;
}
.card-${i}::after {
  content: "";
  background: url(https://example.com/${i}.png) no-repeat 0 ${i}rpx;
}
@media (min-width: ${i % 900}px) { .card-${i} { width: calc(100% - ${i % 99}rpx); } }
`);
    length += rules.at(-1).length;
  }
  return rules.join('');
}

// The median time, in milliseconds.
function time(command, args) {
  const times = Array.from({ length: 9 }, () => {
    const start = process.hrtime.bigint();
    execFileSync(command, args, { stdio: ['ignore', 'ignore', 'inherit'] });
    return Number(process.hrtime.bigint() - start) / 1e6;
  });
  return times.sort((a, b) => a - b)[4];
}

function report(name, size, command, args) {
  const milliseconds = time(command, args);
  console.log(`${name.padEnd(32)}${milliseconds.toFixed(1).padStart(8)} ms` +
    `${(size / 1000 / milliseconds).toFixed(1).padStart(8)} MB/s`);
}

const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'sheetc-speed-'));
process.chdir(folder);
try {
  const sizes = { './small.ztss': 3e5, './large.ztss': 3e6 };
  for (const [name, size] of Object.entries(sizes)) fs.writeFileSync(name, stylesheet(size));
  report('sheetc, 0.3 MB', 3e5, program, ['./small.ztss']);
  report('sheetc, 3 MB', 3e6, program, ['./large.ztss']);
  report('sheetc -js, 3 MB', 3e6, program, ['-js', './large.ztss']);
  const pages = Array.from({ length: 300 }, (_, i) => `./${i}.ztss`);
  for (const page of pages) fs.writeFileSync(page, stylesheet(1e4));
  report('sheetc -pc, 300 files of 10 KB', 3e6, program, ['-pc', '300', ...pages]);

  if (packages) {
    const others = {
      lightningcss: "transform({ filename: 'a.css', code: css }).code",
      esbuild: "transformSync(css, { loader: 'css' }).code",
      postcss: "parse(css).toString()",
    };
    for (const [name, call] of Object.entries(others)) {
      const script = `const css = require('fs').readFileSync('large.ztss');
        process.stdout.write(require(${JSON.stringify(path.join(packages, 'node_modules', name))}).${call})`;
      report(`${name}, 3 MB`, 3e6, process.execPath, ['-e', script]);
    }
  }
} finally {
  fs.rmSync(folder, { recursive: true });
}

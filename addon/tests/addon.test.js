'use strict';
const assert = require('node:assert/strict');
const { execFileSync } = require('node:child_process');
const fs = require('node:fs');
const path = require('node:path');
const test = require('node:test');
const { Worker } = require('node:worker_threads');

const file = path.join(process.env.BIN, 'brindle_ochre_css.node');
const addon = require(file);
const source = (text) => Buffer.from(text);
const hex = (text) => text.replaceAll(' ', '');

test('offers the functions that its declarations name', () => {
  const declarations = fs.readFileSync(`${file}.d.ts`, 'utf8');
  assert.deepEqual(Object.keys(addon),
    Array.from(declarations.matchAll(/^export function (\w+)/gm), ([, name]) => name));
});

// The renderer's add-on has a stylesheet engine too, which may be of another version.
test('keeps its copy of the engine to itself', () => {
  assert.doesNotMatch(execFileSync('nm', ['-DC', '--defined-only', file], { encoding: 'utf8' }), / bo::/);
});

test('compiles into the stored form', () => {
  const { files, importIndex } = addon.compileSync({ src: { 'p.ztss': source('a{color:red}') } });
  assert.deepEqual(Object.keys(files), ['p.ztss']);
  assert.deepEqual(files['p.ztss'].warnings, []);
  assert.equal(files['p.ztss'].content.toString('hex'), hex(
    '01 38 09 7a 74 2d 61 32 2e 31 2e 34 01 00 01 00 21 01 1f 10 0e 01 0c 00 04 04 00 01 00 01 00 ' +
    '01 00 01 00 01 09 01 11 06 42 04 ff 00 00 ff 00 00 00 00 01 00 04 05 01 00 01 00'));
  assert.ok(importIndex.includes('p'));
  assert.equal(addon.compileSync({ src: {} }).importIndex.toString('hex'), hex('01 03 00 01 00'));
});

test('follows its options', () => {
  const fileContent = source('a{color:red}');
  const single = (options) =>
    addon.compileSingleSync({ fileName: 'a', fileContent, ...options }).content;
  assert.ok(single({ fileName: ['a', 'b'], tagNamePrefix: 'my-' }).includes('my-a'));
  assert.ok(single({ tagNamePrefix: 3, outputType: 3 }).equals(single({})));
  assert.equal(JSON.parse(single({ outputType: 'json' })).rules[0].selector, 'zt-a');
  assert.equal(single({ outputType: 'none' }), null);

  const none = addon.compileSync({ src: { a: source('x{y}'), b: source('') }, outputType: 'none' });
  assert.equal(none.importIndex, null);
  assert.equal(none.files.a.content, null);
  assert.ok(none.files.a.warnings.length > 0);
  const json = addon.compileSync({ src: { a: source('@import "b";') }, outputType: 'json' });
  assert.deepEqual(JSON.parse(json.importIndex), { a: ['b'] });
});

test('reports warnings with their places', () => {
  const { warnings } = addon.compileSingleSync({ fileName: 'a', fileContent: source('.a{color red}') });
  assert.deepEqual(warnings[0], {
    start: { line: 0, column: 4 },
    end: { line: 0, column: 13 },
    message: 'Expect colon after property. Style Text: color red',
  });
});

test('takes any path and any bytes', () => {
  const red = source('.a{color:red}');
  const src = Object.fromEntries([
    ['__proto__', red], ['a', red], ['a.ztss', source('.a{color:red}\0.b{color:red}')],
    ['', source('')], ['\u{1F600}', source(Buffer.from([0x2e, 0xff, 0x7b, 0x7d]))],
  ]);
  const { files } = addon.compileSync({ src });
  assert.deepEqual(Object.keys(files).sort(), Object.keys(src).sort());
  // Both names mean one sheet, yet each file is made from its own source.
  assert.ok(files.a.content.equals(files['a.ztss'].content));
  // A zero byte ends the text, which would be hard to find without a word.
  assert.deepEqual(files['a.ztss'].warnings, [{
    start: { line: 0, column: 14 }, end: { line: 0, column: 15 }, message: 'Zero byte. What follows it is ignored',
  }]);
});

test('throws what is wrong with the options', () => {
  const src = { 'a.ztss': source('') };
  assert.throws(() => addon.compileSync({ src, outputType: 'BINCODE' }),
    { message: "Unknown outputType 'BINCODE'" });
  const fileContent = source('');
  for (const [name, options] of [
    ['compileSync', undefined], ['compileSync', {}], ['compile', { src: { a: 'text' } }],
    ['compileSingle', { fileName: 3, fileContent }], ['compileSingleSync', { fileName: 'a' }],
  ]) {
    assert.throws(() => addon[name](options), (error) =>
      error instanceof Error && error.message !== '' && error.message !== 'no error message');
  }
  // What a getter throws comes through unchanged.
  const thrown = new Error('mine');
  assert.throws(() => addon.compile({ get src() { throw thrown; } }), thrown);
});

// A few files that use each other and most kinds of rules.
const project = (seed) => Object.fromEntries(Array.from({ length: 8 }, (_, i) => [
  `pages/${i}.ztss`,
  source(`@import "${(i + 1) % 8}.ztss";` + Array.from({ length: 50 }, (_, n) =>
    `view.c${seed}-${n} > .d:not(.e){width:${n}px;margin:var(--m);color:#${100 + n};bad}`).join('')),
]));

test('compiles many projects at once', async () => {
  const projects = Array.from({ length: 64 }, (_, seed) => project(seed));
  const together = await Promise.all(projects.map((src) => addon.compile({ src })));
  projects.forEach((src, i) => assert.deepEqual(together[i], addon.compileSync({ src })));
  const fileContent = projects[0]['pages/0.ztss'];
  assert.deepEqual(await addon.compileSingle({ fileName: 'a', fileContent }),
    addon.compileSingleSync({ fileName: 'a', fileContent }));
});

test('lets a worker end while it compiles', async () => {
  const code = `
    const { parentPort } = require('node:worker_threads');
    const addon = require(${JSON.stringify(file)});
    const src = { a: Buffer.from('.a{color:red;bad}'.repeat(20000)) };
    for (let i = 0; i < 16; i++) addon.compile({ src });
    parentPort.postMessage('started');`;
  for (const end of [(worker) => worker.terminate(), () => {}]) {
    const worker = new Worker(code + (end.length ? '' : 'process.exit(7)'), { eval: true });
    const exited = new Promise((resolve, reject) => worker.on('exit', resolve).on('error', reject));
    await new Promise((resolve) => worker.once('message', resolve));
    end(worker);
    await exited;
  }
  assert.equal(addon.compileSync({ src: {} }).importIndex.length, 5);
});

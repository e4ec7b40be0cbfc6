// What elements get of a script's values, and scripts in an isolate of the renderer's own.
'use strict';
const assert = require('node:assert/strict');
const { spawnSync } = require('node:child_process');
const path = require('node:path');
const test = require('node:test');

const addon = path.join(process.env.BIN, 'tarnwell_scripts_test.node');

test('attributes reach an element as plain values', () => {
  const element = require(addon).element();
  // A tree whose nodes know their parents, and something deep.
  const tree = { children: [] };
  for (let i = 0; i < 2; ++i) tree.children.push({ parent: tree, i });
  const nested = (levels, innermost) => levels > 0 ? { a: nested(levels - 1, innermost) } : innermost;
  const bad = { a: new Number(2), b: new Boolean(false), get c() { throw 1; } };
  for (const [value, expected] of [
    [[1, , 3], [1, null, 3]],
    [bad, { a: 2, b: {}, c: null }],
    [16777217, 16777216],
    ['text', 'text'],
    [undefined, null],
    [element, element],
    [tree, { children: [{ parent: null, i: 0 }, { parent: null, i: 1 }] }],
    [nested(20, 1), nested(9, null)],
  ]) {
    element.setAttribute('name', value);
    assert.deepEqual(element.given, { name: expected });
  }
  for (const [value, number] of [['  3.5px', 3.5], [true, 1], [[1], 0], ['px', 0]]) {
    element.setAttribute('name', value);
    assert.equal(element.givenNumber, number);
  }
  element.removeAttribute('name');
  assert.deepEqual(element.given, { name: false });
});

test('without a host, scripts run on a thread of their own', () => {
  const scripts = [
    'this is no script',
    'var kept = typeof TarnwellGlobal.PageContext + typeof process',
    'throw new Error(kept)',
  ];
  const { status, stderr } = spawnSync(process.execPath,
    ['-e', `require(${JSON.stringify(addon)}).standalone(...${JSON.stringify(scripts)})`], { encoding: 'utf8' });
  assert.equal(status, 0, stderr);
  assert.match(stderr, /^standalone\.js:1: Error: functionundefined$/m);
  assert.doesNotMatch(stderr, /SyntaxError/);
});

// The machine inside a Node add-on: the program is a shared object of its own, and JavaScript stands
// between its functions on the stack.
'use strict';
const assert = require('node:assert');
const path = require('node:path');
const test = require('node:test');

const host = require(path.join(process.env.BIN, 'vm_test_host.node'));

test('a program runs inside the add-on', () => {
  assert.throws(() => host.start('missing.so'), /missing\.so/);
  const app = host.start(path.join(process.env.BIN, 'vm_test_program.so'));
  const objects = host.library('package:app/objects.dart');

  assert.equal(host.invoke(app, 'greet', 'Ada'), 'Hello Ada!');
  const counter = host.invoke(host.class(objects, 'Counter'), 'from', 40);
  assert.equal(host.invoke(counter, 'incrementTwice'), 42);
  assert.equal(host.get(counter, 'doubled'), 84);
  assert.equal(host.get(objects, 'total'), 1002);
  assert.equal(host.apply(host.invoke(app, 'makeAdder', 5), 6), 11);

  // Thrown in the program and caught out here, thrown out here and passing through the program: its
  // destructors run both times.
  const guards = host.invoke(app, 'guardsDestroyed');
  assert.throws(() => host.invoke(app, 'fail', 'no way'), /Unhandled exception:\nno way\n#0  fail/);
  assert.throws(() => host.invoke(app, 'fail', 'C++'), /a C\+\+ exception/);
  assert.equal(host.invoke(app, 'callHost', 7), 7);
  assert.throws(() => host.invoke(app, 'callHost', 'refused'), /Unhandled exception:\nrefused\n/);
  assert.equal(host.invoke(app, 'guardsDestroyed'), guards + 4);

  // Program, JavaScript, program: the inner error stays where it is.
  assert.equal(host.takeLog(), '');
  const answer = host.callBack(() => {
    assert.equal(host.check(false), true);
    assert.equal(host.check(true), false);
    return 41;
  });
  assert.equal(answer, 42);
  assert.equal(host.takeLog(), 'Unhandled exception:\nThe check failed.\n');
  assert.equal(host.invoke(app, 'greet', 'again'), 'Hello again!');
  host.stop();
});

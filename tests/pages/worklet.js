// Worklets as a page's compiler writes them, and the module that takes them. Hosts in processes of their own
// use it, too, so it needs nothing else of the tests.
'use strict';

const hashes = new Map(); // Each text has one.

function worklet(f, closure = {}) {
  const asString = f.toString();
  if (!hashes.has(asString)) hashes.set(asString, hashes.size + 1);
  return Object.assign(f, {
    __worklet: true, __workletHash: hashes.get(asString), asString, __location: 'test.js', _closure: closure,
  });
}

// The module, with the setter that an app's framework gives it first.
function startWorklets() {
  const module = TarnwellGlobal.workletModule;
  module.installCoreFunctions(worklet(function (value, alreadySet) { if (!alreadySet) this._value = value; }));
  return module;
}

module.exports = { worklet, startWorklets };

// What members answer: the texts of their errors, and what edits do to a tree.
'use strict';
const assert = require('node:assert/strict');
const test = require('node:test');
const { boot, eq } = require('../../../tests/pages/page.js');

let shell, page;
const make = (tag = 'view') => page.createElement('empty', tag);

test.before(async () => {
  ({ shell } = await boot({ width: 10, height: 10 }));
  page = new TarnwellGlobal.PageContext(1, 1);
});

test('wrong calls say what is expected', () => {
  const view = make(), fragment = page.createFragment();
  const { navigator, runtime, NavigatorBinding, RuntimeBinding } = TarnwellGlobal;
  const list = (count) => Array(count).fill(0);
  const of = (object, ...rows) => rows.map((row) => [object, ...row]);
  const rows = [
    ...['NotifyBootstrapDone', 'NotifyWindowReady', 'NotifyRouteDone', 'NavigateBack', 'NavigateBackDone',
      'LoadResource', 'LoadResourceAsync', 'HttpRequest', 'SendLog'].flatMap((name) => [[], [1], [() => {}, () => {}]]
      .map((values) => [shell, `set${name}Callback`, values, `Set${name}Callback expects a function argument`])),
    ...[['dispatchTouchStartEvent', 3], ['dispatchTouchMoveEvent', 3], ['dispatchTouchEndEvent', 3],
      ['dispatchTouchOverEvent', 3], ['dispatchTouchCancelEvent', 1]].flatMap(([name, count]) => [count - 1, count + 1]
      .map((given) => [shell, name, list(given), `${name} expects ${count} arguments`])),
    ...[['SetSafeAreaEdgeInsets', 4], ['DispatchWheelEvent', 5], ['DispatchCharEvent', 2], ['DispatchKeyboardEvent', 5],
      ['NotifyNavigateTo', 4], ['NotifyRedirectTo', 4], ['NotifyNavigateBack', 5], ['NotifyAppLaunch', 3],
      ['NotifyReLaunch', 3], ['NotifyAutoReLaunch', 3], ['NotifySwitchTab', 3], ['NotifyResourceLoad', 2],
      ['NotifyHttpRequestComplete', 5]].flatMap(([name, count]) => [count - 1, count + 1]
      .map((given) => [shell, name[0].toLowerCase() + name.slice(1), list(given),
        `${name} expects ${count} arguments`])),
    ...of(shell,
      ['onPlatformBrightnessChanged', [], 'OnPlatformBrightnessChanged expects 1 argument'],
      ['createWindow', list(7), 'shell.run expects 8 arguments: window_id bundle_path, width, height, ' +
        'device_pixel_ratio, hide_window, array_buffer, tarnwell_addon_path'],
      ['createWindow', [7, '', 1, 1, 1, true, null, ''], 'device_pixel_ratio must be 2'],
      ['createWindow', [7, '', -1, 1, 2, true, null, ''], 'width and height must be 1 to 8192'],
      ['createWindow', [7, '', 1, 1e9, 2, true, null, ''], 'width and height must be 1 to 8192'],
      ['createWindow', [1, '', 1, 1, 2, true, null, ''], 'window_id: 1 exists'],
      ['createWindow', [7, '/none', 1, 1, 2, true, null, ''], "can't open a window with the bundle /none"],
      ['createWindow', [7, '', 1, 1, 2, true, new ArrayBuffer(8, { maxByteLength: 9 }), ''],
        'array_buffer must not be resizable'],
      ['destroyWindow', [], 'shell.destroy expects 1 arguments: windowId, '],
      ['destroyWindow', [7], 'window_id: 7 not found']),
    ...of(view,
      ['equal', [], 'Node.equal expects 1 parameter'],
      ['equal', [null], 'Node.equal expects first parameter not to be null or undefined'],
      ['appendChild', [], 'Node.appendChild expects 1 parameter'],
      ['appendChild', [null], 'Node.appendChild expects first parameter to be a valid Node'],
      ['appendChild', [navigator], 'Node.appendChild expects first parameter to be a valid Node'],
      ['appendChild', [view], "a node can't be put into itself"],
      ['removeChild', [], 'Node.removeChild expects 1 parameter'],
      ['removeChild', [{}], 'Node.removeChild expects first parameter to be a valid Node'],
      ['removeChild', [new Number(0)], 'not implemented'],
      ['insertBefore', [view], 'Node.insertBefore requires 2 arguments'],
      ['insertFragmentBefore', [fragment], 'Node.insertFragmentBefore requires 2 arguments'],
      ['spliceRemove', [view], 'Node.spliceRemove requires 2 arguments'],
      ['appendFragment', [], 'Node.appendFragment requires 1 argument'],
      ['spliceAppend', [], 'Node.spliceAppend requires 1 argument'],
      ['splice', [0, 0], 'Node.splice expects 3 parameters'],
      ['spliceBefore', [view, 0], 'Node.spliceBefore requires 3 arguments'],
      ['findChildPosition', [], 'Node.findChildPosition expects 1 parameter'],
      ['getBoundingClientRect', [], 'Node.getBoundingClientRect expects 1 parameter'],
      ['getOffsetPosition', [], 'Node.getOffsetPosition expects 1 parameter'],
      ['setAttribute', ['a'], 'shadowNode.setAttribute expects 2 arguments'],
      ['removeAttribute', [], 'shadowNode.removeAttribute expects 1 argument'],
      ['setId', [], 'setId expects 1 parameters'],
      ['setClass', [], 'setClass expects 1 parameters'],
      ['setStyle', [], 'setStyle expects 1 parameters'],
      ['updateStyle', [], 'updateStyle expects 1 parameters'],
      ['appendStyle', [], 'updateStyle expects 1 parameters'],
      ['addClass', ['a'], 'addClass requires 2 arguments'],
      ['removeClass', ['a'], 'removeClass requires 2 arguments'],
      ['setStyleScope', [], 'setStyleScope requires 1 arguments'],
      ['addAnimatedStyle', [], 'AddAnimatedStyle expects 1 parameters'],
      ['clearAnimatedStyle', [], 'ClearAnimatedStyle expects 1 parameters'],
      ['matches', [0], 'Matches expects 2 parameters'],
      ['setLayoutCallback', [], 'onLayout requires 1 parameters'],
      ['createIntersectionObserver', list(3), 'createIntersectionObserver requires 4 parameters'],
      ['setIntersectionListener', [{}], 'setIntersectionListener requires 2 parameters'],
      ['setListenerOption', ['a', 1], 'SetListenerOption requires 3 parameters']),
    ...of(fragment,
      ['appendChild', [null], 'FragmentBinding expect non-null node'],
      ['appendChild', [1], 'Node.appendChild expects first parameter to be a valid Node'],
      ['removeChild', [1], 'not implemented'],
      ['replaceChild', [view], 'Node.replaceChild expects 2 parameters']),
    ...of(page,
      ['attach', [undefined], 'context.attach expects first parameter to be a valid Node'],
      ['createElement', ['empty'], 'context.createElement requires 2 argument'],
      ['createTextNode', [], 'context.createTextNode requires 1 argument'],
      ['appendStyleSheet', [], 'AppendStyleSheet expects 1 or 2 parameters'],
      ['appendStyleSheet', ['', 0, 0], 'AppendStyleSheet expects 1 or 2 parameters'],
      ['appendStyleSheets', [], 'appendStyleSheets expects 1 argument'],
      ['appendCompiledStyleSheets', [], 'appendCompiledStyleSheets expects 1 argument'],
      ['preCompileStyleSheets', [], 'preCompileStyleSheets expects 1 argument'],
      ['appendStyleSheetIndex', [''], 'appendStyleSheetIndex expects 2 parameter'],
      ['getNodeFromPoint', [0, 0], 'getNodeFromPoint expects 3 parameters'],
      ['getComputedStyle', [view], 'getComptuedStyle requires 2 paramters'],
      ['loadFontFace', ['', ''], 'loadFontFace expects 3 argument']),
    [page.preCompileStyleSheets([{}])[0], 'setScopeId', [], 'expect scope_id'],
    [new TarnwellGlobal.PageContext(2, 9), 'startRender', [], 'window_id: 9 not found'],
    ...['appLaunch', 'navigateTo', 'switchTab', 'redirectTo', 'reLaunch'].map((name) =>
      [navigator, `notify${name[0].toUpperCase()}${name.slice(1)}`, [1], `Navigator.${name} expects 2 parameter`]),
    [navigator, 'notifyNavigateBack', [1, 2], 'Navigator.navigateBack expects 4 parameter'],
    ...['registerJsValue', 'unRegisterJsValue', 'getJsValueById'].flatMap((name) => [[], [1, 2]]
      .map((values) => [runtime, name, values, `Failed to execute ${name} : 1 argument required`])),
    [runtime, 'setFeatureFlags', [], 'Failed to execute setFeatureFlags: 1 argument required'],
    [runtime, 'preloadAssets', [{}], 'preloadAssets: invalid data type'],
  ];
  for (const [object, name, values, message] of rows) {
    assert.throws(() => object[name](...values), (error) => {
      eq([error.constructor, error.message], [Error, message], name);
      return true;
    }, name);
  }
  assert.throws(() => new TarnwellShell(), { message: 'there is a TarnwellShell already' });
  assert.throws(() => new NavigatorBinding(), { message: 'use TarnwellGlobal.navigator' });
  assert.throws(() => new RuntimeBinding(), { message: 'use TarnwellGlobal.runtime' });
});

test('edits', () => {
  const names = new Map();
  const node = (name, parent) => {
    const element = make();
    names.set(element, name);
    parent?.appendChild(element);
    return element;
  };
  // Each starts with children of these names in `root` and in the fragments f and g.
  const cases = [
    ['pqrs', 'xy', (n) => n.root.splice(1, 2, n.f), 'pxys', ''],
    ['pqrs', 'xy', (n) => n.root.splice(-1, 0, n.f), 'pqrsxy', ''],
    ['pq', 'x', (n) => n.root.splice(0, 5, n.f), 'x', ''],
    ['pqr', 'xy', (n) => n.root.spliceBefore(n.q, 1, n.f), 'pxyr', ''],
    ['pqr', '', (n) => n.root.spliceRemove(n.q, 9), 'p', ''],
    ['pqr', 'xy', (n) => n.root.replaceChild(n.x, undefined, 1), 'pxr', 'y'],
    ['pqr', 'xy', (n) => n.root.replaceChild(n.x, undefined, 9), 'pqrx', 'y'],
    ['pqr', 'xy', (n) => n.root.replaceChild(n.x, n.q), 'pxr', 'y'],
    ['pqr', 'xy', (n) => n.root.insertBefore(n.x, n.r), 'pqxr', 'y'],
    ['pqr', 'xy', (n) => n.root.insertBefore(n.p, n.y), 'pqr', 'xy'],
    ['pqr', 'xy', (n) => n.root.removeChild(n.y), 'pqr', 'xy'],
    ['pqr', 'xy', (n) => n.f.splice(0, 1, n.root), '', 'pqry'],
  ];
  for (const [children, others, edit, after, others_after] of cases) {
    const n = { root: make(), f: page.createFragment() };
    for (const name of children) n[name] = node(name, n.root);
    for (const name of others) n[name] = node(name, n.f);
    edit(n);
    const read = (parent) => [...names].filter(([child]) => parent.findChildPosition(child) >= 0)
      .sort(([a], [b]) => parent.findChildPosition(a) - parent.findChildPosition(b)).map(([, name]) => name).join('');
    eq([read(n.root), read(n.f), n.root.length()], [after, others_after, after.length], String(edit));
  }

  const [a, b, child] = [make(), make(), make()];
  a.appendChild(child);
  b.insertBefore(child, undefined);
  eq([a.length(), b.length(), child.getParentNode() === b], [0, 1, true]);
  assert.throws(() => child.appendChild(b), { message: "a node can't be put into itself" });
  eq([b.length(), child.length()], [1, 0]);
});

test('names and options', () => {
  const view = make();
  view.setClass('  a  b a ');
  eq(view.classList, ['a', 'b', 'a']);
  view.addClass('a', 0);
  eq(view.classList, ['a', 'b', 'a']);
  view.removeClass('b', 0);
  eq([view.matches(0, '.a'), view.matches(0, '.b'), view.matches(0, '}{')], [true, false, false]);

  const { runtime } = TarnwellGlobal;
  const value = { any: 'thing' };
  const id = runtime.registerJsValue(value);
  eq(runtime.getJsValueById(id) === value, true);
  runtime.unRegisterJsValue(id);
  eq([runtime.getJsValueById(id), runtime.registerJsValue(null)], [undefined, id + 1]);
  eq(runtime.getJsValueById(id + 1), null);

  page.frameworkType = 258;
  eq([page.frameworkType, page.createElement('input', 'x').constructor.name, page.createElement('?', 'x').constructor.name],
    [2, 'InputShadowNode', 'ViewShadowNode']);
  page.frameworkType = 0;
  eq(page.createElement('empty', 'view'), undefined);
  page.frameworkType = 1;
  eq([page.id, page.getWindowId(), new TarnwellGlobal.AppBarContext(2 ** 32 + 1, 1).id], [1, 1, 2 ** 32 + 1]);
  eq([TarnwellGlobal.PageContext(1, 1), page instanceof TarnwellGlobal.PageContext], [undefined, true]);
  eq(new view.constructor().length(), undefined);
});

// Frameworks wrap data in proxies, which our members don't know. They tell it by what an object calls itself.
test('an element is no data', () => {
  const says = (object) => Object.prototype.toString.call(object);
  eq([make(), page.createTextNode('a'), page].map(says),
    ['[object ViewShadowNode]', '[object TextShadowNode]', '[object PageContext]']);
});

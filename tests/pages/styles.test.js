// Compiled stylesheets whose scope is only known later, and what scripts hear of styles.
'use strict';
const path = require('node:path');
const test = require('node:test');
const { boot, page, el, frame, px, once, eq, RED, WHITE } = require('./page.js');

const compiler = require(path.join(process.env.BIN, 'brindle_ochre_css.node'));
const files = new Map();
const logs = [];
let onLoad = () => {};

test.before(async () => {
  const { files: compiled, importIndex } = compiler.compileSync({ src: {
    'pages/a.ztss': Buffer.from('@import "../theme.ztss"; .box{background-color:#f00}'),
    'theme.ztss': Buffer.from('.box{width:40px;height:40px}'),
    '5.ztss': Buffer.from('.box{width:40px;height:40px}'),
    'empty.ztss': Buffer.from(''),
  } });
  files.set('/app/index', importIndex);
  files.set('75.bocssb', compiled['5.ztss'].content);
  for (const [name, { content }] of Object.entries(compiled)) {
    files.set(`/app/${name.replace('.ztss', '.bocssb')}`, content);
  }
  await boot({
    width: 100, height: 100,
    prepare: (shell) => {
      shell.setSendLogCallback(({ log }) => logs.push(log));
      shell.setLoadResourceCallback(({ path }) => {
        onLoad();
        return files.get(path);
      });
    },
  });
});

test('a compiled stylesheet belongs to its scope', async () => {
  const { ctx } = await page();
  const group = ctx.createStyleSheetIndexGroup();
  ctx.appendStyleSheetIndex('/app/index', group);
  const sheets = ctx.preCompileStyleSheets([7, { path: 'pages/a', groupId: group, prefix: '/app/' }]);
  sheets.forEach((sheet) => sheet.setScopeId(5));
  ctx.finishStyleSheetsCompilation();
  const [inside, outside] = [5, 0].map((scope) => {
    const box = el('view');
    box.setStyleScope(scope);
    box.addClass('box', scope);
    return box;
  });
  await frame();
  eq([px(10, 10), px(39, 39), px(40, 10), px(10, 41)], [RED, RED, WHITE, WHITE]);
  eq([inside.matches(5, '.box'), outside.matches(5, '.box')], [true, false]);

  inside.updateStyle('opacity:.1;background-color:rgb(1,2,3)');
  await frame();
  const style = await once((answer) => ctx.getComputedStyle(inside, answer));
  eq(Object.keys(style).length, 114);
  eq([style.width, style.opacity, style.display, style.fontSize, style.backgroundColor],
    [40, 0.10000000149011612, 'flex', '', 'rgba(1, 2, 3, 255)']);
  eq(await once((answer) => ctx.getNodeFromPoint(10, 10, answer)) === inside, true);

  const fresh = el('view', 'width:7px;color:red');
  const { width, color } = await once((answer) => ctx.getComputedStyle(fresh, answer));
  eq([width, color], [7, 'rgba(255, 0, 0, 255)']);
});

test('stylesheets are told by numbers of any size, also where a text is expected', async () => {
  for (const scope of [2 ** 24 + 1, -1]) { // The first is no float.
    const { ctx } = await page();
    ctx.appendStyleSheets([{ scopeId: scope, content: '.box{background-color:#f00}' }]);
    const group = ctx.createStyleSheetIndexGroup();
    ctx.appendStyleSheetIndex('/app/index', group);
    ctx.appendCompiledStyleSheets([{ scopeId: scope, prefix: 7, path: 5, groupId: group }]);
    const box = el('view');
    box.setStyleScope(scope);
    box.addClass('box', scope);
    await frame();
    eq([px(10, 10), px(39, 39), px(41, 10)], [RED, RED, WHITE]);
  }
});

test('a compiled stylesheet that is misspelt is named once', async () => {
  const { ctx } = await page();
  const add = (sheet, index = '/app/index') => {
    const group = ctx.createStyleSheetIndexGroup();
    ctx.appendStyleSheetIndex(index, group);
    ctx.appendCompiledStyleSheets([{ prefix: '/app/', groupId: group, ...sheet }]);
    return logs.splice(0);
  };
  eq(add({ path: 'empty' }), []);
  eq(add({ path: 'pages/b' }), ['stylesheet not in its index: pages/b']);
  eq(add({ path: 'pages/b' }), []);
  eq(add({ path: 'theme', groupId: 1e6 }), ['stylesheet not in its index: theme']);
  eq(add({ path: '5', prefix: '/ap/' }), ['stylesheet not found: /ap/5.bocssb']);
  eq(add({ path: '5' }, '/app/idx'), ['index of stylesheets not found: /app/idx', 'stylesheet not in its index: 5']);
});

test('a host may make room for other stylesheets while it loads one', async () => {
  const { ctx } = await page();
  onLoad = () => { for (let i = 0; i < 1000; i++) ctx.createStyleSheetIndexGroup(); };
  const group = ctx.createStyleSheetIndexGroup();
  ctx.appendStyleSheetIndex('/app/index', group);
  ctx.clearStylesheets();
  ctx.appendCompiledStyleSheets([{ path: 'pages/a', groupId: group, prefix: '/app/' }]);
  onLoad = () => {};
  el('view').setClass('box');
  await frame();
  eq([px(10, 10), px(41, 10)], [RED, WHITE]);
});

test('what has no box has a style without one', async () => {
  const { ctx } = await page();
  const text = el('text'), span = el('text', 'color:red', text);
  await frame();
  const styles = await Promise.all([text, span].map((element) =>
    once((answer) => ctx.getComputedStyle(element, answer))));
  eq(styles.map((style) => Object.keys(style).length), [114, 100]);
  eq([styles[1].color, styles[1].width], ['rgba(255, 0, 0, 255)', undefined]);
});

test('a class from outside brings the keyframes of its sheet', async () => {
  const { ctx } = await page();
  ctx.appendStyleSheets([{
    scopeId: 8, content: '.go{animation:go 100s} @keyframes go{from{background-color:#f00} to{background-color:#f00}}',
  }]);
  const box = el('view', 'width:40px;height:40px');
  box.setStyleScope(9);
  box.addClass('go', 8);
  await frame();
  eq(px(10, 10), RED);
});

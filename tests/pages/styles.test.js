// Stylesheets on their way from the compiler to the pixels, and what the host says about them.
'use strict';
const path = require('node:path');
const test = require('node:test');
const { boot, page, el, frame, px, once, eq, ok, RED, BLUE, WHITE } = require('./page.js');

const compiler = require(path.join(process.env.BIN, 'brindle_ochre_css.node'));
const files = new Map();
let shell;

test.before(async () => {
  const source = { 'pages/a.ztss': '.box{background-color:#f00}', 'theme.ztss': '.box{width:40px;height:40px}' };
  const { files: compiled, importIndex } = compiler.compileSync({
    src: Object.fromEntries(Object.entries({ ...source, 'pages/a.ztss': '@import "../theme.ztss";' + source['pages/a.ztss'] })
      .map(([name, text]) => [name, Buffer.from(text)])),
  });
  files.set('/app/index', importIndex);
  for (const [name, { content }] of Object.entries(compiled)) files.set(`/app/${name}.bocssb`, content);
  ({ shell } = await boot({
    width: 100, height: 100,
    prepare: (shell) => {
      shell.setLoadResourceCallback(({ path }) => files.get(path));
      shell.setSafeAreaEdgeInsets(0, 30, 0, 0);
    },
  }));
});

test('a compiled stylesheet belongs to its scope', async () => {
  const { ctx } = await page(1);
  const group = ctx.createStyleSheetIndexGroup();
  ctx.appendStyleSheetIndex('/app/index', group);
  const [, sheet] = ctx.preCompileStyleSheets([7, { path: 'pages/a.ztss', groupId: group, prefix: '/app/' }]);
  sheet.setScopeId(5);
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
  const style = await once((answer) => ctx.getComputedStyle(inside, answer));
  eq(Object.keys(style).length, 114);
  eq([style.width, style.opacity, style.display, style.fontSize, style.backgroundColor],
    [40, 0.10000000149011612, 'flex', '', 'rgba(1, 2, 3, 255)']);
});

test('dark mode and the safe area reach the styles', async () => {
  const { ctx } = await page(2);
  ctx.appendStyleSheet(`.box{height:env(safe-area-inset-top);background-color:#f00}
    @media (prefers-color-scheme: dark){.box{background-color:#00f}}`);
  el('view').setClass('box');
  await frame();
  eq([px(10, 29), px(10, 30)], [RED, WHITE]);
  shell.onPlatformBrightnessChanged(2);
  await frame();
  eq(px(10, 29), BLUE);
  ok(await once((answer) => ctx.getNodeFromPoint(10, 10, answer)));
});

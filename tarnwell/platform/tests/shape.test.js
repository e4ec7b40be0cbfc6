// What scripts find: every class with its members in their order, as shape.txt lists them.
//   UPDATE=1 node --test shape.test.js   writes it anew
'use strict';
const fs = require('node:fs');
const path = require('node:path');
const test = require('node:test');
const { boot, eq } = require('../../../tests/pages/page.js');

const TAGS = [
  'view', 'text', 'image', 'texture', 'input', 'share-element', 'scrollview', 'swiper', 'swiper-item', 'stickysection',
  'stickyheader', 'listview', 'listbuilder', 'listbuilderitem', 'gridbuilder', 'gridbuilderitem', 'gridview',
  'nestedscrollheader', 'nestedscrollbody', 'picker-view-column', 'snapshot', 'draggable-sheet', 'open-container',
];

// "name" for a method, "name =" for an accessor, "name =!" for one that can be written.
function membersOf(object) {
  const accessors = Object.entries(Object.getOwnPropertyDescriptors(object))
    .map(([name, { set }]) => `${name} =${set ? '!' : ''}`);
  const methods = Object.getOwnPropertyNames(Object.getPrototypeOf(object)).filter((name) => name !== 'constructor');
  return [...methods, ...accessors];
}

test('classes and members', async () => {
  const { shell } = await boot({ width: 10, height: 10 });
  const { AppBarContext, TabBarContext, PageContext, navigator, runtime, workletModule, gestureHandlerModule } =
    TarnwellGlobal;
  const page = new PageContext(1, 1);
  const objects = [
    shell, navigator, page, new TabBarContext(2, 1), new AppBarContext(3, 1), runtime, workletModule,
    gestureHandlerModule, page.createFragment(), page.preCompileStyleSheets([{}])[0],
    ...TAGS.map((tag) => page.createElement('empty', tag)),
  ];
  // Elements begin with what a view has: that is listed once.
  const common = membersOf(page.createElement('empty', 'view'));
  const lines = objects.map((object) => {
    const members = membersOf(object);
    const own = members.filter((name) => !common.includes(name));
    const is_element = members.length - own.length === common.length && object.constructor.name !== 'ViewShadowNode';
    return `${object.constructor.name}: ${(is_element ? ['as a view', ...own] : members).join(', ')}\n`;
  });
  const file = path.join(__dirname, 'shape.txt');
  if (process.env.UPDATE) fs.writeFileSync(file, lines.join(''));
  eq(lines, fs.readFileSync(file, 'utf8').match(/.+\n/g));
});

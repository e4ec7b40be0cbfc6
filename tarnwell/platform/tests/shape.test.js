// What scripts find: every class with its members in their order, as shape.txt lists them.
//   UPDATE=1 node --test shape.test.js   writes it anew
'use strict';
const fs = require('node:fs');
const path = require('node:path');
const test = require('node:test');
const { boot, once, eq } = require('../../../tests/pages/page.js');
const { worklet, startWorklets } = require('../../../tests/pages/worklet.js');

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

let page, objects;
test.before(async () => {
  const { shell } = await boot({ width: 10, height: 10 });
  const { AppBarContext, TabBarContext, PageContext, navigator, runtime, workletModule, gestureHandlerModule } =
    TarnwellGlobal;
  page = new PageContext(1, 1);
  objects = [
    shell, navigator, page, new TabBarContext(2, 1), new AppBarContext(3, 1), runtime, workletModule,
    gestureHandlerModule, page.createFragment(), page.preCompileStyleSheets([{}])[0],
  ];
});

test('classes and members', () => {
  // Elements begin with what a view has: that is listed once.
  const common = membersOf(page.createElement('empty', 'view'));
  const lines = [...objects, ...TAGS.map((tag) => page.createElement('empty', tag))].map((object) => {
    const members = membersOf(object);
    const own = members.filter((name) => !common.includes(name));
    const is_element = members.length - own.length === common.length && object.constructor.name !== 'ViewShadowNode';
    return `${object.constructor.name}: ${(is_element ? ['as a view', ...own] : members).join(', ')}\n`;
  });
  const file = path.join(__dirname, 'shape.txt');
  if (process.env.UPDATE) fs.writeFileSync(file, lines.join(''));
  eq(lines, fs.readFileSync(file, 'utf8').match(/.+\n/g));
});

test('the declarations for editors name all members, tags and attributes', async () => {
  const text = fs.readFileSync(path.join(process.env.BIN, 'tarnwell.node.d.ts'), 'utf8');
  const interfaces = new Map(Array.from(
    text.matchAll(/^(?:export )?interface (\w+)(?:<.*?>)?(?: extends (.+))? \{(?:\}|\n([^]*?)^\})/gm),
    ([, name, bases = '', body = '']) => [name, { bases: bases.match(/\w+/g) ?? [], body }]));
  const isAttributes = (name) => name.endsWith('Attributes');
  // With those of the interfaces that it extends.
  const declared = (name) => {
    const { bases, body } = interfaces.get(name);
    return [...Array.from(body.matchAll(/^  (?:readonly )?(\w+)\??[(<:]/gm), ([, member]) => member),
      ...bases.filter((base) => isAttributes(base) === isAttributes(name)).flatMap(declared)];
  };
  const same = (names, others, what) => eq([...new Set(names)].sort(), [...new Set(others)].sort(), what);
  const check = (members, name) => same(members.map((member) => member.split(' ')[0]), declared(name), name);

  same(Object.keys(TarnwellGlobal), declared('TarnwellGlobal'));
  const worklets = startWorklets();
  for (const object of [...objects, worklets.makeMutable(0)]) check(membersOf(object), object.constructor.name);
  check(await once((done) => worklets.makeShareable(worklet(() => {
    const { done, membersOf } = jsThis._closure;
    done.__callAsync(membersOf(workletUIModule));
  }, { done, membersOf: worklet(membersOf) }))()), 'WorkletUIBinding');

  // Tags and attributes can't be listed. But they all stand in the sources, and elements read what they know.
  const folder = path.join(__dirname, '../../shadow');
  const words = [...new Set(fs.readdirSync(folder, { recursive: true })
    .filter((file) => /\.cc$|^components.*\.h$/.test(file))
    .flatMap((file) => fs.readFileSync(path.join(folder, file), 'utf8').match(/(?<=")[\w-]+(?=")/g) ?? []))];
  const elements = Array.from(interfaces.get('Elements').body.matchAll(/^  '(.+)': (.+);/gm), ([, ...row]) => row);
  const isTag = (word) => page.createElement('empty', word).constructor.name !== 'ViewShadowNode';
  same(elements.map(([tag]) => tag), ['view', ...words.filter(isTag)]);
  for (const [tag, type] of elements) {
    const [name, attributes = interfaces.get(name).bases.find(isAttributes)] = type.match(/\w+/g);
    const element = page.createElement('empty', tag), known = [];
    check(membersOf(element), name);
    element.setAttributes(new Proxy({}, {
      ownKeys: () => words,
      getOwnPropertyDescriptor: () => ({ enumerable: true, configurable: true }),
      get: (_, word) => { known.push(word); },
    }));
    if (tag !== 'texture') same(known, attributes ? declared(attributes) : [], tag); // That one reads all.
  }
});

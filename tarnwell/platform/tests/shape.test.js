// What scripts find: every class with its members in their order, as shape.txt lists them, and as the declarations
// for editors name them.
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

// --- The declarations that editors show ---

const declarations = fs.readFileSync(path.join(process.env.BIN, 'tarnwell.node.d.ts'), 'utf8');

// What stands between the name of an interface and its members, and these.
function partsOf(name) {
  return declarations.match(new RegExp(`^(?:export )?interface ${name}\\b(.*?)\\{(.*?)\\}$`, 'ms')).slice(1);
}

// The names of its members, with those of the interfaces that it extends.
function declared(name) {
  const [heritage, body] = partsOf(name);
  const own = body.match(/(?<=^  (readonly )?)\w+(?=\??[(<:])/gm) ?? [];
  const bases = heritage.replace(/<.*?>/g, '').match(/(?<=extends .*)\w+/g) ?? [];
  return [...own, ...bases.flatMap(declared)];
}

// Each tag with its type: "InputShadowNode", "ShadowNode<ListViewAttributes>".
const elements = Array.from(partsOf('Elements')[1].matchAll(/^  '(.+)': (.+);/gm), ([, ...row]) => row);

const same = (names, others, what) => eq([...new Set(names)].sort(), [...new Set(others)].sort(), what);

test('the declarations name all members', async () => {
  const check = (members, name) => same(members.map((member) => member.split(' ')[0]), declared(name), name);
  const worklets = startWorklets();
  check(Object.keys(TarnwellGlobal), 'TarnwellGlobal');
  for (const object of [...objects, worklets.makeMutable(0)]) check(membersOf(object), object.constructor.name);
  for (const [tag, type] of elements) check(membersOf(page.createElement('empty', tag)), type.match(/\w+/)[0]);
  check(await once((done) => worklets.makeShareable(worklet(() => {
    const { done, membersOf } = jsThis._closure;
    done.__callAsync(membersOf(workletUIModule));
  }, { done, membersOf: worklet(membersOf) }))()), 'WorkletUIBinding');
});

test('the declarations name all tags and attributes', () => {
  // Scripts can't ask which ones there are. They all stand in the sources, among other words.
  const folder = path.join(__dirname, '../../shadow');
  const sources = fs.readdirSync(folder, { recursive: true }).filter((file) => /\.(cc|h)$/.test(file));
  const words = new Set(sources.flatMap((file) =>
    fs.readFileSync(path.join(folder, file), 'utf8').match(/(?<=")[\w-]+(?=")/g) ?? []));
  words.delete('aria'); // With this some attributes begin.

  const isTag = (word) => page.createElement('empty', word).constructor.name !== 'ViewShadowNode';
  same(elements.map(([tag]) => tag), ['view', ...[...words].filter(isTag)]);
  for (const [tag, type] of elements) {
    if (tag === 'texture') continue; // It takes them all.
    const element = page.createElement('empty', tag);
    // An element only reads the values of attributes that it knows.
    const known = [...words].filter((word) => {
      let is_read = false;
      element.setAttribute(word, { get value() { is_read = true; } });
      return is_read;
    });
    const [attributes] = `${type} ${partsOf(type.match(/\w+/)[0])[0]}`.match(/\w+Attributes/) ?? [];
    same(known, attributes ? declared(attributes) : [], tag);
  }
});

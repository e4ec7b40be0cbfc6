// Writes browser_cases.txt: random layout trees with the boxes that a browser gives them. The trees
// keep to what the layout engine and CSS agree on by intention; what it does in ways of its own (fixed
// boxes, sticky ones, percentages and auto margins) is covered by exact_cases.txt.
//
//   node record_browser_cases.js [file] [count] [seed]
//
// Needs a Chromium; the environment variable CHROMIUM names another program than `chromium`.
'use strict';
const fs = require('node:fs');
const path = require('node:path');
const { randomChoices, runInBrowser } = require('../../scripts/browser_cases.js');

const [file = path.join(__dirname, 'browser_cases.txt'), count = '300', seed = '1'] =
  process.argv.slice(2);

// --- Random trees ---

const { below, chance, pick } = randomChoices(seed);

const SIDES = ['l', 'r', 't', 'b'];
const ALIGN = ['stretch', 'flex-start', 'flex-end', 'center'];

// `place` says what the parent is: its display, and whether its width and height are given in points
// (so that percentages have a base) and its width doesn't come from its content.
function randomNode(place, depth) {
  const node = { style: {}, children: [] };
  const { style } = node;
  const absolute = place.display !== 'root' && chance(0.12);
  const item = place.display === 'flex' && !absolute;
  const block = place.display === 'block' && !absolute;

  if (chance(0.5)) style.bs = 'border-box';
  if (chance(0.35)) style.w = place.wide && chance(0.3) ? `${5 * (1 + below(20))}%` : 20 + below(200);
  if (chance(0.35)) style.h = place.high && chance(0.3) ? `${5 * (1 + below(20))}%` : 5 + below(90);
  for (const side of SIDES) {
    if (chance(0.15)) style[`p${side}`] = 1 + below(12);
    if (chance(0.1)) style[`b${side}`] = 1 + below(5);
    if (!absolute && chance(0.15)) style[`m${side}`] = 1 + below(25);
  }
  if ((block || absolute) && chance(0.15)) style['max-w'] = 30 + below(200);
  if ((block || absolute) && chance(0.15)) style['min-w'] = 10 + below(100);

  if (absolute) {
    style.pos = 'absolute';
    for (const [start, end] of [['l', 'r'], ['t', 'b']]) {
      if (place.display === 'flex' && !place.wraps && chance(0.2)) continue;
      const inset = () => (chance(0.2) ? `${5 * below(12)}%` : below(40) - 5);
      const which = below(3);
      if (which !== 1) style[start] = inset();
      if (which !== 0) style[end] = inset();
      if (which !== 1 && chance(0.3)) style[`m${start}`] = below(15);
    }
  } else if (place.display !== 'root' && chance(0.15)) {
    style[pick('l', 'r')] = below(30) - 10;
    style[pick('t', 'b')] = below(30) - 10;
  }

  const edges = (...names) => names.reduce((sum, name) => sum + (style[name] || 0), 0);
  if (block && typeof style.w === 'number' && chance(0.3) && place.roomForCentred >= 300) {
    style.ml = style.mr = 'auto';
    style.w = Math.min(style.w, 200);
    delete style['min-w'];
  }
  if (item) {
    if (chance(0.4)) style.grow = below(3);
    if (chance(0.4)) style.shrink = below(3);
    if (chance(0.2)) style.order = below(5) - 2;
    if (chance(0.25)) style.as = pick(...ALIGN);
    const mainKnown = place.row ? place.wide : place.high;
    if (mainKnown && chance(0.3)) {
      style.bs = 'border-box';
      const least = place.row ? edges('pl', 'pr', 'bl', 'br') : edges('pt', 'pb', 'bt', 'bb');
      style.basis = least + below(120);
    }
  }

  // Whether the width is known before the content is looked at.
  const stretched = item && !place.row && !place.wraps &&
    (style.as || place.align) === 'stretch' && place.widthKnown;
  const widthKnown = typeof style.w === 'number' ||
    (place.widthKnown && (block || place.display === 'root' || stretched)) ||
    (absolute && 'l' in style && 'r' in style);

  if (depth === 0 || chance(0.3)) {
    if (widthKnown && !item && !absolute && chance(0.4)) {
      style.text = `${1 + below(12)}x${10 + below(25)}x${5 + below(10)}`;
    } else if (chance(0.6)) {
      style.leaf = `${5 + below(60)}x${5 + below(30)}`;
    } else if (typeof style.h !== 'number') {  // margins would collapse through an empty block
      style.h = 5 + below(40);
    }
    // The host would round what a percentage makes of its size.
    for (const name of ['w', 'h'])
      if ((style.text || style.leaf) && typeof style[name] === 'string') delete style[name];
    return node;
  }

  const inner = {
    display: chance(0.55) ? 'flex' : 'block',
    wide: typeof style.w === 'number',
    high: typeof style.h === 'number',
    widthKnown,
    roomForCentred: place.display === 'root' && !('w' in style) ? 400 - edges('pl', 'pr', 'bl', 'br', 'ml', 'mr') : 0,
  };
  if (inner.display === 'flex') {
    style.d = 'flex';
    style.fd = pick('row', 'row', 'row-reverse', 'column', 'column', 'column-reverse');
    style.jc = pick('flex-start', 'flex-end', 'center');
    style.ai = inner.align = pick(...ALIGN);
    inner.row = style.fd.startsWith('row');
    const inBlock = block || place.display === 'root';
    if (inner.row && inBlock && widthKnown && !('h' in style) && chance(0.6)) {
      style.fw = pick('wrap', 'wrap-reverse');
      style.ac = pick('stretch', 'flex-start', 'flex-end', 'center', 'space-between');
      inner.wraps = true;
    }
  }
  const children = 1 + below(inner.wraps ? 6 : 4);
  for (let i = 0; i < children; ++i) node.children.push(randomNode(inner, depth - 1));
  if (chance(0.08)) node.children.push({ style: { d: 'none', w: 50, h: 50 }, children: [] });
  const inFlow = (child) => child.style.pos !== 'absolute' && child.style.d !== 'none';
  if (!node.children.some(inFlow)) node.children.push({ style: { w: 30, h: 10 }, children: [] });
  return node;
}

const notation = ({ style, children }) =>
  [...Object.entries(style).map(([name, value]) => `${name}:${value}`),
    ...(children.length ? [`[${children.map(notation).join(', ')}]`] : [])].join(' ');

// --- The same trees as a page ---

const SIDE_NAMES = { l: 'left', r: 'right', t: 'top', b: 'bottom' };
const PROPERTIES = {
  w: 'width', h: 'height', 'max-w': 'max-width', 'min-w': 'min-width', bs: 'box-sizing',
  pos: 'position', d: 'display', fd: 'flex-direction', fw: 'flex-wrap', jc: 'justify-content',
  ai: 'align-items', as: 'align-self', ac: 'align-content', grow: 'flex-grow',
  shrink: 'flex-shrink', basis: 'flex-basis', order: 'order',
};
for (const [side, name] of Object.entries(SIDE_NAMES)) {
  PROPERTIES[side] = name;
  PROPERTIES[`m${side}`] = `margin-${name}`;
  PROPERTIES[`p${side}`] = `padding-${name}`;
  PROPERTIES[`b${side}`] = `border-${name}-width`;
}
const UNITLESS = new Set(['grow', 'shrink', 'order']);

function html({ style, children }) {
  let css = '';
  let content = children.map(html).join('');
  for (const [name, value] of Object.entries(style)) {
    if (name === 'leaf') {
      const [width, height] = value.split('x');
      content = `<i style="display:block;width:${width}px;height:${height}px"></i>`;
    } else if (name === 'text') {
      const [words, width, height] = value.split('x');
      content = `<i style="display:inline-block;width:${width}px;height:${height}px"></i>`.repeat(words);
    } else {
      css += `${PROPERTIES[name]}:${value}${typeof value === 'number' && !UNITLESS.has(name) ? 'px' : ''};`;
    }
  }
  return `<div style="${css}">${content}</div>`;
}

function page(trees) {
  return `<!doctype html><style>
    body { margin: 0; font-size: 0; line-height: 0 }
    section { display: flow-root; width: 400px; position: relative }
    div { min-width: 0; min-height: 0; position: relative; border: 0 solid }
    i { vertical-align: top }
  </style>${trees.map((tree) => `<section>${html(tree)}</section>`).join('\n')}
  <script>
    const number = (value) => String(Math.round(value * 100) / 100);
    const lines = [...document.querySelectorAll('section')].map((frame) =>
      [...frame.querySelectorAll('div')].map((box) => {
        const own = box.getBoundingClientRect(), parent = box.parentNode.getBoundingClientRect();
        if (getComputedStyle(box).display === 'none') return '0 0 0 0';
        return [own.left - parent.left, own.top - parent.top, own.width, own.height].map(number).join(' ');
      }).join(', '));
    document.documentElement.innerHTML = '<pre>' + lines.join('\\n') + '</pre>';
  </script>`;
}

function askBrowser(trees) {
  return runInBrowser(page(trees)).match(/<pre>([^]*)<\/pre>/)[1].split('\n');
}

// A host is asked for whole sizes, so trees that squeeze its boxes to fractions don't compare.
function hasWholeLeaves(tree, boxes) {
  const nodes = [];
  (function collect(node) {
    nodes.push(node);
    node.children.forEach(collect);
  })(tree);
  const isWhole = (box) => box.split(' ').slice(2).every((size) => Math.abs(size - Math.round(size)) < 0.02);
  return boxes.split(', ').every((box, i) => !(nodes[i].style.leaf || nodes[i].style.text) || isWhole(box));
}

const trees = Array.from({ length: Number(count) * 4 }, () =>
  randomNode({ display: 'root', widthKnown: true }, 1 + below(3)))
  .filter((tree) => tree.children.length > 0 && notation(tree).length < 400);
const boxes = askBrowser(trees);
const cases = trees.map((tree, i) => ({ tree, boxes: boxes[i] }))
  .filter(({ tree, boxes }) => hasWholeLeaves(tree, boxes))
  .slice(0, Number(count))
  .map(({ tree, boxes }) => `${notation(tree)}\n= ${boxes}\n`);
fs.writeFileSync(file, `# Written by record_browser_cases.js\n\n${cases.join('\n')}`);

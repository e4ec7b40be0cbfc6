// Writes browser_cases.txt: random stylesheets and trees with the computed values that a browser gives
// them. They keep to what the renderer and CSS agree on by intention; where the renderer goes its own
// way (subjects without a name, currentcolor, "flex: 10px") it has tests of its own.
//
//   node record_browser_cases.js [file] [count] [seed]
//
// Needs a Chromium; the environment variable CHROMIUM names another program than `chromium`.
'use strict';
const fs = require('node:fs');
const path = require('node:path');
const { randomChoices, runInBrowser } = require('../../../scripts/browser_cases.js');

const [file = path.join(__dirname, 'browser_cases.txt'), count = '120', seed = '1'] =
  process.argv.slice(2);

const { below, chance, pick } = randomChoices(seed);
const some = (most, make) => Array.from({ length: 1 + below(most) }, make);

// --- Declarations ---

const color = () => `rgb(${below(256)},${below(256)},${below(256)})`;
const length = () => pick(`${below(50)}px`, `${below(50)}px`, `${1 + below(8) / 2}em`, `${1 + below(4)}rem`);
const size = () => pick(length, length, () => `${5 * (1 + below(20))}%`, () => 'auto',
  () => `calc(${5 * (1 + below(20))}% + ${length()})`)();
const plain = () => pick(`${below(50)}px`, `${5 * (1 + below(19))}%`);
const word = (...words) => () => pick(...words);
const number = (most) => () => String(below(most));

const PROPERTIES = {
  'width': size, 'height': size, 'left': size, 'top': size, 'margin-left': size, 'margin-top': size,
  'padding-left': length, 'padding-top': length, 'flex-basis': size,
  'flex-grow': number(4), 'flex-shrink': number(4), 'order': number(9), 'z-index': number(9),
  'opacity': () => String(below(11) / 10),
  'flex-direction': word('row', 'column', 'row-reverse'), 'flex-wrap': word('wrap', 'nowrap'),
  'justify-content': word('center', 'flex-start', 'flex-end', 'space-between'),
  'align-self': word('center', 'flex-end', 'stretch'),
  'box-sizing': word('border-box', 'content-box'),
  'background-color': color,
  'min-width': length, 'max-height': length, 'aspect-ratio': () => `${1 + below(9)} / ${1 + below(9)}`,
  'align-items': word('center', 'flex-start', 'stretch', 'baseline'),
  'border-left-width': () => pick('thin', `${below(9)}px`),
  'border-left-style': word('none', 'solid', 'dashed', 'dotted'),
  'border-top-left-radius': () => `${plain()} ${plain()}`,
  'text-overflow': word('clip', 'ellipsis'), 'vertical-align': word('top', 'middle', 'bottom'),
  'text-decoration-line': word('none', 'underline', 'overline', 'line-through'),
  'transform': () => pick('none', some(3, () => pick(`translate(${plain()},${plain()})`,
    `scale(${below(4)},${below(4)})`, `rotate(${below(360)}deg)`, `skewX(${below(80)}deg)`,
    'matrix(1,2,3,4,5,6)', `translate3d(0px,${plain()},${below(9)}px)`)).join(' ')),
  'transform-origin': () => `${plain()} ${plain()}`,
  'filter': () => pick('none', `blur(${below(9)}px) grayscale(0.5)`, `hue-rotate(${below(99)}deg)`),
  'box-shadow': () => pick('none', some(2, () =>
    `${color()} ${below(9)}px ${below(9)}px ${below(9)}px ${below(9)}px`).join(',')),
  'background-image': () => pick('none', some(2, () =>
    `linear-gradient(${below(360)}deg,${color()} ${below(50)}%,${color()} ${50 + below(50)}px)`).join(',')),
  'background-size': () => pick('cover', 'contain', `${plain()} ${plain()}`, plain()),
  'background-repeat': word('no-repeat', 'repeat-x', 'repeat-y'),
  'background-position-x': () => pick('center', plain()),
  'background-position-y': () => pick('bottom', plain()),
  // Inherited:
  // Browsers keep fonts from getting too small.
  'color': color, 'font-size': () => pick(`${8 + below(30)}px`, `${100 + 10 * below(10)}%`, '1.5em', '1rem'),
  'font-weight': () => String(100 * (1 + below(9))), 'font-style': word('italic', 'normal'),
  'text-align': word('center', 'left', 'right'), 'line-height': () => pick('1.5', '2', length()),
  'letter-spacing': length, 'white-space': word('nowrap', 'normal'),
  'word-spacing': length, 'direction': word('rtl', 'ltr'),
  'text-shadow': () => pick('none', `${color()} ${below(9)}px ${below(9)}px ${below(9)}px`),
  'visibility': word('hidden', 'visible'), 'pointer-events': word('none', 'auto'),
};
const INHERITED = new Set(Object.keys(PROPERTIES).slice(Object.keys(PROPERTIES).indexOf('color')));
const SHORTHANDS = {
  'margin': () => some(4, length).join(' '),
  'flex': () => `${below(3)} ${below(3)} ${below(90)}px`,
  'border': () => `${1 + below(9)}px ${pick('solid', 'dotted')} ${color()}`,
  'padding': () => some(4, length).join(' '),
  'flex-flow': () => `${pick('row', 'column')} ${pick('wrap', 'nowrap')}`,
};
const VARIABLES = ['--a', '--b', '--c', '--d'];

function declaration() {
  const important = chance(0.1) ? '!important' : '';
  if (chance(0.15)) {
    const value = pick(color, length, () => `var(${pick(...VARIABLES)})`,
      () => `var(${pick(...VARIABLES)},${pick(color, length)()})`, word('initial', 'inherit'))();
    return `${pick(...VARIABLES)}:${value}${important}`;
  }
  const table = chance(0.1) ? SHORTHANDS : PROPERTIES;
  const name = pick(...Object.keys(table));
  let value = table[name]();
  // Whether a border without a style has a width to inherit isn't the same everywhere.
  if (chance(0.08)) value = pick(name.startsWith('border') ? 'unset' : 'inherit', 'initial', 'unset');
  else if (name !== 'flex' && chance(0.15)) value = `var(${pick(...VARIABLES)}${chance(0.5) ? `,${value}` : ''})`;
  return `${name}:${value}${important}`;
}
const block = (most) => some(most, declaration).join(';');

// --- Selectors ---

const TAGS = ['view', 'row', 'cell', 'panel'];
const CLASSES = ['a', 'b', 'c', 'd', 'e', 'f'];
const IDS = ['i', 'j', 'k'];

const simple = () => pick(() => `.${pick(...CLASSES)}`, () => `.${pick(...CLASSES)}`,
  () => pick(...TAGS), () => `#${pick(...IDS)}`)();
const nth = () => pick('odd', 'even', '2', '3', 'n+2', '-n+2', '3n+1', '2n');
const pseudoClass = () => pick(':first-child', ':last-child', ':only-child', ':empty',
  `:not(${simple()})`, `:not(${simple()},${selector(2)})`, `:nth-child(${nth()})`,
  `:nth-child(${nth()} of ${simple()})`, `:nth-of-type(${nth()})`);
const compound = () =>
  simple() + (chance(0.2) ? `.${pick(...CLASSES)}` : '') + (chance(0.2) ? pseudoClass() : '');
function selector(most) {
  let text = compound();
  for (let i = below(most); i > 0; --i) text = compound() + pick(' ', ' ', '>', '+', '~') + text;
  return text;
}
const rule = () => `${some(2, () => selector(3)).join(',')}{${block(3)}}`;

// --- Trees: one line for each node, indented by its depth ---

function tree(depth, indent = '') {
  const classes = CLASSES.filter(() => chance(0.25)).map((name) => `.${name}`).join('');
  const inline = chance(0.15) ? ` {${block(2)}}` : '';
  const lines = [`${indent}${pick(...TAGS)}${chance(0.15) ? `#${pick(...IDS)}` : ''}${classes}${inline}`];
  for (let i = depth > 0 ? below(5) : 0; i > 0; --i) {
    lines.push(...(chance(0.1) ? [`${indent} "text"`] : tree(depth - 1, `${indent} `)));
  }
  return lines;
}

// --- The browser's side. This function runs there, on its own. ---

function computeAll(cases, properties, inherited) {
  const valuesOf = (element) => {
    // The map has computed values where the style has what layout made of them, but no lists.
    const map = element.computedStyleMap(), style = getComputedStyle(element);
    return Object.fromEntries(properties.map((name) =>
      [name, name.startsWith('background-') ? style[name] : map.get(name).toString()]));
  };
  const plain = document.body.appendChild(document.createElement('plain-element'));
  plain.style = 'all:initial;display:block;position:relative';
  const initial = valuesOf(plain);

  const results = cases.map(({ rules, nodes }) => {
    const host = document.body.appendChild(document.createElement('div'));
    host.style = 'all:initial';
    const root = host.attachShadow({ mode: 'open' });
    const sheet = new CSSStyleSheet();
    sheet.replaceSync(`view,row,cell,panel{display:block;position:relative}\n${rules.join('\n')}`);
    root.adoptedStyleSheets = [sheet];

    const path = [root];
    const elements = nodes.map((line) => {
      const [, indent, text, tag, id, classes, style] =
        line.match(/^( *)(?:"(.*)"|(\w+)(?:#(\w+))?((?:\.\w+)*)(?: \{(.*)\})?)$/);
      const node = text ? document.createTextNode(text) : document.createElement(tag);
      path.length = indent.length + 1;
      path[indent.length].append(node);
      path.push(node);
      if (text) return null;
      if (id) node.id = id;
      if (classes) node.className = classes.slice(1).replaceAll('.', ' ');
      if (style) node.setAttribute('style', style);
      return node;
    });
    // Of each element what it doesn't share with its parent or with an element without rules.
    const computed = new Map(elements.filter(Boolean).map((element) => [element, valuesOf(element)]));
    return elements.map((element) => {
      if (!element) return '';
      const own = computed.get(element);
      const parent = computed.get(element.parentNode) || initial;
      return properties.filter((name) => own[name] !== (inherited.includes(name) ? parent : initial)[name])
        .map((name) => `${name}:${own[name].replaceAll(', ', ',')}`).join(';');
    });
  });
  document.documentElement.textContent = JSON.stringify(results);
}

function askBrowser(cases) {
  const input = [cases, Object.keys(PROPERTIES), [...INHERITED]].map((value) => JSON.stringify(value));
  const dom = runInBrowser(`<!doctype html><body><script>(${computeAll})(${input.join(',')})</script>`);
  return JSON.parse(dom.match(/\[[^]*\]/)[0]);
}

const cases = Array.from({ length: Number(count) }, () =>
  ({ rules: Array.from({ length: 10 + below(20) }, rule), nodes: tree(3) }))
  .filter(({ nodes }) => nodes.length >= 5 && nodes.length <= 30);
const results = askBrowser(cases);
const texts = cases.map(({ rules, nodes }, i) =>
  `${rules.join('\n')}\n--\n${nodes.map((line, j) => results[i][j] ? `${line} = ${results[i][j]}` : line).join('\n')}\n`);
fs.writeFileSync(file, `# Written by record_browser_cases.js\n\n${texts.join('\n')}`);

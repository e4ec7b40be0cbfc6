// A page that was edited at random looks like one that was built that way.
'use strict';
const { test } = require('node:test');
const { boot, page, el, t, frame, px, rect, h, once, eq, RED, WHITE } = require('./page.js');
const { randomChoices } = require('../../scripts/browser_cases.js');

const WIDTH = 200, HEIGHT = 300, EDITS = 200;

test('200 edits', async () => {
  const { below, chance, pick } = randomChoices(7);
  await boot({ width: WIDTH, height: HEIGHT });
  const style = () => [
    `width:${20 + below(150)}px`, `height:${5 + below(40)}px`, `background-color:rgb(${below(256)},${below(256)},99)`,
    ...chance(0.2) ? [`opacity:0.${1 + below(9)}`] : [], ...chance(0.2) ? [`border:${1 + below(4)}px solid #000`] : [],
    ...chance(0.2) ? [`transform:translate(${below(20)}px,${below(20)}px)`] : [],
    ...chance(0.2) ? ['overflow:hidden', `border-radius:${below(20)}px`] : [],
    ...chance(0.1) ? ['display:none'] : [], ...chance(0.2) ? [`margin:${below(9)}px`] : [],
  ].join(';');

  // The tree as it should be: each node knows its element, its style and its children.
  const shown = await page();
  const root = { element: shown.root, children: [], parent: null };
  const nodes = [root];
  const remove = (node) => {
    node.parent.children.splice(node.parent.children.indexOf(node), 1);
    node.parent = null;
  };
  for (let i = 0; i < EDITS; i++) {
    const connected = nodes.filter((node) => node === root || node.parent);
    const node = connected[below(connected.length)];
    const action = pick('add', 'add', 'add', 'style', 'style', 'remove', 'move');
    if (action === 'add') {
      const child = { style: style(), children: [], parent: node };
      child.element = el('view', child.style, null);
      const before = chance(0.5) ? node.children[0] : undefined;
      if (before) node.element.insertBefore(child.element, before.element);
      else node.element.appendChild(child.element);
      node.children.splice(before ? 0 : node.children.length, 0, child);
      nodes.push(child);
    } else if (node !== root && action === 'style') {
      node.element.setStyle(node.style = style());
    } else if (node !== root && action === 'remove' && chance(0.5)) {
      node.parent.element.removeChild(node.element);
      remove(node);
    } else if (node !== root && action === 'move') {
      root.element.appendChild(node.element);
      remove(node);
      node.parent = root;
      root.children.push(node);
    }
    if (i % 10 === 0) await frame();
  }
  await frame();
  const picture = () => {
    const rows = [];
    for (let y = 0; y < HEIGHT - 1; y++) {
      const row = [];
      for (let x = 0; x < WIDTH; x++) row.push(px(x, y).join());
      rows.push(row.join(' '));
    }
    return rows;
  };
  const edited = picture();

  await page();
  const build = (node, parent) => {
    for (const child of node.children) build(child, el('view', child.style, parent));
  };
  build(root, undefined);
  await frame();
  const fresh = picture();
  const first = edited.findIndex((row, y) => row !== fresh[y]);
  eq(first, -1, `row ${first} differs`);
});

test('what is in a box comes with it, out of a text and into another page', async () => {
  await page();
  const text = el('text'), box = el('view', 'width:30px;height:20px', text);
  await frame();
  const around = el('view', 'padding:5px', null);
  around.appendChild(box);
  text.appendChild(around);
  await frame();
  eq((await rect(box)).x, 5);

  const { root } = await page();
  root.appendChild(around);
  await frame();
  eq((await rect(box)).x, 5);
});

test('words follow the boxes among them', async () => {
  await page();
  const text = el('text'), box = el('view', 'width:10px;height:10px', text);
  t('text', 'MMM', 'color:#f00;background-color:#f00', text);
  await frame();
  eq([px(5, 12), px(15, 12)], [WHITE, RED]);
  box.updateStyle('width:20px');
  await frame();
  eq([px(15, 12), px(25, 12)], [WHITE, RED]);
});

test('a text follows a box in it that gets fewer lines', async () => {
  await page();
  const text = el('text', 'width:100px');
  const words = t('text', 'words for more lines than one', '', el('view', '', text));
  await frame();
  const before = [await h(text), await h(words)];
  words.setAttribute('maxLines', 1);
  await frame();
  eq(before[0] - await h(text), before[1] - 20);
});

test('words that leave a text keep what has just come into them', async () => {
  const { root } = await page();
  const text = el('text'), words = el('text', '', text), inner = el('text', '', words);
  await frame();
  const box = el('view', 'width:30px;height:20px', inner);
  text.removeChild(words);
  await frame();
  root.appendChild(words);
  await frame();
  eq((await rect(box)).width, 30);
});

test('a box among words has no size while they are not displayed', async () => {
  await page();
  const around = el('view'), box = el('view', 'width:30px;height:20px', el('text', '', around));
  await frame();
  eq((await rect(box)).width, 30);
  around.updateStyle('display:none');
  eq((await rect(box)).width, 0);
  around.updateStyle('display:flex');
  eq((await rect(box)).width, 30);
});

test('an element that comes and goes at once keeps nobody waiting for sizes', async () => {
  const { ctx } = await page();
  const box = el('view', 'height:10px');
  await frame();
  box.removeChild(el('view', '', box));
  await frame();
  eq((await once((answer) => ctx.getComputedStyle(box, answer))).height, 10);
});

test('rows have no size while their scroll view is not displayed', async () => {
  const { ctx } = await page();
  const view = el('scrollview', 'height:50px'), row = el('view', 'height:10px', view);
  await frame();
  view.updateStyle('display:none');
  await frame();
  eq((await once((answer) => ctx.getComputedStyle(row, answer))).height, 0);
});

// How words stand in their lines, and how they look while their element moves.
'use strict';
const { test, before } = require('node:test');
const { boot, page, el, t, frame, px, rect, eq, ok, RED, BLUE, WHITE } = require('./page.js');

const WIDTH = 375, HEIGHT = 800;
const FONT = 'font-family:"Noto Sans Mono CJK SC";font-size:20px;line-height:30px;'; // Latin letters are 10 wide.

before(() => boot({ width: WIDTH, height: HEIGHT }));

// The smallest box around all that isn't white.
function ink(left, top, width, height) {
  const box = { left: Infinity, top: Infinity, right: -Infinity, bottom: -Infinity };
  for (let y = top; y < top + height; y += 0.5) {
    for (let x = left; x < left + width; x += 0.5) {
      if (Math.min(...px(x, y)) > 128) continue;
      box.left = Math.min(box.left, x);
      box.right = Math.max(box.right, x);
      box.top = Math.min(box.top, y);
      box.bottom = Math.max(box.bottom, y);
    }
  }
  return box;
}

// --- Movement ---

const LOOKS = [
  'color:#080', 'font-size:30px', 'font-weight:700', 'font-style:italic', 'letter-spacing:10px', 'word-spacing:20px',
  'text-shadow:3px 3px 1px #f00', 'visibility:hidden', 'line-height:50px', 'text-align:right', 'white-space:nowrap',
];

for (const [i, tag] of ['text', 'view'].entries()) {
  test(`words in a ${tag} look like their element while it moves`, async () => {
    const { ctx } = await page(1 + i);
    for (const [row, look] of LOOKS.entries()) {
      ctx.appendStyleSheet(`@keyframes k${row} { from { ${look} } to { ${look} } }`);
      const line = el('view', 'flex-direction:row;height:60px;overflow:hidden');
      for (const style of [`animation:k${row} 100s`, look]) {
        t(tag, 'Words in a box and more', FONT + style, el('view', 'width:180px;overflow:hidden', line));
      }
    }
    await frame();
    for (const [row, look] of LOOKS.entries()) {
      let differences = 0;
      for (let y = row * 60; y < row * 60 + 60; y++) {
        for (let x = 0; x < 180; x++) differences += String(px(x, y)) !== String(px(x + 180, y));
      }
      eq([look, differences], [look, 0]);
    }
  });
}

test('words take as long to change their colour as their element', async () => {
  await page(3);
  const text = t('text', '■■', 'font-size:40px;line-height:40px;color:#f00;transition:color 100s');
  await frame();
  text.updateStyle('color:#00f');
  await frame();
  const [red, , blue] = px(30, 22);
  ok(red > 200 && blue < 50, `${px(30, 22)}`);
  text.updateStyle('letter-spacing:1px');
  await frame();
  ok(px(30, 22)[0] > 200, `${px(30, 22)}`);
});

test('a shadow in the colour of the words changes with it', async () => {
  await page(4);
  const text = t('text', '■■', 'font-size:40px;line-height:40px;color:#f00;text-shadow:0 60px currentcolor');
  await frame();
  eq([px(30, 22), px(30, 82)], [RED, RED]);
  text.updateStyle('color:#00f');
  await frame();
  eq([px(30, 22), px(30, 82)], [BLUE, BLUE]);
});

// --- Letters and lines ---

test('letters that are wider than high are whole', async () => {
  await page(5);
  const letters = [
    ['ண', ''], ['ஊ', ''], ['س', ''], ['‰', ''], ['W', 'font-weight:700'],
  ];
  // Those of 64 pixels and more are drawn in another way.
  for (const [letter, style] of letters) {
    const line = el('view', 'flex-direction:row;height:150px');
    for (const size of [31, 33]) {
      t('text', letter, `width:180px;text-align:left;direction:ltr;line-height:150px;font-size:${size}px;${style}`, line);
    }
  }
  await frame();
  for (const [row, [letter]] of letters.entries()) {
    const [small, large] = [0, 180].map((left) => ink(left, row * 150, 180, 150));
    const ratio = (small.right - small.left) / (large.right - large.left);
    ok(Math.abs(ratio - 31 / 33) < 0.05, `${letter}: ${ratio}`);
  }
});

test('a box behind the last line that is shown is gone', async () => {
  await page(6);
  const text = t('text', 'words '.repeat(20), `${FONT}width:100px`);
  const box = el('view', 'width:20px;height:20px;background-color:#f00', text);
  text.setAttribute('maxLines', 2);
  await frame();
  eq([px(3, 3), px(10, 10)].map(String).includes(String(RED)), false);
  const { width, height } = await rect(box);
  eq([width, height], [0, 0]);
  text.setAttribute('maxLines', 0);
  await frame();
  const { left, top } = await rect(box);
  eq(px(left + 10, Math.round(top) + 10), RED);
});

test('one thing that is wider than its text moves no other line', async () => {
  await page(7);
  const text = (style) => {
    const element = t('text', 'aaa bbb ', `${FONT}margin-left:50px;text-align:right;${style}`);
    el('view', 'width:130px;height:20px;background-color:#f00', element);
    element.appendChild(t('text', ' ccc ddd eee fff', ''));
    return element;
  };
  const fixed = text('width:100px'), limited = text('max-width:100px');
  await frame();
  for (const element of [fixed, limited]) {
    const { left, right, top, height } = await rect(element);
    eq([left, right, height], [50, 150, 120]);
    for (let y = top; y < top + 30; y++) {
      for (let x = 151; x < 200; x++) eq(px(x, y), WHITE);
    }
  }
});

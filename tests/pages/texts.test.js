// Texts with their white space, lines and fonts.
'use strict';
const fs = require('node:fs');
const path = require('node:path');
const { test, before } = require('node:test');
const {
  boot, page, el, t, frame, rest, px, shows, comes, rect, h, position, once, until, eq, ok, RED, BLUE, WHITE,
} = require('./page.js');

const font = (name) => fs.readFileSync(path.join(__dirname, '../../engine/text/tests/fonts', name));
const requests = []; // To the network: a test answers them when it wants.
let shell, file; // What the host's only file holds.

before(async () => {
  ({ shell } = await boot({
    width: 375, height: 667,
    prepare: (shell) => {
      shell.setHttpRequestCallback((request) => requests.push(request.request_id));
      shell.setLoadResourceAsyncCallback(({ request_id }) => shell.notifyResourceLoad(request_id, file));
    },
  }));
});

// Whether a part of the window, in points, has a pixel of this colour.
function has(colour, left, top, right, bottom) {
  for (let y = top; y < bottom; y += 0.5) {
    for (let x = left; x < right; x += 0.5) if (shows(colour, x, y)) return true;
  }
  return false;
}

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

// A letter is 10 wide, a line 30 high.
const LETTERS = 'font-family:"Noto Sans Mono CJK SC";font-size:20px;line-height:30px;';

test('white space, lines, and their limit', async () => {
  await page();
  const x = t('text', 'a\n  b'), y = t('span', 'a\n  b'), z = t('text', 'word '.repeat(100));
  const exact = t('text', 'a', 'font-size:25px;line-height:30px');
  await frame();
  eq(await h(x), 40);
  eq(await h(y), 20);
  eq(await h(exact), 30);
  ok(await h(z) > 40);
  z.setAttribute('maxLines', 2);
  await frame();
  eq(await h(z), 40);
});

test('what is as wide as its words ends where its room does', async () => {
  await page();
  const words = 'word '.repeat(100);
  const column = () => el('view', 'align-items:center');
  const wide = [
    t('text', words, '', column()), t('text', words, '', el('share-element', '', column())),
    t('text', words, 'position:absolute'), el('input', '', column(), { value: words }),
  ];
  await frame();
  for (const element of wide) {
    const { left, width } = await rect(element);
    ok(left >= 0 && width > 300 && width <= 375, `${width} from ${left}`);
  }
});

test('inline texts share a line', async () => {
  await page();
  const line = el('view', 'display:block;text-align:right');
  const [first, last] = ['Two', 'texts'].map((words) => t('text', words, 'display:inline', line));
  const places = async () => {
    await frame();
    const [a, b] = [await rect(first), await rect(last)];
    return [a.right - b.left, a.top - b.top, b.right];
  };
  eq(await places(), [0, 0, 375]);
  last.updateStyle('display:block');
  eq(await places(), [375, -20, 375]);
});

test('a part that was taken out of its text', async () => {
  await page();
  const text = t('text', 'one ');
  const part = el('span', '', text);
  await frame();
  text.removeChild(part);
  part.setAttribute('maxLines', 2);
  await frame();
  const box = await once((answer) => part.getBoundingClientRect(answer));
  eq([box.width, box.height], [0, 0]);
});

test('a font from a stylesheet', async () => {
  const { ctx } = await page();
  ctx.appendStyleSheet(`@font-face{font-family:Blocks;src:url(data:font/woff2;base64,${font('blocks.woff2').toString('base64')})}`);
  const row = el('view', 'flex-direction:row');
  const text = t('text', 'ab', 'font-family:Blocks;font-size:20px', row);
  let box;
  await until(() => {
    text.getBoundingClientRect((rect) => { box = rect; }, true);
    return box?.width === 40;
  }, () => `the text is still ${box?.width} wide`);
});

test('whatever has words takes a font that comes late', async () => {
  const { ctx } = await page();
  ctx.appendStyleSheet('@font-face{font-family:Late;src:url(http://host/late.woff2)}');
  await until(() => requests.length, () => 'nobody asks for the font');
  // In this font an "a" is a square.
  const LATE = 'height:30px;font-family:Late,"Noto Sans";font-size:25px;line-height:30px;';
  const isSquare = (left, top) => [1, 6, 12, 18, 23].every((x) => px(left + x, top + 15)[0] < 200);
  t('text', 'a', LATE);
  for (const attribute of ['value', 'placeholder']) el('input', LATE, undefined, { [attribute]: 'a' });
  const list = el('scrollview', 'height:300px', undefined, { scrollY: true, type: 'list' });
  const rows = Array.from({ length: 100 }, () => t('text', 'a', LATE, el('view', 'height:30px', list)));
  await rest(); // All are mounted.
  eq([0, 30, 60].map((top) => isSquare(0, top)), [false, false, false]);

  shell.notifyHttpRequestComplete(requests.pop(), 0, 200, {}, font('blocks.woff2'));
  const takes = (what, top) => until(() => isSquare(0, top), () => `the ${what} never took the font`);
  for (const [row, what] of ['words', 'value', 'placeholder', 'row in sight'].entries()) await takes(what, row * 30);
  list.scrollIntoView(rows[90]);
  await until(async () => (await position(list)).scrollTop > 2000, () => 'the list rests');
  await frame();
  await takes('far row', 210);
});

test('a font whose file has changed is read anew for the next page', async () => {
  file = font('blocks.ttf');
  const measures = async (width, ...how) => {
    const { ctx } = await page(...how);
    ctx.appendStyleSheet('@font-face{font-family:Edited;src:url(fonts/edited.ttf)}');
    const text = t('text', 'ab', 'font-family:Edited;font-size:20px', el('view', 'flex-direction:row'));
    let box;
    await until(async () => {
      box = await rect(text);
      return box.width === width;
    }, () => `the text is ${box.width} wide in place of ${width}`);
  };
  await measures(40);
  await measures(40); // Another page that names it while it is there.
  // Twice as many units for a letter's height.
  const entry = file.indexOf('head');
  const units = file.readUInt32BE(entry + 8) + 18;
  file.writeUInt16BE(file.readUInt16BE(units) * 2, units);
  await measures(20, 2, () => shell.notifyAutoReLaunch(1, 2, { backgroundColorContent: '#fff' }));
});

test('another colour for many words costs little: they needn\'t be shaped anew', async () => {
  const { ctx, root } = await page();
  ctx.appendStyleSheet('.red text{color:#f00} .blue text{color:#00f} .bold text{font-weight:700}');
  const list = el('scrollview', 'height:600px', root, { scrollY: true });
  for (let i = 0; i < 2000; i++) t('text', `Row ${i} of the page`, 'height:20px', list);
  const time = async (...classes) => {
    const start = process.cpuUsage();
    for (const name of classes) {
      root.setClass(name);
      await frame();
    }
    const { user, system } = process.cpuUsage(start);
    return user + system;
  };
  await time('red');
  const colours = await time('blue', 'red', 'blue', 'red');
  const weights = await time('bold', 'red', 'bold', 'red');
  ok(colours < weights / 2, `${colours / 1e3} ms, and ${weights / 1e3} ms for another weight`);
});

test('a text that has no room runs out at the end of its last line', async () => {
  await page();
  const text = t('text', 'mmmm mmmm mmmm', `${LETTERS}width:120px`);
  text.setAttribute('overflow', 'fade');
  text.setAttribute('maxLines', 1);
  await frame();
  const darkest = (left) => {
    let least = 255;
    for (let y = 0; y < 30; y += 0.5) for (let x = left; x < left + 10; x += 0.5) least = Math.min(least, px(x, y)[0]);
    return least;
  };
  const shades = [0, 10, 20, 50, 60, 70, 80].map(darkest);
  eq(shades.slice(0, 3), [0, 0, 0]);
  ok(shades[3] < 64 && shades[4] > 40 && shades[5] > 100 && shades[6] > 180, `${shades}`);
  text.setAttribute('maxLines', 2);
  await frame();
  eq([darkest(80), darkest(30)], [0, 0]);
  // From right to left it is the left end.
  text.setAttribute('maxLines', 1);
  text.updateStyle('direction:rtl');
  await frame();
  ok(darkest(30) > 180 && darkest(110) === 0, `${[darkest(30), darkest(110)]}`);
});

test('a text follows a box in it that gets lower while the page moves closer together', async () => {
  const { root } = await page();
  const column = el('view', 'height:300px');
  el('view', 'height:600px', column);
  const make = (height) => {
    const text = t('text', 'mm', `${LETTERS}width:40px`, column);
    return [text, el('view', `width:40px;height:${height}px`, text)];
  };
  const [text, box] = make(70);
  await frame();
  box.updateStyle('height:50px');
  const [twin] = make(50);
  await frame();
  for (const one of [text, twin]) one.updateStyle('position:absolute');
  await frame();
  eq(await h(text), await h(twin));
});

test('shadows lie behind each other, the first one on top', async () => {
  await page();
  t('text', 'mm', `${LETTERS}text-shadow:0 30px #f00,0 30px #00f,30px 0 #00f`);
  await frame();
  eq([has([0, 0, 0], 0, 0, 20, 30), has(RED, 0, 30, 20, 60), has(BLUE, 0, 30, 20, 60), has(BLUE, 30, 0, 50, 30)],
    [true, true, false, true]);
});

test('lines through words hold for the spans in them that have none', async () => {
  await page();
  const plain = t('text', 'mm', LETTERS);
  t('span', 'mm', 'text-decoration:underline #f00', plain);
  const all = t('text', 'mm', `${LETTERS}text-decoration:underline #f00`);
  t('span', 'mm', 'color:#0f0', all);
  t('span', 'mm', 'text-decoration:line-through #00f', all);
  await frame();
  const lines = (top) => [0, 20, 40].map((x) => [has(RED, x + 2, top, x + 18, top + 30), has(BLUE, x + 2, top, x + 18, top + 30)]);
  eq(lines(0), [[false, false], [true, false], [false, false]]);
  eq(lines(30), [[true, false], [true, false], [false, true]]);
});

const LOOKS = [
  'color:#080', 'font-size:30px', 'font-weight:700', 'font-style:italic', 'letter-spacing:10px', 'word-spacing:20px',
  'text-shadow:3px 3px 1px #f00', 'visibility:hidden', 'line-height:50px', 'text-align:right', 'white-space:nowrap',
];

for (const tag of ['text', 'view']) {
  test(`words in a ${tag} look like their element while it moves`, async () => {
    const { ctx } = await page();
    for (const [row, look] of LOOKS.entries()) {
      ctx.appendStyleSheet(`@keyframes k${row} { from { ${look} } to { ${look} } }`);
      const line = el('view', 'flex-direction:row;height:60px;overflow:hidden');
      for (const style of [`animation:k${row} 100s`, look]) {
        t(tag, 'Words in a box and more', LETTERS + style, el('view', 'width:180px;overflow:hidden', line));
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

test('words in a view are struck through and cut off as in a text', async () => {
  await page();
  const looks = [
    '', 'text-decoration:line-through #f00', 'text-decoration:underline dotted', 'white-space:nowrap;text-overflow:ellipsis',
    'white-space:nowrap;overflow:hidden;text-overflow:ellipsis',
  ];
  const later = looks.map((look, row) => {
    const line = el('view', 'flex-direction:row;height:60px');
    const [, , changed] = [['text', look], ['view', look], ['view', looks.at(-1 - row)]].map(([tag, style]) =>
      t(tag, 'Words in a box', `${LETTERS}width:80px;${style}`, el('view', 'width:100px;overflow:hidden', line)));
    return changed;
  });
  // Without an ellipsis they run on into the padding.
  t('view', 'mmmmmmmm', `${LETTERS}width:60px;padding-right:20px;white-space:nowrap;overflow:hidden`);
  await frame();
  eq([has([0, 0, 0], 41, 300, 60, 330), has([0, 0, 0], 60, 300, 80, 330)], [true, false]);
  later.forEach((element, row) => element.setStyle(`${LETTERS}width:80px;${looks[row]}`));
  await frame();
  const picture = (left, top) => {
    const pixels = [];
    for (let y = top; y < top + 60; y++) for (let x = left; x < left + 100; x++) pixels.push(px(x, y));
    return String(pixels);
  };
  const seen = looks.map((_, row) => [0, 100, 200].map((left) => picture(left, row * 60)));
  for (const [row, [text, view, changed]] of seen.entries()) eq([looks[row], view === text, changed === text], [looks[row], true, true]);
  eq(new Set(seen.flat()).size, looks.length);
});

test('words that come back into another element look like that one', async () => {
  const { ctx } = await page();
  const words = ctx.createTextNode('Words');
  const struck = el('view', `${LETTERS}color:#00f;text-decoration:line-through #f00`);
  struck.appendChild(words);
  await frame();
  ok(has(RED, 0, 0, 100, 60));
  struck.removeChild(words);
  await frame();
  el('view', LETTERS).appendChild(words);
  await frame();
  eq([[0, 0, 0], RED].map((colour) => has(colour, 0, 0, 100, 60)), [true, false]);
});

test('words take as long to change their colour as their element', async () => {
  await page();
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
  await page();
  const text = t('text', '■■', 'font-size:40px;line-height:40px;color:#f00;text-shadow:0 60px currentcolor');
  await frame();
  eq([px(30, 22), px(30, 82)], [RED, RED]);
  for (const [style, colour] of [['color:#00f', BLUE], ['color:#f00;transition:color .1s', RED]]) {
    text.updateStyle(style);
    await comes(colour, 30, 22);
    await frame();
    eq(px(30, 82), colour);
  }
});

test('letters that are wider than high are whole', async () => {
  await page();
  const letters = [['ண', ''], ['ஊ', ''], ['س', ''], ['‰', ''], ['W', 'font-weight:700']];
  // Those of 64 pixels and more are drawn in another way.
  for (const [letter, style] of letters) {
    const line = el('view', 'flex-direction:row;height:120px');
    for (const size of [31, 33]) {
      t('text', letter, `width:180px;text-align:left;direction:ltr;line-height:120px;font-size:${size}px;${style}`, line);
    }
  }
  await frame();
  for (const [row, [letter]] of letters.entries()) {
    const [small, large] = [0, 180].map((left) => ink(left, row * 120, 180, 120));
    const ratio = (small.right - small.left) / (large.right - large.left);
    ok(Math.abs(ratio - 31 / 33) < 0.05, `${letter}: ${ratio}`);
  }
});

test('a box behind the last line that is shown is gone', async () => {
  await page();
  const text = t('text', 'words '.repeat(20), `${LETTERS}width:100px`);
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
  await page();
  const text = (style) => {
    const element = t('text', 'aaa bbb ', `${LETTERS}margin-left:50px;text-align:right;${style}`);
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

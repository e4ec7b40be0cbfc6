// People select words of texts and copy them.
'use strict';
const { test, before } = require('node:test');
const { setTimeout: sleep } = require('node:timers/promises');
const { boot, page, el, t, frame, px, rect, tap, drag, key, eq, WHITE } = require('./page.js');

// Latin letters are 10 wide, lines 30 high.
const FONT = 'font-family:"Noto Sans Mono CJK SC";font-size:20px;line-height:30px;';
const SHADE = [179, 179, 179]; // Behind selected words, where no letter is.
const LONG_PRESS = 600;

let shell, field, value;

before(async () => ({ shell } = await boot({ width: 375, height: 667 })));

// A page with a field at its lower end, into which what was copied is pasted.
async function fresh() {
  const { root } = await page();
  field = el('input', FONT + 'position:absolute;bottom:20px;width:300px', null, { maxLength: -1 });
  field.onKeyboardValueChange((text) => { value = text; });
  root.appendChild(field);
}

// What Ctrl+C copies after this; null: nothing.
async function copiedAfter(act) {
  const typeIntoField = async (...keys) => {
    field.focus();
    await frame();
    await key(...keys);
    field.blur();
    await frame();
  };
  field.setAttribute('value', value = 'nothing');
  await typeIntoField('ctrl+a', 'ctrl+c');
  await act();
  await key('ctrl+c');
  await typeIntoField('ctrl+a', 'ctrl+v');
  return value === 'nothing' ? null : value;
}

// Fingers aren't seen before they touch.
const withMouse = async (from, to) => {
  shell.dispatchTouchOverEvent(1, ...from);
  await drag(from, to);
};
const press = async ([x, y], ...way) => {
  shell.dispatchTouchStartEvent(1, x, y);
  await sleep(LONG_PRESS);
  for (const place of way) shell.dispatchTouchMoveEvent(1, ...place);
  shell.dispatchTouchEndEvent(1, ...(way.at(-1) ?? [x, y]));
  await frame();
};
const doubleTap = async (x, y) => {
  shell.dispatchTouchStartEvent(1, x, y);
  shell.dispatchTouchEndEvent(1, x, y);
  await tap(x, y);
};

test('mouse, long press, double click and keys select', async () => {
  await fresh();
  const text = t('text', 'one two three', `${FONT}width:80px`); // In two lines.
  text.setAttribute('userSelect', true);
  const plain = t('text', 'plain words', FONT);
  await frame();
  eq((await rect(plain)).top, 60);
  const cases = {
    'letters under a mouse': [() => withMouse([10, 15], [50, 15]), 'ne t'],
    'lines, from their end': [() => withMouse([30, 45], [41, 15]), 'two thr'],
    'words after a long press': [() => press([45, 15], [15, 45]), 'two three'],
    'and backwards': [() => press([45, 15], [21, 15]), 'one two'],
    'the word under a double click, at its last letter': [() => doubleTap(28, 15), 'one'],
    'all': [async () => {
      await tap(15, 15);
      await key('ctrl+a');
    }, 'one two three'],
    'a finger that only moves': [() => drag([10, 15], [50, 15]), null],
    'a tap elsewhere ends it': [async () => {
      await doubleTap(15, 15);
      await tap(200, 300);
    }, null],
    'a text that takes no part': [() => withMouse([10, 75], [50, 75]), null],
  };
  for (const [name, [act, copied]] of Object.entries(cases)) eq([name, await copiedAfter(act)], [name, copied]);
});

test('one selection in a window is seen', async () => {
  await fresh();
  const [a, b] = ['a b', 'c d'].map((words) => t('text', words, FONT));
  for (const text of [a, b]) text.setAttribute('userSelect', true);
  await frame();
  const shades = () => [px(15, 2), px(15, 32)];
  await withMouse([1, 15], [29, 15]);
  eq(shades(), [SHADE, WHITE]);
  await withMouse([1, 45], [29, 45]);
  eq(shades(), [WHITE, SHADE]);
  b.updateStyle('letter-spacing:1px'); // The same words.
  await frame();
  eq(shades(), [WHITE, SHADE]);
  field.focus();
  await frame();
  eq(shades(), [WHITE, WHITE]);
});

test('a finger scrolls over such a text, a mouse selects', async () => {
  await fresh();
  const list = el('scrollview', 'height:100px', undefined, { scrollY: true, type: 'list' });
  const text = t('text', 'word '.repeat(100), FONT, list);
  text.setAttribute('userSelect', true);
  await frame();
  await withMouse([50, 80], [50, 20]);
  eq((await rect(text)).top, 0);
  await tap(200, 300);
  await drag([50, 80], [50, 20]);
  eq((await rect(text)).top < -30, true);
});

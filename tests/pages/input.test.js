// People type into fields, and scripts hear of it.
'use strict';
const { test, before } = require('node:test');
const { boot, page, el, frame, px, rect, h, tap, drag, type, press, key, until, busyUntil, eq, ok, WHITE } = require('./page.js');
const { randomChoices } = require('../../scripts/browser_cases.js');
const { TypingModel } = require('./typing_model.js');

const EVENTS = {
  change: 'onKeyboardValueChange', show: 'onKeyboardShow', complete: 'onKeyboardComplete',
  confirm: 'onKeyboardConfirm', set: 'onSetValueCompleted', selection: 'onKeyboardSelectionChange',
  line: 'onKeyboardLineChange',
};
const FONT = 'font-family:"Noto Sans Mono CJK SC";font-size:20px;line-height:30px;'; // Latin letters are 10 wide.

let shell;
before(async () => { ({ shell } = await boot({ width: 375, height: 667 })); });

// A field that writes down what it hears, as ["change", "a", 1, 97].
function field(style, attributes, names = ['change', 'show', 'complete', 'confirm', 'set', 'selection']) {
  const input = el('input', FONT + style, null, attributes);
  const heard = [];
  for (const name of names) input[EVENTS[name]]((...values) => heard.push([name, ...values]));
  return { input, heard, take: () => heard.splice(0) };
}

test('letters, a limit, and a value of the script', async () => {
  const { root } = await page();
  const { input, heard, take } = field('width:200px', { maxLength: 3 }, ['change', 'set']);
  root.appendChild(input);
  input.focus(); // In the tick of the append.
  await frame();
  input.onKeyboardSelectionChange(() => heard.push('what was registered too late'));
  await type('abcd');
  eq(take(), [['change', 'a', 1, 97], ['change', 'ab', 2, 98], ['change', 'abc', 3, 99]]);
  input.setAttribute('value', 'x');
  await frame();
  eq(take(), [['set', 'x']]);
  let message;
  try { input.onKeyboardConfirm(); } catch (error) { message = error.message; }
  eq(message, 'OnKeyboardConfirm expects 1 parameters');
});

test('a script that writes back what it hears loses no letters', async () => {
  const { root } = await page();
  const { input } = field('width:200px', { maxLength: -1 }, []);
  let last = '';
  input.onKeyboardValueChange((value) => {
    last = value;
    input.setAttribute('value', value);
  });
  root.appendChild(input);
  input.focus();
  await frame();
  const text = Array.from({ length: 200 }, (_, i) => String.fromCharCode(97 + i % 26)).join('');
  const { below } = randomChoices(7);
  for (let i = 0; i < text.length;) {
    const burst = 1 + below(10);
    await type(text.slice(i, i + burst));
    i += burst;
  }
  eq(last, text);
  input.setAttribute('value', '');
  await frame();
  // One letter is taken out, and stays out: the next change is heard without it.
  input.onKeyboardValueChange((value) => {
    last = value;
    input.setAttribute('value', value.replaceAll('h', ''));
  });
  for (let i = 0; i < 50; i++) await type('shah');
  await frame();
  await type('.');
  ok(/^[sa]+\.$/.test(last), last);
  // The cursor is repeated when there is one letter more, and stays behind that one.
  input.setAttribute('value', '');
  await frame();
  input.onKeyboardValueChange((value, cursor) => {
    last = value;
    if (cursor === 1) input.setAttributes({ value, cursor });
  });
  await type('ab');
  await type('c');
  eq(last, 'abc');
  // The user has moved it: then the script may move it back.
  await key('home');
  input.setAttribute('cursor', 3);
  await frame();
  await type('d');
  eq(last, 'abcd');
});

test('what a script sets last counts', async () => {
  const { root } = await page();
  const { input, take } = field('width:200px', { value: 'abc', selectionStart: 0, selectionEnd: 3 }, ['change', 'selection']);
  root.appendChild(input);
  input.focus();
  await frame();
  const typed = async (letter) => {
    await frame();
    take();
    await type(letter);
    return take().find(([name]) => name === 'change')[1];
  };
  eq(await typed('x'), 'x');
  eq(await typed('y'), 'xy');
  input.setAttribute('cursor', 1);
  eq(await typed('-'), 'x-y');
  // Where it has been before somebody moved it.
  await key('home');
  input.setAttribute('cursor', 2);
  eq(await typed('+'), 'x-+y');
});

test('scroll views follow the cursor, but not what scripts write', async () => {
  await page();
  const list = el('scrollview', 'height:300px', undefined, { scrollY: true });
  const [growing, far] = [250, 1000].map((above) => {
    el('view', `height:${above}px`, list);
    const { input } = field('width:200px;padding:10px', { maxLines: true, autoHeight: true }, []);
    list.appendChild(input);
    return input;
  });
  const last_line = async (input) => (await rect(input)).bottom - 40;
  growing.focus();
  await frame();
  await key('enter', 'enter', 'enter');
  ok(Math.abs(await last_line(growing) - 260) < 3, `${await last_line(growing)}`);
  far.focus();
  await frame();
  ok(Math.abs(await last_line(far) - 260) < 3, `${await last_line(far)}`);
  list.scrollTo({ offset: 0 });
  far.setAttribute('value', 'written');
  await frame();
  ok(await last_line(far) > 300);
  await type('.');
  ok(await last_line(far) < 300);
  // Who sees the cursor needs no more of the field.
  far.updateStyle('padding-bottom:50px');
  const { top } = await rect(far);
  await type('.');
  eq((await rect(far)).top, top);
  // Nor is it moved away from under a finger.
  far.blur();
  list.scrollTo({ offset: 1390 - 275 }); // It begins at 1390.
  await frame();
  await tap(20, 295);
  const tapped = (await rect(far)).top;
  await type('.');
  eq([tapped, (await rect(far)).top < 275], [275, true]);
  growing.focus();
  await frame();
  list.scrollTo({ offset: 0 });
  await frame();
  await drag([15, 270], [100, 296]); // From the first line to the second, which is half hidden.
  await type('.');
  eq(await h(growing), 110);
});

test('a line that is too long shows its beginning again', async () => {
  const { root } = await page();
  const { input } = field('width:200px', { value: `■${'.'.repeat(50)}` }, []);
  root.appendChild(input);
  const begins = async () => {
    await frame();
    return px(10, 15)[0] < 100;
  };
  const seen = [await begins()];
  input.focus();
  seen.push(await begins());
  await key('home', 'ctrl+a'); // Who selects all of it doesn't go there.
  seen.push(await begins());
  await key('end');
  input.blur();
  eq([...seen, await begins()], [true, false, true, true]);
});

test('what was typed last stays in sight, however soon the field is left', async () => {
  const { root } = await page();
  const { input } = field('width:200px;height:60px', { maxLines: true }, []);
  root.appendChild(input);
  input.focus();
  await frame();
  press('enter', 'enter', 'enter');
  shell.dispatchCharEvent(1, '■'.codePointAt(0));
  input.blur();
  await frame();
  ok(px(10, 45)[0] < 100, `${px(10, 45)}`);
});

test('a field that waits in a list for its focus shows where its line ends', async () => {
  const { root } = await page();
  const list = el('scrollview', 'width:300px;height:300px', root, { scrollY: true, type: 'list' });
  for (let i = 0; i < 30; i++) el('view', 'height:100px', list);
  const { input } = field('width:200px;height:30px', { value: `${'.'.repeat(50)}■` }, []);
  list.appendChild(input);
  await frame();
  input.focus();
  await frame();
  list.scrollTo({ offset: 3000 });
  await frame();
  await frame();
  const { top } = await rect(input);
  ok(px(185, top + 15)[0] < 100, `${px(185, top + 15)}`);
});

test('who shows something as long as a field has the focus hears a tap on it first', async () => {
  const { root } = await page();
  const heard = [];
  TarnwellGlobal.runtime.registerTouchCallback(({ type }) => heard.push(type));
  const { input } = field('width:200px', {}, []);
  input.onKeyboardComplete(() => heard.push('complete'));
  root.appendChild(input);
  input.focus();
  await frame();
  await tap(50, 300);
  TarnwellGlobal.runtime.registerTouchCallback();
  eq(heard, ['touchstart', 'touchend', 'complete']);
});

test('taps move the focus; enter confirms', async () => {
  const { root } = await page();
  const heard = [];
  const [a, b] = ['a', 'b'].map((id) => {
    const one = field('width:200px', {}, []);
    for (const name of ['change', 'show', 'complete', 'confirm']) {
      one.input[EVENTS[name]]((text) => heard.push(`${name} ${id} ${text}`));
    }
    root.appendChild(one.input);
    return one.input;
  });
  await frame();
  await tap(50, 15);
  await type('x');
  await tap(50, 45);
  await key('enter');
  eq(heard.splice(0), ['show a ', 'change a x', 'complete a x', 'show b ', 'confirm b ', 'complete b ']);
  b.setAttribute('holdKeyboard', true);
  b.setAttribute('confirmHold', true);
  await tap(50, 45);
  await key('enter');
  await tap(50, 300);
  eq(heard.splice(0), ['show b ', 'confirm b ']);
  a.blur();
});

test('a selection is replaced', async () => {
  const { root } = await page();
  const { input, take } = field('width:200px', { value: 'hello', selectionStart: 1, selectionEnd: 3 },
    ['change', 'selection']);
  root.appendChild(input);
  input.focus();
  await frame();
  await type('X');
  eq(take(), [['selection', 1, 3], ['change', 'hXlo', 2, 88], ['selection', 2, 2]]);
  await key('ctrl+a');
  await key('backspace');
  eq(take().filter(([name]) => name === 'change'), [['change', '', 0, 8]]);
});

test('what is copied is pasted, in the order of the keys', async () => {
  const { root } = await page();
  const { input, take } = field('width:200px', { value: 'hXlo' }, ['change']);
  root.appendChild(input);
  input.focus();
  await frame();
  await key('ctrl+a', 'ctrl+c', 'end', 'ctrl+v');
  eq(take(), [['change', 'hXlohXlo', 8, 0]]);
  // Passwords stay where they are.
  const secret = field('width:200px', { value: 'bc', password: true }, []);
  root.appendChild(secret.input);
  secret.input.focus();
  await frame();
  await key('ctrl+a', 'ctrl+c', 'ctrl+v');
  input.focus();
  await frame();
  await key('ctrl+a', 'ctrl+v');
  eq(take(), [['change', 'hXlo', 4, 0]]);
});

test('a line is as high as it says, and letters that are higher are whole', async () => {
  const { root } = await page();
  const letters = (style) => el('input', `font-family:"Noto Sans";font-size:16px;${style}`, root, { value: 'ggg' });
  const fields = [letters('line-height:20px'), letters('margin-top:20px;line-height:normal')];
  await frame();
  eq([await h(fields[0]), await h(fields[1])], [20, 16]);
  // What hangs below the second one, which ends at 56.
  ok([...Array(30).keys()].some((x) => px(x, 57)[0] < 100));
});

test('a password shows a dot for each character', async () => {
  const { root } = await page();
  const [row] = ['a👍', 'bc'].map((value) => {
    const { input } = field('width:200px', { value, password: true }, []);
    root.appendChild(input);
    return input;
  });
  await frame();
  eq(await h(row), 30);
  let dark = 0;
  for (let y = 0; y < 30; y++) {
    for (let x = 0; x < 60; x++) {
      eq(px(x, y), px(x, y + 30));
      if (px(x, y)[0] < 100) dark++;
      if (x >= 40) eq(px(x, y), WHITE);
    }
  }
  ok(dark > 10, `${dark}`);
});

test('a column rests on a row', async () => {
  const { root } = await page();
  const column = el('picker-view-column', 'width:100px;height:250px', null);
  const heard = [];
  column.setIndicatorStyle('height:50px');
  column.onChangeEvent((row) => heard.push(row));
  for (let i = 0; i < 10; i++) column.appendChild(el('view', `background-color:rgb(${i * 20},0,0)`, null));
  root.appendChild(column);
  await frame();
  eq(px(50, 125), [0, 0, 0]);
  await drag([50, 125], [50, 65]);
  await until(() => heard.length > 0, () => 'no change');
  eq(heard, [1]);
  await frame();
  eq([px(50, 99), px(50, 101), px(50, 149), px(50, 151)], [[0, 0, 0], [20, 0, 0], [20, 0, 0], [40, 0, 0]]);
});

test('fields of many lines grow with their text', async () => {
  const { root } = await page();
  const { input, take } = field('width:50px', { maxLines: true, autoHeight: true }, ['line', 'change']);
  root.appendChild(input);
  input.focus();
  await frame();
  eq(await h(input), 30);
  await type('aaaa bbbb cccc');
  await frame();
  eq(await h(input), 90);
  eq(take().filter(([name]) => name === 'line').at(-1), ['line', 90, 180, 3]); // The window is 375 wide.
  input.setAttribute('autoHeight', false);
  await frame();
  await frame();
  eq(await h(input), 60);
  await type('.');
  eq(take()[0], ['change', 'aaaa bbbb cccc.', 15, 46]);
});

test('a field follows its text where that decides its size', async () => {
  const { root } = await page();
  const change = {
    value: (input) => input.setAttribute('value', 'hello'),
    'letter-spacing': (input) => input.updateStyle('letter-spacing:3px'),
    'line-height': (input) => input.updateStyle('line-height:50px'),
  };
  for (const outer of ['margin-left:auto', 'flex-direction:row', 'align-items:center']) {
    for (const inner of ['', 'flex-direction:row']) {
      for (const [name, apply] of Object.entries(change)) {
        const make = () => {
          const { input } = field('', { value: 'abc' }, []);
          el('view', inner, el('view', outer)).appendChild(input);
          return input;
        };
        const [early, late] = [make(), make()];
        apply(early);
        await frame();
        apply(late);
        await frame();
        const [expected, now] = [await rect(early), await rect(late)].map(({ width, height }) => [width, height]);
        eq([outer, inner, name, now], [outer, inner, name, expected]);
        root.removeChild(early.getParentNode().getParentNode());
        root.removeChild(late.getParentNode().getParentNode());
      }
    }
  }
});

test('text begins inside the padding, in the corners is the page', async () => {
  const { root } = await page();
  const { input } = field('width:200px;border-radius:10px;padding:5px 20px;background-color:#eee',
    { value: '■■' }, []);
  root.appendChild(input);
  await frame();
  eq(px(0, 0), WHITE);
  eq(px(19, 20), [238, 238, 238]);
  ok(px(30, 20)[0] < 100, `${px(30, 20)}`);
  // Also when the box stays as large as it is.
  input.updateStyle('padding:5px 0 5px 40px');
  await frame();
  eq(px(30, 20), [238, 238, 238]);
  ok(px(50, 20)[0] < 100, `${px(50, 20)}`);
});

test('a field that is hidden hears no keys', async () => {
  const { root } = await page();
  const box = el('view', '', root);
  const { input, take } = field('width:200px', {}, ['change']);
  box.appendChild(input);
  input.focus();
  await frame();
  await type('a');
  box.updateStyle('display:none');
  await frame();
  await type('b');
  box.updateStyle('display:flex');
  await frame();
  await type('c');
  input.focus();
  await frame();
  await type('d');
  eq(take().map(([, value]) => value), ['a', 'ad']);
});

// More of them: ROUNDS=100.
const { ROUNDS = 4 } = process.env, KEYS = 50;

// In a browser keys wait until the script is done. Here they don't, and it comes to the same.
test('people type on while a script corrects what they have typed', async () => {
  const corrections = {
    none: (text) => text,
    capitals: (text) => text.toUpperCase(),
    digits: (text) => text.replace(/[^0-9]/g, ''),
    'at most five': (text) => text.slice(0, 5),
    groups: (text) => text.replaceAll(' ', '').replace(/(.{4})(?=.)/gu, '$1 '),
    pictures: (text) => text.replaceAll('a', '👍'),
  };
  for (let round = 1; round <= 4 * ROUNDS; round++) {
    const { below, chance, pick } = randomChoices(round);
    const { root } = await page();
    const name = pick(...Object.keys(corrections)), correct = corrections[name];
    const limit = pick(6, 100);
    const keys = Array.from({ length: 15 }, () => pick('a', 'b', '1', '2', '1', '2', 'backspace', 'enter'));
    const left = [...keys];
    const work = () => {
      for (const some of left.splice(0, below(4))) some.length > 1 ? press(some) : shell.dispatchCharEvent(1, some.charCodeAt());
      const end = Date.now() + below(10);
      busyUntil(() => Date.now() > end);
    };
    const { input } = field('width:300px', { maxLength: limit, confirmHold: true }, []);
    const sent = [];
    let at_work = true;
    input.onKeyboardValueChange((text) => {
      if (!at_work) return;
      work();
      input.setAttribute('value', correct(text));
    });
    input.onKeyboardConfirm((text) => { // As a chat does.
      work();
      sent.push(text);
      input.setAttribute('value', '');
    });
    const { input: other, take } = field('width:300px', {}, ['change']);
    root.appendChild(input);
    root.appendChild(other);
    input.focus();
    await frame();
    while (left.length > 0) {
      work();
      await frame();
    }
    await frame();
    await frame();

    const model = new TypingModel({ limit }), expected = [];
    for (const one of keys) {
      const before = model.text;
      if (one === 'enter') {
        expected.push(before);
        if (before) model.write('');
      } else {
        one.length > 1 ? model.press(one) : model.type(one);
        if (model.text !== before && correct(model.text) !== model.text) model.write(correct(model.text));
      }
    }
    // What is really in the field comes by the clipboard.
    at_work = false;
    await type('.');
    await key('ctrl+a', 'ctrl+c');
    other.focus();
    await frame();
    await key('ctrl+v');
    model.type('.');
    eq([sent, take().at(-1)?.[1], name, limit, keys], [expected, model.text, name, limit, keys]);
  }
});

test(`${ROUNDS * KEYS} random keys`, async () => {
  for (let round = 1; round <= ROUNDS; round++) {
    const { below, chance, pick } = randomChoices(round);
    const { root } = await page();
    const maxLines = chance(0.5), limit = 20 + below(60), width = 180;
    // Those of many lines are all 20 wide.
    const letters = maxLines ? ['我', '一', '𠮷'] : ['a', 'M', ' ', '1', 'e\u0301', 'א', 'ב', '👍'];
    const make = (left, value) => {
      const one = field(`position:absolute;left:${left}px;width:${width}px`,
        { maxLines, autoHeight: maxLines, maxLength: limit, value }, ['change', 'selection']);
      root.appendChild(one.input);
      return one;
    };
    const { input, take } = make(0, '');
    const model = new TypingModel({ columns: maxLines ? width / 20 : Infinity, limit });
    const now = { text: '', selection: [0, 0] }, trace = [];
    const check = () => {
      for (const [name, ...values] of take()) {
        if (name === 'change') now.text = values[0];
        else now.selection = values;
      }
      const { text, selection } = model;
      eq({ ...now, round, trace }, { text, selection, round, trace });
    };
    input.focus();
    await frame();

    for (let left = KEYS; left > 0;) {
      const burst = 1 + below(5);
      left -= burst;
      if (chance(0.1)) {
        const cursor = below(model.text.length + 1);
        trace.push(cursor);
        input.setAttribute('cursor', cursor);
        model.place(cursor);
        await frame();
      } else if (chance(0.1)) {
        now.text = Array.from({ length: burst }, () => pick(...letters)).join('');
        trace.push(`value ${now.text}`);
        input.setAttribute('value', now.text);
        if (now.text !== model.text) model.write(now.text);
        await frame();
      } else if (chance(0.5)) {
        const text = Array.from({ length: burst }, () => pick(...letters)).join('');
        trace.push(`type ${text}`);
        for (const letter of text) model.type(letter);
        await type(text);
      } else {
        const keys = Array.from({ length: burst }, () => {
          const clipboard = pick('ctrl+a', 'ctrl+c', 'ctrl+x', ...model.clipboard ? ['ctrl+v'] : []);
          const name = chance(0.2) ? clipboard : pick('', '', 'shift+') + pick('', '', 'ctrl+') + pick(
            'left', 'left', 'right', 'right', 'up', 'down', 'home', 'end', 'backspace', 'delete',
            ...maxLines ? ['enter'] : []);
          model.press(name);
          return name;
        });
        trace.push(...keys);
        await key(...keys);
      }
      check();
    }

    // The field looks like one that has held this text from the start.
    await key('ctrl+home');
    input.blur();
    const fresh = make(width, model.text).input;
    await frame();
    const [edited, expected] = [await rect(input), await rect(fresh)];
    eq([edited.height, round, trace], [expected.height, round, trace]);
    for (let y = 0; y < Math.min(edited.height, 600); y++) {
      for (let x = 0; x < width; x++) eq([px(x, y), x, y, round, trace], [px(x + width, y), x, y, round, trace]);
    }
  }
});

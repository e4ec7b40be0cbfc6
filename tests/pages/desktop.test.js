// Windows that are seen, among the other programs of a desktop.
'use strict';
const { spawn } = require('node:child_process');
const path = require('node:path');
const readline = require('node:readline');
const { test, before, after } = require('node:test');
const {
  boot, close, page, el, frame, rest, tap, type, press, key, once, until, busyUntil, sooner_or_later, eq, ok,
} = require('./page.js');
const { run } = require('./host_process.js');

// What it can do stands in its source file.
const stand_in = spawn(path.join(process.env.BIN, 'desktop_stand_in'), { stdio: ['pipe', 'pipe', 'inherit'] });
const answers = readline.createInterface({ input: stand_in.stdout });
const desktop = (command, encoding = 'utf8') => once((done) => {
  answers.once('line', done);
  stand_in.stdin.write(`${command}\n`, encoding);
});
after(() => stand_in.stdin.end());

async function sees(colour, x, y) {
  let seen;
  await until(async () => (seen = await desktop(`look ${x} ${y}`)) === colour, () => `${seen} at ${x}, ${y}`);
}

before(async () => {
  await desktop('copy STRING nothing'); // It manages windows before there is one.
  await boot({ width: 100, height: 150, hidden: false });
});

test('a page at rest is there again when its window was minimised', async () => {
  await page();
  el('view', 'height:150px;background-color:#f00');
  await frame();
  await sees('ff0000', 150, 250);
  await rest();
  await desktop('minimise');
  await rest();
  await desktop('restore');
  await sees('ff0000', 150, 250);
});

// A field with the focus, and what it holds.
async function field() {
  const { root } = await page();
  const input = el('input', 'width:100px;height:20px', null);
  const held = { text: '' };
  input.onKeyboardValueChange((text) => { held.text = text; });
  root.appendChild(input);
  input.focus();
  await frame();
  return held;
}

test('a program that asks for what was copied here and goes takes nobody along', async () => {
  const held = await field();
  await type('tea');
  await key('ctrl+a', 'ctrl+c', 'end');
  await desktop('ask');
  await desktop('minimise');
  await desktop('restore');
  await rest();
  await key('ctrl+v');
  eq(held.text, 'teatea');
});

for (const [format, text, encoding] of [['UTF8_STRING', 'té'], ['UTF8_STRING', 't|é||'], ['STRING', 'té', 'latin1']]) {
  test(`a page goes on while a program takes its time to give ${text} as ${format}`, () => sooner_or_later(async () => {
    const held = await field();
    await desktop(`copy ${format} ${text}`, encoding);
    await type('a');
    await key('ctrl+v');
    await type('b');
    eq(held.text, 'a');
    await desktop('give');
    await until(() => held.text.endsWith('b'), () => `only ${held.text}`, 10e3);
    eq(held.text, 'atéb');
  }));
}

test('a paste goes into its field, also when another one is touched before the text comes', () => sooner_or_later(async () => {
  const held = await field();
  el('input', 'width:100px;height:20px');
  await desktop('copy UTF8_STRING tea');
  await key('ctrl+v');
  await type('a');
  await tap(50, 30);
  await type('b');
  await desktop('give');
  await until(() => held.text !== '', () => 'nothing comes into the field', 10e3);
  await frame();
  eq(held.text, 'teaa');
}));

test('a paste comes, however long scripts are busy meanwhile', async () => {
  const held = await field();
  await desktop('copy UTF8_STRING t|ea||'); // Only who takes a part gets the next one.
  press('ctrl+v');
  const given = desktop('give');
  busyUntil(() => false, 2500);
  await given;
  await until(() => held.text !== '', () => 'it never comes', 10e3);
  eq(held.text, 'tea');
});

test('nobody waits for programs that never give a text, or half of one', async () => {
  for (const [command, pastes] of [['', 1], ['give', 1], ['', 12]]) { // Not for each of them anew.
    const held = await field();
    await desktop('copy UTF8_STRING t|é');
    for (let i = 0; i < pastes; i++) await key('ctrl+v');
    await type('b');
    await desktop(command);
    await until(() => held.text !== '', () => 'the keys behind it never come', 15e3);
    eq(held.text, 'b');
  }
});

test('a window is seen whole from the start, and its process ends with the display server', async () => {
  close();
  for (const hidden of [true, false, false, false]) {
    const { end, log } = await run(`
      shell.setNotifyWindowReadyCallback(() => say('ready'));
      shell.createWindow(1, process.env.BIN, 100, 150, 2, ${hidden}, null, addon);`, async () => {
      if (!hidden) await sees('ffffff', 190, 290);
      await desktop('disconnect');
    });
    eq(end, 1, log);
    ok(log.includes('The display server has gone.'), log);
  }
});

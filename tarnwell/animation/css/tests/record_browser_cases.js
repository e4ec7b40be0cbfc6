// Writes browser_cases.txt: how a browser gets from one value to another, and what it shows at some
// moment of an animation. The values keep to what the renderer and CSS agree on by intention: colours
// without alpha, filters of the same length, no widths that a browser rounds.
//
//   node record_browser_cases.js [file] [seed]
//
// Needs a Chromium; the environment variable CHROMIUM names another program than `chromium`.
'use strict';
const fs = require('node:fs');
const path = require('node:path');
const { randomChoices, runInBrowser } = require('../../../../scripts/browser_cases.js');

const [file = path.join(__dirname, 'browser_cases.txt'), seed = '1'] = process.argv.slice(2);
const VALUES_OF_EACH = 4, MOMENTS = 200;

const { below, chance, pick } = randomChoices(seed);
const px = () => `${4 * below(25)}px`;
const amount = () => pick(px, () => `${5 * below(21)}%`)();
const color = () => `rgb(${below(256)}, ${below(256)}, ${below(256)})`;
const number = () => String(below(9) / 2);
const offset = () => pick(amount, () => `${pick('left', 'right')} ${amount()}`)();
const shadow = () => `${color()} ${px()} ${px()} ${px()} ${px()}`;
const blur = () => `blur(${px()}) brightness(${number()})`;
const step = () => pick(() => `translate(${px()}, ${px()})`, () => `rotate(${below(360)}deg)`,
  () => `scale(${1 + below(4)}, ${1 + below(4)})`, () => `skewX(${below(45)}deg)`)();

const PROPERTIES = {
  ...Object.fromEntries(['font-size', 'width', 'height', 'min-width', 'min-height', 'max-width', 'max-height',
    'margin-left', 'margin-top', 'margin-right', 'margin-bottom', 'padding-left', 'padding-top',
    'padding-right', 'padding-bottom', 'flex-basis', 'left', 'top', 'right', 'bottom', 'letter-spacing',
    'word-spacing', 'line-height'].map((name) => [name, px])),
  ...Object.fromEntries(['color', 'background-color', 'text-decoration-color', 'border-left-color',
    'border-top-color', 'border-right-color', 'border-bottom-color'].map((name) => [name, color])),
  ...Object.fromEntries(['border-top-left-radius', 'border-top-right-radius', 'border-bottom-left-radius',
    'border-bottom-right-radius'].map((name) => [name, amount])),
  'flex-grow': number, 'flex-shrink': number, 'opacity': () => String(below(11) / 10),
  'background-size': () => `${amount()} ${amount()}`,
  'background-position-x': offset, 'background-position-y': () => offset().replace('left', 'top').replace('right', 'bottom'),
  'box-shadow': () => pick('none', shadow(), `${shadow()}, ${shadow()}`),
  'filter': blur, 'backdrop-filter': blur,
  'transform-origin': () => `${px()} ${px()}`,
  'transform': () => pick('none', step(), `${step()} ${step()}`, `${step()} ${step()} ${step()}`),
};

const values = Object.entries(PROPERTIES).flatMap(([name, value]) =>
  Array.from({ length: VALUES_OF_EACH }, () => ({ name, from: value(), to: value(), at: (1 + below(19)) / 20 })));
const time = () => below(9) / 4;
const moments = Array.from({ length: MOMENTS }, () => ({
  animation: [`${time()}s`, `${chance(0.3) ? -time() : time()}s`,
    pick('linear', 'ease-in', `steps(${1 + below(4)}, ${pick('start', 'end')})`, 'cubic-bezier(.3, -.5, .6, 1.5)'),
    pick('0', '0.5', '1', '2', '2.5', 'infinite'), pick('normal', 'reverse', 'alternate', 'alternate-reverse'),
    pick('none', 'forwards', 'backwards', 'both')].join(' '),
  at: time() + time(),
}));

// This function runs in the browser, on its own.
function ask(values, moments) {
  const element = () => {
    const made = document.body.appendChild(document.createElement('div'));
    made.style = 'position:absolute;opacity:.5;border:1px solid;font-size:16px';
    return made;
  };
  const shown = values.map(({ name, from, to, at }) => {
    const key = name.replace(/-./g, ([, letter]) => letter.toUpperCase());
    const moving = element();
    const animation = moving.animate([{ [key]: from }, { [key]: to }], { duration: 1000, fill: 'both' });
    animation.pause();
    animation.currentTime = at * 1000;
    return getComputedStyle(moving)[key];
  });
  const opacities = moments.map(({ animation, at }) => {
    const moving = element();
    moving.style.animation = `op ${animation}`;
    const [running] = moving.getAnimations();
    if (running) {
      running.pause();
      running.currentTime = at * 1000;
    }
    return getComputedStyle(moving).opacity;
  });
  document.documentElement.textContent = JSON.stringify([shown, opacities]);
}

const dom = runInBrowser(`<!doctype html><style>@keyframes op { from { opacity: .1 } to { opacity: .9 } }</style><body>
  <script>(${ask})(${JSON.stringify(values)},${JSON.stringify(moments)})</script>`);
const [shown, opacities] = JSON.parse(dom.match(/\[\[[^]*\]\]/)[0]);
const lines = [
  '# Written by record_browser_cases.js. Property, from, to, at this part of the way; what is shown then.',
  ...values.map(({ name, from, to, at }, i) => [name, from, to, at, shown[i]].join('\t')),
  '# An animation from .1 to .9, at this time in seconds; the opacity that is shown then.',
  ...moments.map(({ animation, at }, i) => ['animation', animation, at, opacities[i]].join('\t')),
];
fs.writeFileSync(file, `${lines.join('\n')}\n`);

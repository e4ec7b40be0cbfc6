// Texts with their white space, lines and fonts; images from everywhere.
'use strict';
const fs = require('node:fs');
const path = require('node:path');
const { test, before } = require('node:test');
const { setTimeout: sleep } = require('node:timers/promises');
const { boot, page, el, t, frame, px, rect, h, once, until, eq, ok, RED, BLUE, WHITE } = require('./page.js');

// 100 by 50, the left half red, the right one blue.
const BYTES = fs.readFileSync(path.join(__dirname, 'half.png'));
const URL = `data:image/png;base64,${BYTES.toString('base64')}`;

const events = [];       // [element, name, detail]
const requests = [];     // Of the network, while they are open.
let all_requests = 0, most_requests = 0;
let files = 0;           // Asked of the host.

let frames;              // How many the window has drawn.

before(async () => {
  const { buffer } = await boot({
    width: 375, height: 667,
    prepare: (shell) => {
      shell.setLoadResourceAsyncCallback(({ path, request_id }) => {
        files++;
        setImmediate(() => shell.notifyResourceLoad(request_id, path.endsWith('half.png') ? BYTES : Buffer.alloc(0)));
      });
      shell.setHttpRequestCallback((request) => {
        requests.push(request);
        most_requests = Math.max(most_requests, requests.length);
        // The first nine are answered when all of them are there, and a tenth has had time to come.
        if (++all_requests < 9) return;
        for (const open of all_requests === 9 ? requests : [request]) {
          setTimeout(() => {
            requests.splice(requests.indexOf(open), 1);
            shell.notifyHttpRequestComplete(open.request_id, 0, 200, {}, BYTES);
          }, 30);
        }
      });
    },
  });
  frames = () => buffer.readInt32LE(0);
  TarnwellGlobal.runtime.registerTriggerEventCallback((element, name, detail) => events.push([element, name, detail]));
});

const heard = (element) => events.filter(([of]) => of === element).map(([, name, detail]) => [name, detail]);
const told = (count) => until(() => events.length >= count, () => `only ${events.length} events`);
const fresh = async (id) => {
  events.length = 0;
  return page(id);
};

test('white space, lines, and their limit', async () => {
  await page(1);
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
  await page(12);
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
  await page(39);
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

test('an image from the host; one that is missing', async () => {
  await fresh(2);
  const image = el('image', 'width:100px;height:50px', undefined, { src: 'images/half.png' });
  const missing = el('image', 'width:100px;height:50px', undefined, { src: 'images/none.png' });
  await told(2);
  await frame();
  eq(heard(image), [['load', { width: 100, height: 50 }]]);
  eq(heard(missing), [['error', { errMsg: 'load images/none.png fail' }]]);
  eq([px(1, 1), px(49, 48), px(51, 1), px(99, 49)], [RED, RED, BLUE, BLUE]);
  eq([px(100, 1), px(50, 60)], [WHITE, WHITE]);
});

test('an image whose source comes after it was put into the page', async () => {
  const { root } = await fresh(13);
  const image = el('image', 'width:100px;height:50px');
  image.setAttribute('src', URL);
  await told(1);
  await frame();
  eq([px(1, 1), px(99, 49)], [RED, BLUE]);
  // Out of the page and back, with another one.
  root.removeChild(image);
  await frame();
  image.setAttribute('src', 'images/none.png');
  root.appendChild(image);
  await told(2);
  eq(heard(image)[1], ['error', { errMsg: 'load images/none.png fail' }]);
});

test('rows that a list brings show images that are known already', async () => {
  const { root } = await fresh(14);
  const list = el('scrollview', 'height:100px', root, { scrollY: true, type: 'list' });
  for (let i = 0; i < 40; i++) {
    const row = el('view', 'height:50px;flex-direction:row', list);
    el('image', 'width:100px;height:50px', row, { src: URL });
    el('view', `width:100px;height:50px;background-image:url(${URL})`, row);
  }
  await told(1);
  for (const scrollTop of [0, 1500]) {
    list.setAttribute('scrollTop', scrollTop);
    await frame();
    for (const y of [25, 75]) eq([px(10, y), px(90, y), px(110, y), px(190, y)], [RED, BLUE, RED, BLUE]);
  }
});

test('twelve images of the network, nine at a time', async () => {
  await fresh(3);
  for (let i = 0; i < 12; i++) {
    el('image', 'width:100px;height:50px', undefined, { src: `http://host/${i}.png` });
  }
  await told(12);
  await frame();
  eq(most_requests, 9);
  for (let i = 0; i < 12; i++) eq([px(10, 50 * i + 25), px(90, 50 * i + 25)], [RED, BLUE]);
});

test('one URL is loaded once, wherever it is shown', async () => {
  await fresh(4);
  const before = files;
  for (let i = 0; i < 3; i++) el('image', 'width:100px;height:50px', undefined, { src: 'once/half.png' });
  el('view', 'width:100px;height:50px;background-image:url(once/half.png)');
  el('view', 'width:100px;height:50px;background-color:#00f;mask-image:url(once/half.png)');
  await told(3);
  await frame();
  eq(files - before, 1);
  eq(events.map(([, name]) => name), ['load', 'load', 'load']);
  for (let i = 0; i < 4; i++) eq([px(10, 50 * i + 25), px(90, 50 * i + 25)], [RED, BLUE]);
  eq([px(10, 225), px(90, 225)], [BLUE, BLUE]);
});

test('modes fit the picture into the content box', async () => {
  // Left, top, right and bottom in a content box of 80 by 80 that begins at 10, 0.
  const modes = {
    scaleToFill: [0, 0, 80, 80], aspectFit: [0, 20, 80, 60], aspectFill: [0, 0, 80, 80],
    widthFix: [0, 0, 80, 40], center: [0, 15, 80, 65], 'bottom right': [0, 15, 80, 65],
  };
  await fresh(5);
  for (const mode of Object.keys(modes)) {
    el('image', 'width:100px;height:80px;padding:0 10px', undefined, { src: URL, mode });
  }
  await told(6);
  await frame();
  Object.values(modes).forEach(([left, top, right, bottom], i) => {
    const y = 80 * i;
    const middle = y + (top + bottom) / 2;
    eq([px(left + 9, middle), px(left + 11, middle), px(right + 8, middle), px(right + 11, middle)],
      [WHITE, RED, BLUE, WHITE], Object.keys(modes)[i]);
    if (top) eq([px(20, y + top - 2), px(20, y + top + 1)], [WHITE, RED]);
    if (bottom < 80) eq([px(20, y + bottom - 2), px(20, y + bottom + 1)], [RED, WHITE]);
  });
});

test('a picture has the round corners of its box', async () => {
  await fresh(46);
  const round = el('image', 'width:60px;height:60px;border-radius:50%', undefined, { src: URL });
  el('image', 'width:60px;height:60px;border-radius:20px;padding:10px', undefined, { src: URL });
  await told(2);
  await frame();
  eq([px(4, 4), px(2, 30), px(35, 2), px(56, 56)], [WHITE, RED, BLUE, WHITE]);
  eq([px(10, 70), px(10, 90), px(20, 70), px(49, 109)], [WHITE, RED, RED, WHITE]);
  round.updateStyle('border-radius:0');
  await frame();
  eq(px(1, 1), RED);
  round.updateStyle('padding:10px');
  await frame();
  eq([px(1, 1), px(11, 11)], [WHITE, RED]);
});

test('a side that follows the picture', async () => {
  await fresh(6);
  const wide = el('image', 'width:200px', undefined, { src: URL, mode: 'widthFix' });
  const high = el('image', 'height:20px;align-self:flex-start', undefined, { src: URL, mode: 'heightFix' });
  await told(2);
  await frame();
  eq(await h(wide), 100);
  eq(await h(high), 20);
  eq([px(39, 110), px(41, 110)], [BLUE, WHITE]);
  wide.setAttribute('src', '');
  eq(await h(wide), 0);
});

test('backgrounds are placed and repeated without seams', async () => {
  await fresh(7);
  const style = `width:150px;height:60px;background-image:url(${URL});`;
  el('view', `${style}background-repeat:no-repeat;background-size:60px 30px;background-position:right 10px bottom 0`);
  el('view', `${style}background-size:7.5px 7.5px`);
  el('view', `${style}background-color:#0f0;background-size:contain;background-repeat:no-repeat`);
  el('view', `${style}background-repeat:repeat-y;background-size:60px 30px`);
  await until(() => String(px(100, 45)) === String(RED), () => `still ${px(100, 45)}`);
  await frame();
  eq([px(79, 45), px(81, 45), px(139, 45), px(141, 45), px(100, 29)], [WHITE, RED, BLUE, WHITE, WHITE]);
  for (let x = 0; x < 150; x++) {
    for (let y = 60; y < 120; y++) ok(px(x, y)[1] === 0, `the ground shows at ${x}, ${y}: ${px(x, y)}`);
  }
  eq([px(10, 150), px(110, 150), px(130, 150)], [RED, BLUE, [0, 255, 0]]);
  eq([px(0, 190), px(59, 225)], [RED, BLUE]);
});

test('a turned gradient has soft edges, also where it is smaller than its box', async () => {
  await page(46);
  el('view', 'width:100px;height:40px;transform:rotate(5deg);background:linear-gradient(#000,#000) no-repeat 50% 50%/80px 20px');
  await frame();
  const greys = Array.from({ length: 60 }, (_, i) => px(i + 20, 11)[0]).filter((value) => value > 40 && value < 215);
  ok(greys.length > 0);
});

test('no thin lines around round boxes', async () => {
  await page(48);
  el('view', 'position:absolute;left:60px;top:10px;width:40px;height:40px;border-radius:50%;' +
    'background-color:#00f;box-shadow:0 0 0 4px #00f');
  el('view', 'width:40px;height:40px;background-color:#00f;border:4px solid #fff;border-radius:50%');
  await frame();
  eq(px(20, 20), BLUE);
  for (let x = 0; x < 40; x++) {
    for (let y = 0; y < 40; y++) {
      const distance = Math.hypot(x - 20, y - 20);
      if (distance > 18) eq(px(x, y), WHITE);
      if (distance < 22) eq(px(x + 60, y + 10), BLUE);
    }
  }
});

test('a mask shows what its picture covers, and nothing without one', async () => {
  await fresh(8);
  const box = 'width:60px;height:60px;background-color:#f00;';
  const tile = `mask-image:url(${URL});mask-size:20px 10px;mask-repeat:no-repeat`;
  const masked = el('view', box + tile);
  el('view', 'position:absolute;left:70px;width:10px;height:10px;background-color:#00f', masked);
  const missing = el('view', `${box}mask-image:url(images/none.png)`);
  await until(() => String(px(5, 5)) === String(RED), () => `still ${px(5, 5)}`);
  await frame();
  eq([px(5, 5), px(25, 5), px(5, 15), px(75, 5), px(30, 90)], [RED, WHITE, WHITE, WHITE, WHITE]);
  missing.updateStyle('mask-image:none');
  masked.updateStyle('width:90px;mask-repeat:repeat');
  await frame();
  eq([px(75, 5), px(85, 5), px(30, 90)], [BLUE, RED, RED]);
});

test('a font from a stylesheet', async () => {
  const { ctx } = await page(9);
  const font = fs.readFileSync(path.join(__dirname, '../../engine/text/tests/fonts/blocks.woff2'));
  ctx.appendStyleSheet(`@font-face{font-family:Blocks;src:url(data:font/woff2;base64,${font.toString('base64')})}`);
  const row = el('view', 'flex-direction:row');
  const text = t('text', 'ab', 'font-family:Blocks;font-size:20px', row);
  let box;
  await until(() => {
    text.getBoundingClientRect((rect) => { box = rect; }, true);
    return box?.width === 40;
  }, () => `the text is still ${box?.width} wide`);
});

test('an animation shows the same frame everywhere, and stops after its rounds', async () => {
  await fresh(10);
  const gif = `data:image/gif;base64,${fs.readFileSync(path.join(__dirname, 'colours.gif')).toString('base64')}`;
  for (let i = 0; i < 2; i++) el('image', 'width:20px;height:20px', undefined, { src: gif });
  el('view', `width:20px;height:20px;background-image:url(${gif})`);
  await told(2);
  const colours = [];
  // Each is shown for 100 ms; a second without a new one is the end.
  for (let changed = Date.now(); Date.now() - changed < 1000; await new Promise((next) => setTimeout(next, 5))) {
    const [first, second, third] = [px(5, 5), px(5, 25), px(5, 45)].map(String);
    if (first !== second || first !== third) continue; // While the buffer is being written.
    if (first === colours.at(-1)) continue;
    colours.push(first);
    changed = Date.now();
  }
  const round = ['255,0,0', '0,255,0', '0,0,255', '255,255,0'];
  eq(colours.filter((colour) => colour !== '255,255,255'), [...round, ...round]);
});

test('an SVG is sharp in every size, whatever its name says', async () => {
  await fresh(11);
  const svg = '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 4 4"><path fill="red" d="M0 0h2v4h-2z"/></svg>';
  const url = `data:image/svg+xml,${encodeURIComponent(svg)}`;
  el('image', 'width:100px;height:100px', undefined, { src: url });
  el('image', 'width:40px;height:40px', undefined, { src: url });
  await told(2);
  await until(() => String(px(49, 50)) === String(RED) && String(px(50, 50)) === String(WHITE) &&
      String(px(19, 120)) === String(RED) && String(px(20, 120)) === String(WHITE),
  () => `soft edges: ${[px(49, 50), px(50, 50), px(19, 120), px(20, 120)].join(' | ')}`);
  // Then nothing is drawn any more.
  await frame();
  await sleep(100);
  const drawn = frames();
  await sleep(200);
  eq(frames(), drawn);
});

test('nonsense is an error and harms nobody', async () => {
  await fresh(12);
  const header = Buffer.from(BYTES); // 65,536 by 65,536 pixels, it says.
  header.writeUInt32BE(65536, 16);
  header.writeUInt32BE(65536, 20);
  const crc = require('node:zlib').crc32?.(header.subarray(12, 29));
  if (crc !== undefined) header.writeUInt32BE(crc, 29);
  let nested = '<rect width="9" height="9" fill="red"/>';
  for (let i = 0; i < 30; i++) {
    nested = `<mask id="m${i}">${nested}</mask><g mask="url(#m${i})"><rect width="9" height="9" mask="url(#m${i})"/></g>`;
  }
  const bad = [
    `data:image/png;base64,${header.toString('base64')}`, 'data:image/png;base64,AAAA', 'data:image/png;base64,*', 'data:',
    `data:image/svg+xml,${encodeURIComponent(`<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9">${nested}</svg>`)}`,
  ];
  for (const src of bad) el('image', 'width:100px;height:20px', undefined, { src });
  const good = el('image', 'width:100px;height:50px', undefined, { src: URL });
  await told(bad.length + 1);
  await frame();
  eq(heard(good), [['load', { width: 100, height: 50 }]]);
  eq(events.filter(([, name]) => name === 'error').length, bad.length);
  eq([px(10, 20 * bad.length + 25), px(90, 20 * bad.length + 25)], [RED, BLUE]);
});

test('a part that was taken out of its text', async () => {
  await page(40);
  const text = t('text', 'one ');
  const part = el('span', '', text);
  await frame();
  text.removeChild(part);
  part.setAttribute('maxLines', 2);
  await frame();
  const box = await once((answer) => part.getBoundingClientRect(answer));
  eq([box.width, box.height], [0, 0]);
});

// Whether a part of the window, in points, has a pixel of this colour.
function has(colour, left, top, right, bottom) {
  for (let y = top; y < bottom; y += 0.5) {
    for (let x = left; x < right; x += 0.5) if (String(px(x, y)) === String(colour)) return true;
  }
  return false;
}

// A letter is 10 wide, a line 30 high.
const LETTERS = 'font-family:"Noto Sans Mono CJK SC";font-size:20px;line-height:30px;';

test('a text that has no room runs out at the end of its last line', async () => {
  await page(41);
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
  const { root } = await page(47);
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
  await page(42);
  t('text', 'mm', `${LETTERS}text-shadow:0 30px #f00,0 30px #00f,30px 0 #00f`);
  await frame();
  eq([has([0, 0, 0], 0, 0, 20, 30), has(RED, 0, 30, 20, 60), has(BLUE, 0, 30, 20, 60), has(BLUE, 30, 0, 50, 30)],
    [true, true, false, true]);
});

test('lines through words hold for the spans in them that have none', async () => {
  await page(43);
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

test('a background may begin before its box', async () => {
  await page(44);
  el('view', `width:30px;height:10px;background:url(${URL}) no-repeat;background-size:20px 10px;` +
    'background-position:-100% 0');
  await until(() => String(px(5, 5)) === String(BLUE), () => `still ${px(5, 5)}`);
  eq([px(0, 5), px(9, 5), px(11, 5), px(25, 5)], [BLUE, BLUE, WHITE, WHITE]);
});

test('a gradient lies where its percentages and sums say, also outside of its box', async () => {
  await page(47);
  const stripes = 'width:30px;height:10px;background:linear-gradient(90deg,#f00 50%,#00f 50%) no-repeat';
  for (const place of ['left -50%', 'left calc(100% - 5px)', 'right -50%']) el('view', `${stripes} ${place} top 0/20px 10px`);
  el('view', 'height:10px;background:linear-gradient(#f00,#f00) 1e30px 0/20px 10px');
  await frame();
  const row = (y) => [2, 7, 12, 17, 27].map((x) => px(x, y));
  eq(row(5), [RED, BLUE, BLUE, WHITE, WHITE]);
  eq(row(15), [WHITE, RED, RED, BLUE, WHITE]);
  eq(row(25), [WHITE, WHITE, WHITE, RED, BLUE]);
  eq(px(50, 35), RED);
});

test('stylesheets free the side that follows the picture; a menu asks where it is', async () => {
  const { ctx } = await fresh(45);
  ctx.appendStyleSheet('.p{width:200px;height:20px}' +
    '.__zt_image_width_auto__{width:auto}.__zt_image_height_auto__{height:auto}');
  const row = el('view', 'align-items:flex-start;padding:10px');
  const image = (mode) => {
    const element = el('image', '', row, { src: URL });
    element.setClass('p');
    element.setAttribute('mode', mode); // Adds a class.
    return element;
  };
  const high = image('heightFix'), wide = image('widthFix');
  high.setAttribute('showMenuByLongpress', true);
  eq(high.getImageLoadInfo(), { loaded: false });
  await told(2);
  await frame();
  eq([await rect(high), await rect(wide)].map(({ width, height }) => [width, height]), [[40, 20], [200, 100]]);
  eq(high.getImageLoadInfo(), { loaded: true, actualWidth: 100, actualHeight: 50, x: 10, y: 10, width: 40, height: 20 });
  eq(wide.getImageLoadInfo(), { loaded: true, actualWidth: 100, actualHeight: 50, x: 0, y: 0, width: 0, height: 0 });
  high.setAttribute('mode', 'scaleToFill');
  await frame();
  eq((await rect(high)).width, 200);
});

// Images from everywhere, in all sizes.
'use strict';
const fs = require('node:fs');
const path = require('node:path');
const { test, before } = require('node:test');
const { setTimeout: sleep } = require('node:timers/promises');
const {
  boot, openWindow, page, el, animation, frame, rest, px, shows, comes, rect, h, once, until, busyUntil, sooner_or_later,
  children, eq, ok, RED, BLUE, WHITE,
} = require('./page.js');

// 100 by 50, the left half red, the right one blue.
const BYTES = fs.readFileSync(path.join(__dirname, 'half.png'));
const URL = `data:image/png;base64,${BYTES.toString('base64')}`;

const events = [];       // [element, name, detail]
const requests = [];     // Of the network, while they are open.
let all_requests = 0, most_requests = 0;
let files = 0;           // Asked of the host.
const late = [];         // Those of both that a test answers itself.
let edited = BYTES;      // What a file of that name holds.

let shell;

before(async () => {
  ({ shell } = await boot({
    width: 375, height: 667,
    prepare: (shell) => {
      shell.setLoadResourceAsyncCallback(({ path, request_id }) => {
        files++;
        if (path.startsWith('late/')) return late.push(request_id);
        const bytes = { 'half.png': BYTES, 'edited.png': edited }[path.split('/').at(-1)];
        setImmediate(() => shell.notifyResourceLoad(request_id, bytes ?? Buffer.alloc(0)));
      });
      shell.setHttpRequestCallback((request) => {
        if (request.url.endsWith('late.png')) return late.push(request.request_id);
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
  }));
  TarnwellGlobal.runtime.registerTriggerEventCallback((element, name, detail) => events.push([element, name, detail]));
});

const heard = (element) => events.filter(([of]) => of === element).map(([, name, detail]) => [name, detail]);
const told = (count) => until(() => events.length >= count, () => `only ${events.length} events`);
const fresh = () => {
  events.length = 0;
  return page();
};

test('an image from the host; one that is missing', async () => {
  await fresh();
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
  const { root } = await fresh();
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
  const { root } = await fresh();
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

test('a row between automatic margins is as wide as its height makes it', async () => {
  const { root } = await fresh();
  for (const tag of ['view', 'scrollview']) {
    const image = el('image', 'height:40px;margin:0 auto', el(tag, 'width:300px;height:100px', root), { src: URL, mode: 'heightFix' });
    await told(1);
    await frame();
    const { left, width, height } = await rect(image);
    eq([tag, left, width, height], [tag, 110, 80, 40]);
    events.length = 0;
  }
});

test('twelve images of the network, nine at a time', async () => {
  await fresh();
  for (let i = 0; i < 12; i++) {
    el('image', 'width:100px;height:50px', undefined, { src: `http://host/${i}.png` });
  }
  await told(12);
  await frame();
  eq(most_requests, 9);
  for (let i = 0; i < 12; i++) eq([px(10, 50 * i + 25), px(90, 50 * i + 25)], [RED, BLUE]);
});

test('one URL is loaded once, wherever it is shown', async () => {
  await fresh();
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

test('a file that has changed is read anew for whoever shows it next', async () => {
  await fresh();
  const sources = ['images/edited.png', 'http://host/kept.png'];
  const show = async () => {
    const images = sources.map((src) => el('image', 'width:100px;height:50px', undefined, { src }));
    await until(() => images.every((image) => heard(image).length), () => `${sources} never come`);
    await frame();
  };
  await show();
  const before = all_requests;
  edited = Buffer.from('<svg xmlns="http://www.w3.org/2000/svg" width="100" height="50"><path fill="#00f" d="M0 0h100v50H0z"/></svg>');
  const id = 12345; // Of a page that comes later: this one stays for now.
  shell.notifyAutoReLaunch(1, id, { backgroundColorContent: '#fff' });
  await show();
  eq([px(10, 25), px(10, 75), px(10, 125), px(10, 175), all_requests - before], [RED, RED, BLUE, RED, 0]);
  await page(id, () => {});
});

test('modes fit the picture into the content box', async () => {
  // Left, top, right and bottom in a content box of 80 by 80 that begins at 10, 0.
  const modes = {
    scaleToFill: [0, 0, 80, 80], aspectFit: [0, 20, 80, 60], aspectFill: [0, 0, 80, 80],
    widthFix: [0, 0, 80, 40], center: [0, 15, 80, 65], 'bottom right': [0, 15, 80, 65],
  };
  await fresh();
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
  await fresh();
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

test('a fitted picture lies on whole pixels', async () => {
  await fresh();
  // An odd number of pixels beside it; a height that is none; a padding between pixels.
  const boxes = [['width:100px;height:61.5px', 100], ['width:99px;height:60px', 99], ['width:106.5px;height:72.4px;padding:3.2px', 101]];
  const elements = boxes.flatMap(([style, height]) => {
    const row = el('view', 'flex-direction:row');
    const image = el('image', style, row, { src: URL, mode: 'aspectFit' });
    const background = el('view', style.replace(/padding.*/, 'border:3.2px solid #fff'), row);
    background.updateStyle(`background:url(${URL}) 50%/contain no-repeat`);
    return [[image, height], [background, height]];
  });
  await told(boxes.length);
  await frame();
  for (const [element, height] of elements) {
    const { left, top, width, height: room } = await rect(element);
    const column = Array.from({ length: 2 * room }, (_, i) => px(Math.round(left + width / 4), Math.round(top * 2) / 2 + i / 2));
    eq(column.filter((colour) => ![RED, WHITE].some((pure) => String(pure) === String(colour))), []);
    eq(column.filter(([, green]) => green === 0).length, height);
  }
});

test('a side that follows the picture', async () => {
  await fresh();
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

test('a side goes on following the picture when the image, or its card, moves into a scroll view', async () => {
  const { root } = await fresh();
  const view = el('scrollview', 'height:300px;align-items:flex-start', root, { scrollY: true });
  const card = el('view');
  const wide = el('image', 'width:200px', root, { src: URL, mode: 'widthFix' });
  const high = el('image', 'height:40px;align-self:flex-start', root, { src: URL, mode: 'heightFix' });
  const inner = el('image', 'width:100px', card, { src: URL, mode: 'widthFix' });
  await told(3);
  await frame();
  for (const moved of [wide, high, card]) view.appendChild(moved);
  await frame();
  const sizes = (await Promise.all([wide, high, inner].map(rect))).map(({ width, height }) => [width, height]);
  eq(sizes, [[200, 100], [80, 40], [100, 50]]);
});

test('stylesheets free the side that follows the picture; a menu asks where it is', async () => {
  const { ctx } = await fresh();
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

test('an animation shows the same frame everywhere, and stops after its rounds', () => sooner_or_later(async () => {
  await fresh();
  const gif = animation(1);
  for (let i = 0; i < 2; i++) el('image', 'width:20px;height:20px', undefined, { src: gif });
  el('view', `width:20px;height:20px;background-image:url(${gif})`);
  await told(2);
  const colours = [];
  // A second without a new one is the end.
  for (let changed = Date.now(); Date.now() - changed < 1000; await sleep(5)) {
    const [first, second, third] = [px(5, 5), px(5, 25), px(5, 45)].map(String);
    if (first !== second || first !== third) continue; // While the buffer is being written.
    if (first === colours.at(-1)) continue;
    colours.push(first);
    changed = Date.now();
  }
  const round = ['255,0,0', '0,255,0', '0,0,255', '255,255,0'];
  eq(colours.filter((colour) => colour !== '255,255,255'), [...round, ...round]);
}));

test('an animation that was taken out and put back goes on', async () => {
  const { root } = await fresh();
  const gif = animation(0);
  const both = [el('image', 'width:20px;height:20px', undefined, { src: gif }),
    el('view', `width:20px;height:20px;background-image:url(${gif})`)];
  const bothShow = (colour) => until(() => [10, 30].every((y) => shows(colour, 10, y)), () => `still ${px(10, 10)}`);
  await bothShow(RED);
  for (const element of both) root.removeChild(element);
  await frame();
  for (const element of both) root.appendChild(element);
  for (const colour of [BLUE, RED]) await bothShow(colour);
});

let task = 1000;
test('an animation that has ended plays again on each page', () => sooner_or_later(async () => {
  const gif = animation(1);
  const green = [0, 255, 0];
  const id = ++task;
  const navigate = () => {
    shell.notifyNavigateTo(1, id, id, { backgroundColorContent: '#fff' });
    return id;
  };
  for (const open of [[], [], [id, navigate]]) {
    await page(...open);
    el('image', 'width:20px;height:20px', undefined, { src: gif });
    await until(() => shows(green, 10, 10), () => `page ${open[0]} still shows ${px(10, 10)}`, 5e3);
    // Its frames take less.
    for (let last, changed = Date.now(); Date.now() - changed < 500; await sleep(5)) {
      if (last !== (last = String(px(10, 10)))) changed = Date.now();
    }
  }
  // Rows of a list that come later leave those before them alone.
  el('image', 'width:20px;height:20px', undefined, { src: gif });
  el('image', 'width:20px;height:20px', undefined, { src: animation(1) });
  await until(() => {
    eq(px(10, 10), [255, 255, 0]);
    return shows(BLUE, 10, 50);
  }, () => `another one still shows ${px(10, 50)}`, 5e3);
}));

test('an animation that nobody sees waits', () => sooner_or_later(async () => {
  await fresh();
  const gif = animation(1);
  const view = el('scrollview', 'height:100px', undefined, { scrollY: true });
  el('view', 'height:1000px', view);
  el('image', 'width:20px;height:20px', view, { src: gif });
  el('view', `width:20px;height:20px;background-image:url(${gif})`, view);
  await told(1);
  await sleep(1000); // Its two rounds take 800 ms.
  view.setAttribute('scrollTop', 1000);
  const seen = [new Set(), new Set()];
  await until(() => {
    seen.forEach((colours, i) => colours.add(String(px(10, 70 + 20 * i))));
    return seen.every((colours) => ['0,255,0', '0,0,255', '255,255,0'].every((colour) => colours.has(colour)));
  }, () => `only ${seen.map((colours) => [...colours].join(' '))}`, 5e3);
}));

test('an animation that is enlarged is sharp', async () => {
  await fresh();
  const image = el('image', 'width:6px;height:6px', undefined, { src: animation(0, 96) });
  await told(1);
  await frame();
  image.updateStyle('width:96px;height:96px');
  await comes(BLUE, 1, 1);
  eq(px(8, 8), WHITE);
});

test('where enormous pictures move already, large ones stand still until those have gone', async () => {
  const { root } = await fresh();
  const corner = (src) => el('view', `width:20px;height:20px;background-image:url(${src})`);
  const large = animation(0, 2000);
  const enormous = el('image', 'position:absolute;top:1000px;width:20px;height:20px', root, { src: animation(0, 8000) });
  await told(1);
  const still = corner(large);
  await until(() => shows(RED, 2, 2), () => `the large one shows ${px(2, 2)}`);
  corner(animation(0));
  // Two rounds of the small one.
  for (const colour of [RED, BLUE, RED, BLUE]) {
    await until(() => shows(colour, 2, 22), () => `the small one still shows ${px(2, 22)}`);
    eq(px(2, 2), RED);
  }
  for (const gone of [enormous, still]) root.removeChild(gone);
  await frame();
  corner(large);
  await until(() => shows(BLUE, 2, 22), () => `still ${px(2, 22)}`);
});

test('a picture stays until the next one is there, which then fades in', async () => {
  await fresh();
  const image = el('image', 'width:100px;height:50px', undefined, { src: URL });
  await told(1);
  for (const [name, value] of [['fadeInDuration', 1e6], ['fadeIn', true], ['src', URL], ['src', 'late/half.png']]) {
    image.setAttribute(name, value);
    image.updateStyle(`border-radius:${name.length}px`); // It is painted again.
    await frame();
    eq([name, px(25, 25)], [name, RED]);
  }
  shell.notifyResourceLoad(late.pop(), BYTES);
  await told(3);
  await frame();
  eq(px(25, 25), WHITE);
});

// An image whose picture is shown, but scripts haven't heard of that yet.
async function justShown(src) {
  const image = el('image', 'width:100px;height:50px', undefined, { src });
  await until(() => late.length, () => 'nobody asks for the picture');
  shell.notifyResourceLoad(late.pop(), BYTES);
  busyUntil(() => shows(RED, 25, 25));
  return image;
}

test('an image that is out of the page when its picture comes tells of it when it is back', async () => {
  const { root } = await fresh();
  const image = await justShown('late/once/half.png');
  root.removeChild(image);
  await frame();
  eq(events, []);
  root.appendChild(image);
  await told(1);
  await frame();
  eq(heard(image), [['load', { width: 100, height: 50 }]]);
});

test('pictures that come while their row is out of the page are seen when that is back', async () => {
  const { root } = await fresh();
  const src = 'late/avatar/half.png', size = 'width:100px;height:50px';
  el('image', size, root, { src }); // Stays, and has it loaded.
  const row = el('view');
  el('image', size, row, { src });
  el('view', `${size};background-image:url(${src})`, row);
  await frame();
  root.removeChild(row);
  await frame();
  shell.notifyResourceLoad(late.pop(), BYTES);
  await told(1);
  root.appendChild(row);
  await frame();
  eq([25, 75, 125].map((y) => px(25, y)), [RED, RED, RED]);
});

test('a script that has set another source hears nothing of the one before', async () => {
  await fresh();
  const image = await justShown('late/before/half.png');
  image.setAttribute('src', 'images/none.png');
  await told(1);
  await frame();
  eq(heard(image), [['error', { errMsg: 'load images/none.png fail' }]]);
});

test('an image outlives the window that was the first to show it', async () => {
  await fresh();
  await openWindow(2, (root) => {
    for (const src of ['small/half.png', 'http://host/late.png']) el('image', 'width:10px;height:5px', root, { src });
  });
  await told(1);
  el('image', 'width:100px;height:50px', undefined, { src: 'http://host/late.png' });
  await frame();
  shell.destroyWindow(2);
  el('image', 'width:100px;height:50px', undefined, { src: 'small/half.png' });
  await told(2);
  shell.notifyHttpRequestComplete(late.pop(), 0, 200, {}, BYTES);
  const edges = () => [25, 75].map((y) => [px(48, y), px(51, y)]);
  await until(() => String(edges()) === String([RED, BLUE, RED, BLUE]), () => `still ${edges()}`);
});

test('an SVG is sharp in every size, whatever its name says', async () => {
  await fresh();
  const svg = '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 4 4"><path fill="red" d="M0 0h2v4h-2z"/></svg>';
  const url = `data:image/svg+xml,${encodeURIComponent(svg)}`;
  el('image', 'width:100px;height:100px', undefined, { src: url });
  el('image', 'width:40px;height:40px', undefined, { src: url });
  await told(2);
  const edges = () => [px(49, 50), px(50, 50), px(19, 120), px(20, 120)].join(' | ');
  await until(() => edges() === [RED, WHITE, RED, WHITE].join(' | '), () => `soft edges: ${edges()}`);
  // Then nothing is drawn any more.
  await rest();
});

const filtered = (filter) => `<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9">
  <filter id="f">${filter}</filter><rect width="9" height="9" filter="url(#f)"/></svg>`;

test('nonsense is an error and harms nobody', async () => {
  await fresh();
  const header = Buffer.from(BYTES); // 65,536 by 65,536 pixels, it says.
  header.writeUInt32BE(65536, 16);
  header.writeUInt32BE(65536, 20);
  const crc = require('node:zlib').crc32?.(header.subarray(12, 29));
  if (crc !== undefined) header.writeUInt32BE(crc, 29);
  const bad = [
    `data:image/png;base64,${header.toString('base64')}`, 'data:image/png;base64,AAAA', 'data:image/png;base64,*', 'data:',
    `data:image/svg+xml,${encodeURIComponent(filtered('<feFlood width="0"/><feTile/>'))}`,
  ];
  for (const src of bad) el('image', 'width:100px;height:20px', undefined, { src });
  const good = el('image', 'width:100px;height:50px', undefined, { src: URL });
  await told(bad.length + 1);
  await frame();
  eq(heard(good), [['load', { width: 100, height: 50 }]]);
  eq(events.filter(([, name]) => name === 'error').length, bad.length);
  eq([px(10, 20 * bad.length + 25), px(90, 20 * bad.length + 25)], [RED, BLUE]);
});

test('two processes draw all SVGs, also those that call themselves photos', async () => {
  await fresh();
  for (const type of ['svg+xml', 'png']) {
    for (const size of [10, 20, 30, 40]) {
      const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${size}" height="${size}"/>`;
      el('image', 'width:9px;height:9px', undefined, { src: `data:image/${type},${encodeURIComponent(svg)}` });
    }
  }
  await told(8);
  eq(events.filter(([, name]) => name !== 'load'), []);
  const painters = children().filter((id) => fs.readFileSync(`/proc/${id}/comm`, 'utf8') === 'svg_painter\n');
  ok(painters.length <= 2, `${painters.length} processes`);
});

test('photos come while SVGs take all time', async () => {
  await fresh();
  late.length = 0;
  const endless = Buffer.from(filtered('<feTurbulence baseFrequency=".1" numOctaves="1000000000"/>'));
  const files = [['a.svg', endless], ['b.svg', endless], ['c.svg', endless], ['photo.png', BYTES]];
  const images = files.map(([name]) => el('image', 'width:100px;height:50px', undefined, { src: `late/${name}` }));
  await until(() => late.length === files.length, () => `only ${late.length} are asked for`);
  files.forEach(([, bytes], i) => shell.notifyResourceLoad(late[i], bytes));
  await told(1);
  eq(images.indexOf(events[0][0]), 3);
});

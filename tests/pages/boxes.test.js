// How boxes look: their borders, corners, gradients, shadows and filters, also when they are turned.
'use strict';
const test = require('node:test');
const { boot, page, el, t, frame, px, once, eq, ok, RED, BLUE, WHITE } = require('./page.js');

const BLACK = [0, 0, 0], CYAN = [0, 255, 255];

let buffer;

test.before(async () => ({ buffer } = await boot({ width: 240, height: 240 })));

const BOX = 'position:absolute;left:20px;top:20px;width:200px;height:200px;';
const LOOKS = [
  {
    what: 'a line, its clip and its content keep to the same whole pixels',
    style: 'border:2.2px solid #00f;overflow:hidden',
    content: 'height:100%;background-color:#f00',
    pixels: [[21.5, 100, BLUE], [22, 100, RED], [217.5, 100, RED], [218, 100, BLUE]],
  },
  {
    what: 'a border is as thick in a large corner as elsewhere',
    style: 'border:20px solid #f00;border-radius:0 0 200px 0',
    // 185 and 175 points from the corner's centre
    pixels: [[20 + 131, 20 + 131, RED], [20 + 124, 20 + 124, WHITE]],
  },
  {
    what: 'a large corner cuts content and images where its border ends',
    style: 'border:20px solid #f00;border-radius:0 0 200px 0;overflow:hidden;background-image:linear-gradient(#00f,#00f)',
    content: 'height:100%;background-color:#00f',
    pixels: [[20 + 131, 20 + 131, RED], [20 + 124, 20 + 124, BLUE]],
  },
  {
    what: 'an inner shadow ends where a transparent border begins',
    style: 'border:20px solid rgba(0,0,0,0);border-radius:10px;box-shadow:inset 0 0 0 10px #f00',
    pixels: [[39.5, 100, WHITE], [40, 100, RED]],
  },
  {
    what: 'the colour of a box ends under a round border of several colours',
    style: 'background-color:#f00;border:20px solid #000;border-left-color:#00f;border-radius:100px',
    rows: [{ y: 60, never: ([r, g, b]) => r > g + 30 && r > b + 30 && g > 30 }],
  },
  {
    what: 'each side of a border keeps to its own part of very unequal corners',
    style: 'height:100px;border:solid #00f;border-width:5px 40px;border-left-color:#f00;border-radius:190px 0 0 0 / 100px 0 0 0',
    pixels: [[182, 41, BLUE], [40, 100, RED], [100, 117, BLUE]],
  },
  {
    what: 'sides of one colour meet without a seam',
    style: 'border:20px solid #00f;border-left-color:#f00;border-radius:10px',
    pixels: [[209.5, 209.5, BLUE], [210, 210, BLUE], [210, 29.5, BLUE]],
  },
  {
    what: 'corners may be calculated',
    style: 'background-color:#f00;border-radius:calc(50% - 50px)',
    pixels: [[33, 33, WHITE], [36, 36, RED]],
  },
  {
    what: 'a radius beyond all numbers makes a circle',
    style: 'border-radius:1e38em;box-shadow:0 0 0 10px #f00',
    pixels: [[15, 15, WHITE], [48, 48, RED], [60, 60, WHITE]],
  },
  {
    what: 'corners on their way from points to percent',
    style: 'background-color:#f00;border-radius:10px;animation:corner 10s linear -5s paused',
    sheet: '@keyframes corner { from { border-radius:10px } to { border-radius:50% } }',
    pixels: [[35, 35, WHITE], [37, 37, RED]], // 55 points
  },
  {
    what: 'a gradient may have a calculated size',
    style: 'background-image:linear-gradient(#f00,#f00);background-size:calc(100% - 50px) 10px;background-repeat:no-repeat',
    pixels: [[20, 25, RED], [169, 25, RED], [171, 25, WHITE], [20, 31, WHITE]],
  },
  {
    what: 'a gradient may stand at a calculated place',
    style: 'background-image:radial-gradient(circle at right 50px top 50px,#f00 20%,#fff 20%)',
    pixels: [[170, 70, RED], [130, 70, RED], [125, 70, WHITE], [170, 115, WHITE]], // 42 points
  },
  {
    what: 'around a centre the colours before 0 are not seen',
    style: 'background-image:conic-gradient(#f00 -20%,#00f -5%)',
    pixels: [[121, 30, BLUE], [119, 30, BLUE], [60, 30, BLUE]],
  },
  {
    what: 'nor is there a spot in the middle',
    style: 'background-image:radial-gradient(circle,#f00 -50%,#00f -10%)',
    pixels: [[120, 120, BLUE], [118, 120, BLUE]],
  },
  {
    what: 'a filter that darkens leaves a turned box in its place',
    style: 'filter:brightness(0);background-color:#f00;transform:perspective(106px) rotateY(67deg)',
    pixels: [[120, 120, BLACK]],
  },
  {
    what: 'a turned box filters what is behind it',
    around: 'position:absolute;width:240px;height:240px;background-color:#f00',
    style: 'backdrop-filter:invert(1);transform:perspective(500px) rotateY(60deg)',
    pixels: [[120, 120, CYAN], [25, 120, RED]],
  },
  {
    what: 'a box turned back in a turned one is as narrow as both make it',
    around: `${BOX}left:0;transform:rotateY(60deg)`,
    style: 'background-color:#f00;transform:rotateY(-60deg)',
    pixels: [[110 - 24, 100, RED], [110 + 24, 100, RED], [110 - 27, 100, WHITE], [110 + 27, 100, WHITE]],
  },
  {
    what: 'a box that has flown past the eye is not seen',
    style: 'background-color:#f00;transform:perspective(200px) translateZ(210px)',
    pixels: [[120, 120, WHITE], [5, 5, WHITE]],
  },
  {
    what: 'frosted glass is frosted up to the edge of the window',
    around: 'position:absolute;width:240px;height:240px;background:linear-gradient(90deg,#f00 50%,#fff 50%) 0 0/8px 8px',
    style: 'left:0;top:0;width:240px;backdrop-filter:blur(20px)',
    rows: [{ y: 0, never: ([, green]) => green < 100 || green > 155 }, { y: 100, never: ([, green]) => green < 100 || green > 155 }],
  },
  {
    what: 'the colour of a round box shows nowhere around its image',
    style: 'background-color:#f00;background-image:linear-gradient(#00f,#00f);border-radius:100px',
    rows: [25, 45, 70].map((y) => ({ y, never: ([red, green]) => red > green + 8 })),
  },
  {
    what: 'dashes that one can see through are as dark in the corners as elsewhere',
    style: 'border:20px dashed rgba(0,0,0,0.5)',
    pixels: [[22, 22], [30, 30], [210, 30], [210, 210]].map((at) => [...at, [127, 127, 127]]),
    rows: [22, 30, 38].map((y) => ({ y, never: ([red]) => red < 120 })),
  },
  {
    what: 'what lies behind a border shines through nowhere between its colours',
    around: 'position:absolute;width:240px;height:240px;background-color:#0f0',
    style: 'border:20px solid #00f;border-color:#00f #f00 #000 #f0f',
    rows: [25, 30, 35, 205, 210, 215].map((y) => ({ y, never: ([, green]) => green > 8 && green < 250 })),
  },
  {
    what: 'tiles of a gradient lie side by side',
    style: 'background-image:linear-gradient(90deg,#f00 50%,#00f 50%);background-size:10px 10px',
    pixels: [[22, 22, RED], [24.5, 22, RED], [25, 22, BLUE], [29.5, 22, BLUE], [30, 22, RED], [212, 215, RED], [219, 215, BLUE]],
  },
];

for (const { what, around, style, content, sheet, pixels = [], rows = [] } of LOOKS) {
  test(what, async () => {
    const { ctx, root } = await page();
    if (sheet) ctx.appendStyleSheet(sheet);
    const box = el('view', BOX + style, around ? el('view', around) : undefined);
    if (content) el('view', content, box);
    await frame();
    // The first frame draws no more than what it takes for the new box.
    root.updateStyle('background-color:#fff');
    await frame();
    eq(pixels.map(([x, y]) => [x, y, px(x, y)]), pixels);
    for (const { y, never } of rows) {
      for (let x = 0; x < 240; x += 0.5) ok(!never(px(x, y)), `${px(x, y)} at ${x}, ${y}`);
    }
  });
}

test('what is turned in space looks the same whichever part of it is drawn', async () => {
  const { root } = await page();
  const turned = el('view', `${BOX}transform:perspective(200px) rotateY(40deg)`);
  t('text', 'Tea', 'font-size:60px', turned);
  const inner = el('view', 'position:absolute;top:150px;width:50px;height:20px;background-color:#f00', turned);
  const pane = el('view', 'position:absolute;left:70px;top:40px;width:50px;height:50px');
  const changes = [() => pane.updateStyle('background-color:rgba(0,0,255,0.1)'), () => inner.updateStyle('width:350px')];
  for (const change of changes) {
    await frame();
    change();
    await frame();
    const part = Buffer.from(buffer.subarray(8, -9999)); // without the page's corner
    for (const ground of ['#fefefe', '#fff']) {
      root.updateStyle(`background-color:${ground}`);
      await frame();
    }
    ok(part.every((value, i) => Math.abs(value - buffer[8 + i]) < 20), `${change}`);
  }
});

test('slanting stripes have even edges', async () => {
  await page();
  for (const size of [20, 40, 16.5]) {
    el('view', `width:240px;height:40px;background:linear-gradient(45deg,#f00 25%,#00f 25%,#00f 50%,#f00 50%,#f00 75%,#00f 75%) 0 0/${size}px ${size}px`);
  }
  await frame();
  for (const top of [0, 40, 80]) {
    // Each row is the one above, moved by a pixel.
    for (let y = top + 1; y < top + 16; y += 0.5) {
      for (let x = 1; x < 16; x += 0.5) eq([x, y, px(x, y)], [x, y, px(x - 0.5, y - 0.5)]);
    }
  }
});

test('what is enlarged beyond all numbers takes nothing else from the page', async () => {
  await page();
  const style = 'width:100px;height:100px;transform:scale(1e30)';
  el('view', style, el('view', style));
  el('view', 'position:absolute;left:0;bottom:0;width:50px;height:50px;background-color:#f00');
  await frame();
  eq(px(10, 230), RED);
});

test('a million tiles of a gradient take no more room than one', async () => {
  await page();
  const before = process.memoryUsage().rss;
  el('view', `${BOX}height:5000px;background-image:linear-gradient(90deg,#f00 50%,#00f 50%);background-size:1px 1px`);
  await frame();
  eq([px(100, 100), px(100.5, 100)], [RED, BLUE]);
  const grown = (process.memoryUsage().rss - before) / 2 ** 20;
  ok(grown < 100, `${grown} MB`);
});

// Where cairo cuts a shape into rectangles.
test('a shadow has no seams where its box lies between pixels', async () => {
  for (const transform of ['translate(0,0.25px)', 'scale(1.01)']) {
    await page();
    el('view', `position:absolute;left:60px;top:60px;width:100px;height:100px;box-shadow:0 0 60px #000;transform:${transform}`);
    await frame();
    const column = Array.from({ length: 400 }, (_, i) => px(50, 10 + i / 2)[0]);
    const steps = column.slice(1).map((value, i) => Math.abs(value - column[i]));
    ok(Math.max(...steps) < 12, `${transform}: ${column}`);
  }
});

test('a touch beside a round corner goes to what one sees there', async () => {
  const { ctx } = await page();
  const behind = el('view', BOX);
  for (const tag of ['view', 'input', 'swiper', 'scrollview']) {
    for (const overflow of ['visible', 'hidden']) {
      const box = el(tag, `width:200px;height:200px;background-color:#f00;border-radius:100px;overflow:${overflow}`, behind);
      await frame();
      const touched = (x, y) => once((answer) => ctx.getNodeFromPoint(x, y, answer));
      ok(await touched(30, 30) === behind && await touched(60, 60) === box, `${tag}, ${overflow}`);
      behind.removeChild(box);
    }
  }
});

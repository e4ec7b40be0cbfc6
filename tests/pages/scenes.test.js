// Random boxes, turned in space, filtered and masked. Only what has changed is drawn anew; it has to look
// as if the whole page had been. Many more of them: ROUNDS=3000 SEED=1.
'use strict';
const fs = require('node:fs');
const path = require('node:path');
const test = require('node:test');
const { setTimeout: sleep } = require('node:timers/promises');
const { boot, page, el, frame, px, comes, ok, RED } = require('./page.js');
const { randomChoices } = require('../../scripts/browser_cases.js');

const SIZE = 160, WIDTH = 2 * SIZE; // points, pixels
const MASK = `url(data:image/png;base64,${fs.readFileSync(path.join(__dirname, 'half.png')).toString('base64')})`;
// Cairo covers the edges of shapes in 15 steps. Where an edge leaves the part that is drawn, it may come out a
// step higher or lower, and two steps where a clip has the same edge.
const TWO_STEPS = 38; // of 255, rounded
const EDITS = 4, SCENES_OF_A_PAGE = 50;
const LONGEST_REST = 10e3; // Milliseconds until a difference is one.
const { ROUNDS = 10, SEED = 1, PICTURES } = process.env;
const { below, chance, pick } = randomChoices(SEED);

const colour = () => `rgba(${below(256)},${below(256)},${below(256)},${pick(1, 1, 1, 0.5)})`;
const angle = () => `${below(141) - 70}deg`;
const part = (whole) => `${(below(whole * 10) / 10).toFixed(1)}px`;

const turn = () => pick(
  () => `perspective(${80 + below(300)}px) rotateY(${angle()})`,
  () => `perspective(${80 + below(300)}px) rotateX(${angle()}) rotateZ(${angle()})`,
  () => `perspective(200px) rotate3d(1,${below(9)},2,${angle()}) translateZ(${below(40)}px)`,
  () => `rotateY(${angle()}) rotateX(${angle()})`,
  () => `rotate(${angle()})`,
  () => `translate(${part(20)},${part(20)}) scale(${0.5 + below(10) / 10})`,
)();
const filter = () => pick(
  () => `blur(${part(pick(2, 30))})`, () => `brightness(0.${below(9)})`, () => 'invert(1)', () => 'grayscale(1)',
  () => `hue-rotate(${angle()})`, () => 'opacity(0.5)')();
const gradient = () => pick(
  () => `linear-gradient(${angle()},${colour()},${colour()})`,
  () => `radial-gradient(circle,${colour()} 20%,${colour()})`,
  () => `conic-gradient(${colour()},${colour()})`)();

const style = () => [
  'position:absolute', `left:${part(100)}`, `top:${part(100)}`, `width:${part(90)}`, `height:${part(90)}`,
  `background-color:${colour()}`,
  ...chance(0.5) ? [`transform:${turn()}`] : [],
  ...chance(0.25) ? [`filter:${filter()}`] : [],
  ...chance(0.15) ? [`backdrop-filter:${filter()}`] : [],
  ...chance(0.15) ? [`mask-image:${MASK}`, `mask-size:${20 + below(60)}px`] : [],
  ...chance(0.2) ? [`opacity:0.${1 + below(9)}`] : [],
  ...chance(0.3) ? [`border:${part(8)} solid ${colour()}`] : [],
  ...chance(0.3) ? [`border-radius:${part(50)} ${part(50)}`] : [],
  ...chance(0.3) ? [`box-shadow:${pick('', 'inset ')}${part(9)} ${part(9)} ${part(pick(9, 60))} ${colour()}`] : [],
  ...chance(0.3) ? [`background-image:${gradient()}`, ...chance(0.4) ? [`background-size:${part(30)} ${part(30)}`] : []] : [],
  ...chance(0.2) ? ['overflow:hidden'] : [],
].join(';');

const scene = (depth = 0) => Array.from({ length: 1 + below(depth ? 3 : 4) }, () => ({
  styles: [style()], text: chance(0.3), children: depth < 2 && chance(0.4) ? scene(depth + 1) : [],
}));

let shown;
// Each box in its first style, or -1: in its last one.
function build(boxes, parent, which = 0) {
  for (const box of boxes) {
    box.element = el('view', box.styles.at(which), parent);
    if (box.text) el('text', 'color:#000', box.element).appendChild(shown.ctx.createTextNode('Tea'));
    build(box.children, box.element, which);
  }
}
const all = (boxes) => boxes.flatMap((box) => [box, ...all(box.children)]);
const save = (name, pixels) => fs.writeFileSync(name, Buffer.concat([
  Buffer.from(`P6 ${WIDTH} ${pixels.length / WIDTH / 4} 255\n`), pixels.filter((_, i) => i % 4 !== 3)]));

test(`${ROUNDS} scenes`, async () => {
  const { buffer } = await boot({ width: SIZE, height: SIZE });
  // Without the line in which the page's corner tells frames apart.
  const picture = () => Buffer.from(buffer.subarray(8, 8 + WIDTH * (WIDTH - 2) * 4));
  const different = [];
  for (let round = 0; round < ROUNDS; round++) {
    if (round % SCENES_OF_A_PAGE === 0) {
      shown = await page();
      // As long as a box has the image of the masks, others have it at once.
      const keeper = el('view', `position:absolute;width:${SIZE}px;height:${SIZE}px;background-color:#f00;mask-image:${MASK}`);
      await comes(RED, 1, 1);
      keeper.updateStyle('visibility:hidden');
    }
    const room = () => el('view', `position:absolute;width:${SIZE}px;height:${SIZE}px`);
    const boxes = scene();
    const edits = Array.from({ length: EDITS }, () => {
      const box = pick(...all(boxes));
      return { box, number: box.styles.push(style()) - 1 };
    });

    let parent = room();
    build(boxes, parent, -1);
    // The ground changes everywhere, so all is drawn.
    for (const ground of ['#fefefe', '#fff']) {
      shown.root.updateStyle(`background-color:${ground}`);
      await frame();
    }
    const fresh = picture();
    shown.root.removeChild(parent);
    await frame();

    parent = room();
    build(boxes, parent);
    await frame();
    for (const { box, number } of edits) {
      box.element.setStyle(box.styles[number]);
      await frame();
    }
    // A box that was moved comes to rest on whole pixels, a moment later.
    let edited, wrong;
    for (const start = Date.now(); Date.now() - start < LONGEST_REST; await sleep(10)) {
      edited = picture();
      wrong = edited.findIndex((value, i) => Math.abs(value - fresh[i]) > TWO_STEPS);
      if (wrong < 0) break;
    }
    if (wrong >= 0) {
      const pixel = Math.floor(wrong / 4);
      const [before, now] = [edited, fresh].map((pixels) => [...pixels.subarray(pixel * 4, pixel * 4 + 3)]);
      different.push(`scene ${round}, pixel ${pixel % WIDTH}, ${Math.floor(pixel / WIDTH)}: ${before}, fresh ${now}`);
      if (PICTURES) {
        save(`${PICTURES}/${round}-edited.ppm`, edited);
        save(`${PICTURES}/${round}-fresh.ppm`, fresh);
        fs.writeFileSync(`${PICTURES}/${round}.json`, JSON.stringify(boxes, ['styles', 'text', 'children'], 1));
      }
    }
    shown.root.removeChild(parent);
  }
  ok(!different.length, different.join('\n'));
});

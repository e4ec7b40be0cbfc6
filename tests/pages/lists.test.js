// Lists, grids and masonries, from scripts to pixels.
'use strict';
const fs = require('node:fs');
const path = require('node:path');
const { test } = require('node:test');
const { setTimeout: sleep } = require('node:timers/promises');
const { boot, page, el, t, frame, rest, px, comes, rect, h, position, once, until, eq, RED } = require('./page');
const { randomChoices } = require('../../scripts/browser_cases.js');

let shell, buffer;
test('a window', async () => {
  ({ shell, buffer } = await boot({ width: 300, height: 600 }));
});

const GREEN = [0, 128, 0];
const scrollTop = async (view) => (await position(view)).scrollTop;
// With the next layout, or as soon as it is mounted.
const laidOut = (element) => once((answer) => element.getBoundingClientRect(answer));
const rows = (parent, count) => Array.from({ length: count }, (_, i) =>
  el('view', `height:50px;background-color:${i % 2 ? '#00f' : '#f00'}`, parent));

// A view of 300 x 200, and what has its rows.
const KINDS = {
  default: { type: 'default' }, list: { type: 'list' },
  listview: { type: 'custom', inner: 'listview' }, gridview: { type: 'custom', inner: 'gridview', crossAxisCount: 1 },
};
function scroller(kind, parent) {
  const { type, inner, ...attributes } = KINDS[kind];
  const view = el('scrollview', 'width:300px;height:200px', parent, { scrollY: true, type });
  return { view, list: inner ? el(inner, '', view, attributes) : view };
}

test('a page that rests goes to a row that nobody has seen yet', async () => {
  const { root } = await page();
  for (const kind of Object.keys(KINDS)) {
    const { view, list } = scroller(kind, null);
    const row = rows(list, 600)[500];
    row.updateStyle('background-color:green');
    root.appendChild(view);
    await comes(RED, 10, 10, kind);
    await rest();
    view.scrollIntoView(row);
    await comes(GREEN, 10, 10, kind);
    let top;
    await until(async () => (top = await scrollTop(view)) === 25000, () => `a ${kind} ends at ${top}`);
    root.removeChild(view);
  }
});

test('far rows tell where they are', async () => {
  const { ctx, root } = await page();
  for (const kind of Object.keys(KINDS)) {
    const { view, list } = scroller(kind, null), all = rows(list, 300);
    root.appendChild(view);
    // Before they are mounted, and after that.
    for (const row of [all[200], all[250]]) {
      const index = all.indexOf(row);
      eq((await once((answer) => row.getBoundingClientRect(answer))).top, index * 50);
      eq((await once((answer) => row.getOffsetPosition(answer))).offsetTop, index * 50);
      eq((await once((answer) => ctx.getComputedStyle(row, answer))).height, 50);
      await rest();
    }
    root.removeChild(view);
  }
});

test('so do rows of lists in far rows', async () => {
  const { root } = await page();
  for (const kind of ['list', 'listview', 'gridview']) {
    const { view, list } = scroller(kind, root), far = rows(list, 100)[80];
    const inner = scroller(kind, far), item = rows(inner.list, 100)[70];
    eq([kind, (await laidOut(item)).top], [kind, 80 * 50 + 70 * 50]);
    inner.view.updateStyle('display:none');
    eq([kind, (await laidOut(rows(inner.list, 1)[0])).height], [kind, 0]);
    root.removeChild(view);
  }
});

test('a view goes to where one sees a row of a list in it', async () => {
  const { root } = await page();
  const { view, list } = scroller('list', root), far = rows(list, 100)[80];
  const inner = scroller('list', far), items = rows(inner.list, 100), [item, hidden] = [items[12], items[90]];
  inner.view.updateStyle('border-top:10px solid red');
  await laidOut(item);
  inner.view.scrollTo({ offset: 580 });
  await frame();
  view.scrollIntoView(item);
  await frame();
  eq([await scrollTop(view), (await rect(item)).top], [80 * 50 + 10 + 20, 0]);
  // One that the inner list has yet to go to.
  view.scrollIntoView(hidden);
  await frame();
  inner.view.scrollIntoView(hidden);
  await frame();
  eq([await scrollTop(view), (await rect(hidden)).top], [80 * 50 + 10, 0]);
});

test('far rows follow what happens to them and their list', async () => {
  const { root } = await page();
  for (const scrollAnchoring of [true, false]) {
    const { view, list } = scroller('list', root), row = rows(list, 100)[80];
    view.setAttribute('scrollAnchoring', scrollAnchoring);
    await frame();
    view.scrollTo({ offset: 10 });
    const size = async () => {
      const { width, height } = await laidOut(row);
      return [width, height];
    };
    eq(await size(), [300, 50]);
    view.updateStyle('width:200px');
    eq(await size(), [200, 50]);
    row.updateStyle('height:80px');
    eq(await size(), [200, 80]);
    view.scrollIntoView(row);
    await frame();
    eq((await rect(row)).top, 0);
    root.removeChild(view);
  }
});

test('questions about a list that is hidden leave no trace in it', async () => {
  const { root } = await page();
  for (const kind of Object.keys(KINDS)) {
    const { view, list } = scroller(kind, root);
    view.updateStyle('display:none');
    // Without any width each letter would have a line of its own.
    const all = Array.from({ length: 60 }, () => t('text', 'some words', '', list));
    await frame();
    for (const row of all) row.getBoundingClientRect(() => {});
    eq((await once((answer) => all[59].getBoundingClientRect(answer))).height, 0);
    view.updateStyle('display:flex');
    // In the same tick, and with the next frame.
    const { width, height } = await rect(all[40]);
    eq([kind, width, height], [kind, 300, 20]);
    eq((await once((answer) => all[50].getBoundingClientRect(answer))).height, 20);
    eq((await position(view)).scrollHeight, 1200);
    root.removeChild(view);
  }
});

test('places are those in the content, however far that is moved', async () => {
  const { root } = await page();
  const place = (element) => once((answer) => element.getOffsetPosition(answer));
  for (const kind of ['default', 'list', 'listview']) {
    const { view, list } = scroller(kind, root), row = rows(list, 30)[7];
    row.updateStyle('margin:10px 0 0 5px');
    await frame();
    view.scrollTo({ offset: 200 });
    await frame();
    eq([kind, await place(row)], [kind, { offsetLeft: 5, offsetTop: 360 }]);
    const inner = el('view', 'margin:3px', row);
    eq(await place(inner), { offsetLeft: 3, offsetTop: 3 });
    root.removeChild(view);
  }
  const swiper = el('swiper', 'width:200px;height:100px', root, { scrollWithAnimation: false, current: 1 });
  const items = [0, 1, 2].map(() => el('swiper-item', '', swiper));
  await frame();
  eq((await Promise.all(items.map(place))).map(({ offsetLeft }) => offsetLeft), [0, 200, 400]);
});

test('scripts hear where rows lie, and when they move, go and come back', async () => {
  const { ctx, root } = await page();
  for (const kind of Object.keys(KINDS)) {
    const { view, list } = scroller(kind, null), [first, , , row, next] = rows(list, 9), told = [];
    row.updateStyle('margin:5px');
    row.setLayoutCallback(({ x, y, width, height }) => told.push([x, y, width, height]));
    root.appendChild(view);
    await frame();
    const { left, top } = await once((answer) => ctx.getComputedStyle(row, answer));
    eq([kind, left, top], [kind, 5, 155]);
    first.updateStyle('height:70px');
    await frame();
    view.scrollTo({ offset: 30 });
    await frame();
    for (const display of ['none', 'flex']) {
      row.updateStyle(`display:${display}`);
      await frame();
    }
    eq([kind, told], [kind, [[5, 155, 290, 50], [5, 175, 290, 50], [0, 0, 0, 0], [5, 175, 290, 50]]]);
    el('view', 'width:100px', root).appendChild(row);
    await frame();
    eq([kind, told.at(-1)], [kind, [5, 5, 90, 50]]);
    list.insertBefore(row, next);
    await frame();
    eq([kind, told.at(-1)], [kind, [5, 175, 290, 50]]);
    root.removeChild(view);
  }
});

test('rows are placed by their style, as in a view', async () => {
  const { root } = await page();
  for (const kind of ['default', 'list', 'listview']) {
    const { view, list } = scroller(kind, root);
    const badge = (style, parent) => el('view', `width:20px;height:10px;background-color:green;${style}`, parent);
    const [, , third] = rows(list, 6);
    third.updateStyle('position:relative;left:5px;top:-3px');
    const placed = [third, badge('position:absolute;left:150px;top:20px', list),
      badge('position:absolute;right:0;bottom:0', list), badge('margin:0 auto', list), badge('margin-left:auto', list),
      badge('align-self:center', list), badge('align-self:flex-end;width:auto;padding-left:30px', list)];
    await frame();
    const boxes = async () => (await Promise.all(placed.map(rect))).map(({ left, top }) => [left, top]);
    eq([kind, await boxes()], [kind, [[5, 97], [150, 20], [280, 190], [140, 300], [280, 310], [140, 320], [270, 330]]]);
    eq([px(155, 25), px(290, 195)], [GREEN, GREEN]);
    eq((await position(view)).scrollHeight, 340);
    // They scroll along, and what one reads stays where it is.
    view.scrollTo({ offset: 30 });
    await frame();
    list.insertBefore(el('view', 'height:40px', null), third);
    await frame();
    eq([await scrollTop(view), (await boxes()).slice(0, 2)], [30, [[5, 107], [150, -10]]]);
    root.removeChild(view);
  }
});

test('rows go to the side where their view wants them', async () => {
  const { root } = await page();
  const card = (style, parent) => el('view', 'width:40px;height:30px', el('view', style, parent));
  for (const kind of ['default', 'list', 'listview']) {
    const { view, list } = scroller(kind, root);
    const cards = ['', 'align-self:stretch', 'aspect-ratio:2', 'align-self:flex-end;aspect-ratio:2']
      .map((style) => card(style, list));
    const boxes = async () => (await Promise.all(cards.map(laidOut))).map(({ left, top }) => [left, top]);
    // Without a word from anybody they are as wide as the view. A list in it has no style.
    eq([kind, await boxes()], [kind, [[0, 0], [0, 30], [0, 60], [240, 210]]]);
    view.updateStyle('align-items:center');
    eq([kind, await boxes()], [kind, kind === 'listview' ? [[0, 0], [0, 30], [0, 60], [240, 210]]
      : [[130, 0], [0, 30], [120, 60], [240, 90]]]);
    // Those of a line would go up or down.
    view.updateStyle('flex-direction:row');
    eq([kind, (await boxes())[0]], [kind, [0, 0]]);
    root.removeChild(view);
  }
});

test('words stand where they stood when one comes back, whatever has been seen meanwhile', async () => {
  const { root } = await page();
  const { view, list } = scroller('list', root);
  view.setAttribute('showScrollbar', false);
  // The words begin between two pixels.
  const all = Array.from({ length: 90 }, (_, i) => {
    const row = el('view', `height:${10.5 + i % 7 * 5}px;justify-content:center`, list);
    t('text', 'one\ntwo', 'flex-shrink:0', row);
    return row;
  });
  const picture = async () => {
    view.scrollIntoView(all[60]);
    await until(async () => await scrollTop(view) > 1400, () => 'it never goes there'); // When all rows are there.
    await frame();
    return Buffer.from(buffer.subarray(8, 8 + 300 * 2 * 200 * 2 * 4));
  };
  await frame();
  const before = await picture();
  for (let top = 1400; top > 0; top -= 200) {
    view.scrollTo({ top });
    await frame();
  }
  eq(before.equals(await picture()), true);
});

test('cards side by side are as high as their words need', async () => {
  const { root } = await page();
  for (const [tag, attributes] of [['view'], ['scrollview', { scrollX: true }], ['scrollview', { scrollX: true, type: 'list' }]]) {
    const around = el(tag, 'width:300px;height:200px;flex-direction:row', root, attributes);
    const card = el('view', 'align-self:center;max-width:100px', around);
    t('text', 'twenty twenty twenty twenty', '', card);
    const { width, height, top } = await laidOut(card);
    eq([tag, width, height, top], [tag, 100, 80, 60]);
    root.removeChild(around);
  }
});

test('an absolute row is seen from the start, though it comes last', async () => {
  const { root } = await page();
  const { view, list } = scroller('list', null);
  rows(list, 500);
  el('view', 'position:absolute;left:0;top:0;width:20px;height:20px;background-color:green', list);
  root.appendChild(view);
  await comes(GREEN, 10, 10);
});

test('a far row becomes absolute, and a row again', async () => {
  const { root } = await page();
  const { view, list } = scroller('list', root), row = rows(list, 200)[150];
  await laidOut(row);
  row.updateStyle('position:absolute;left:0;top:0;width:20px;background-color:green');
  await comes(GREEN, 10, 10);
  row.updateStyle('position:relative');
  await frame();
  eq(px(10, 10), RED);
  eq((await position(view)).scrollHeight, 10000);
  // One that was absolute before it came there.
  const badge = el('view', 'position:absolute;left:0;top:0;width:20px;height:20px;background-color:green', el('view', '', root));
  await frame();
  list.insertBefore(badge, row);
  await frame();
  eq(px(10, 10), GREEN);
});

test('absolute rows make a list no shorter, and room for other rows makes far ones no longer', async () => {
  const { root } = await page();
  const { view, list } = scroller('list', root);
  for (let i = 0; i < 3; i++) el('view', 'position:absolute;width:9px;height:9px', list);
  const [first] = rows(list, 200);
  await frame();
  eq((await position(view)).scrollHeight, 10000);
  list.insertBefore(el('view', 'height:250px', null), first);
  await frame();
  eq((await position(view)).scrollHeight, 10250);
});

test('an absolute row lies in the view, wherever its list begins', async () => {
  const { root } = await page();
  const badge = (list) => el('view', 'position:absolute;left:20px;bottom:0;width:9px;height:10px', list);
  const attributes = { scrollY: true, padding: [30, 0, 0, 15] };
  const plain = el('scrollview', 'width:300px;height:200px', root, attributes);
  const list = el('scrollview', 'width:300px;height:200px;padding:12px', root, { ...attributes, type: 'list' });
  const custom = el('scrollview', 'width:300px;height:200px', root, { ...attributes, type: 'custom' });
  rows(custom, 1);
  const badges = [plain, list, el('listview', '', custom)].map((parent) => {
    rows(parent, 9);
    return badge(parent);
  });
  eq((await Promise.all(badges.map(laidOut))).map(({ left, top }) => [left, top]), [[20, 190], [20, 390], [20, 590]]);
  custom.setAttribute('reverse', true);
  await frame();
  eq((await rect(badges[2])).top, 590);
});

test('what follows a list stands behind its rows, whatever else lies in it', async () => {
  const { root } = await page();
  const view = el('scrollview', 'width:300px;height:200px', root, { scrollY: true, type: 'custom' });
  const badge = (list) => el('view', 'position:absolute;top:150px;width:9px;height:90px', list);
  const grid = el('gridview', '', view, { crossAxisCount: 2, mainAxisGap: 30 });
  const list = el('listview', '', view), below = el('listview', '', view);
  rows(list, 1);
  const badges = [grid, list].map(badge);
  eq((await laidOut(rows(below, 1)[0])).top, 50);
  const height = async () => (await position(view)).scrollHeight;
  eq(await height(), 240);
  for (const each of badges) each.updateStyle('display:none');
  await frame();
  eq(await height(), 200);
});

test('a view that scrolls both ways reaches to the end of its widest row', async () => {
  const { root } = await page();
  for (const kind of Object.keys(KINDS)) {
    for (const style of ['position:absolute;left:400px;width:20px;height:9px', 'width:420px;height:9px']) {
      const { view, list } = scroller(kind, root);
      view.setAttribute('scrollX', true);
      rows(list, 2);
      await laidOut(el('view', style, list));
      eq([kind, style, (await position(view)).scrollWidth], [kind, style, 420]);
      root.removeChild(view);
    }
  }
});

test('absolute boxes in the items of a builder lie in their item', async () => {
  const { root } = await page();
  for (const reverse of [false, true]) {
    const view = el('scrollview', 'width:300px;height:200px', root, { scrollY: true, type: 'custom', reverse });
    const list = el('gridbuilder', '', view, { childCount: 2, crossAxisCount: 2 });
    const badges = [0, 1].map((index) => {
      const item = el('gridbuilderitem', '', list, { index });
      el('view', 'height:60px', item);
      return el('view', 'position:absolute;right:5px;bottom:5px;width:10px;height:10px', item);
    });
    await frame();
    const top = (reverse ? 140 : 0) + 45;
    eq((await Promise.all(badges.map(rect))).map((box) => [box.left, box.top]), [[135, top], [285, top]]);
    root.removeChild(view);
  }
});

test('a grid has no gap where a child is absolute or hidden', async () => {
  const { root } = await page();
  const view = el('scrollview', 'width:300px;height:200px', root, { scrollY: true, type: 'custom' });
  const grid = el('gridview', '', view, { crossAxisCount: 2, mainAxisGap: 10 });
  const cells = rows(grid, 3);
  for (const style of ['position:absolute', 'display:none']) {
    grid.insertBefore(el('view', `width:9px;height:9px;${style}`, null), cells[1]);
  }
  await frame();
  eq((await Promise.all(cells.map(rect))).map(({ left, top }) => [left, top]), [[0, 0], [150, 0], [0, 60]]);
  const far = rows(grid, 200);
  far[100].updateStyle('display:none');
  eq((await laidOut(far[101])).left, 150);
});

test('cards of a masonry spread over its columns, however they came', async () => {
  const { root } = await page();
  const columns = async (cards) => (await Promise.all(cards.map(rect))).map(({ left }) => left / 100);
  const masonry = () => {
    const view = el('scrollview', 'width:300px;height:600px', root, { scrollY: true, type: 'custom' });
    return [view, el('gridview', '', view, { type: 'masonry', crossAxisCount: 3 })];
  };
  const card = (parent) => el('view', 'height:50px', parent);

  const [view, grid] = masonry(), cards = [];
  for (let i = 0; i < 6; i++) {
    cards.unshift(card(null));
    grid.insertBefore(cards[0], cards[1]);
    await frame();
  }
  eq(await columns(cards), [0, 1, 2, 0, 1, 2]);
  root.removeChild(view);

  const [next, other] = masonry(), all = Array.from({ length: 12 }, () => card(other));
  await frame();
  const [kept, gone] = [0, 1].map((rest) => all.filter((_, i) => (i % 3 > 0) === (rest > 0)));
  for (const hide of [(each) => each.updateStyle('display:none'), (each) => other.removeChild(each)]) {
    for (const each of gone) hide(each);
    await frame();
    eq(await columns(kept), [0, 1, 2, 0]);
  }
  root.removeChild(next);

  // All get other content at once, and then pictures, one after the other.
  const [shown, third] = masonry(), news = Array.from({ length: 9 }, () => card(third));
  await frame();
  eq(await columns(news), [0, 1, 2, 0, 1, 2, 0, 1, 2]);
  for (const [i, each] of news.entries()) each.updateStyle(`height:${i % 3 ? 20 : 120}px`);
  await frame();
  const spread = [0, 1, 2, 1, 2, 2, 2, 0, 0];
  eq(await columns(news), spread);
  for (const each of news.slice(0, 3)) {
    each.updateStyle('height:300px');
    await frame();
  }
  eq(await columns(news), spread);
  root.removeChild(shown);

  // So they do further down, where one comes only later.
  const [long, last] = masonry(), many = Array.from({ length: 120 }, () => card(last));
  const goThrough = async () => {
    for (let top = 0; top <= 2000; top += 200) {
      long.scrollTo({ top });
      await frame();
    }
  };
  await goThrough();
  long.scrollTo({ top: 0 });
  await frame();
  for (const [i, each] of many.entries()) each.updateStyle(`height:${i % 3 ? 20 : 120}px`);
  await frame();
  await goThrough();
  const ends = [0, 0, 0];
  for (const { left, bottom } of await Promise.all(many.map(rect))) ends[left / 100] = Math.max(ends[left / 100], bottom);
  eq([Math.max(...ends) - Math.min(...ends) <= 120, ends], [true, ends]);
  root.removeChild(long);

  // Empty ones leave the others where they are, and choose once they have got a height.
  const [half, fourth] = masonry();
  for (let i = 0; i < 7; i++) card(fourth);
  const empty = [0, 1].map(() => el('view', '', fourth)), behind = card(fourth);
  await frame();
  eq(await columns([behind]), [1]);
  for (const each of empty) each.setStyle('height:50px');
  await frame();
  eq(await columns(empty), [1, 2]);
  root.removeChild(half);

  // Pictures that are loaded at the end have no height at first: there is nothing, or only a caption.
  const src = `data:image/png;base64,${fs.readFileSync(path.join(__dirname, 'half.png'), 'base64')}`;
  for (const caption of [0, 10]) {
    const [around, fifth] = masonry();
    for (let i = 0; i < 7; i++) card(fifth);
    await frame();
    const captions = Array.from({ length: 6 }, () => el('view', `padding-top:${caption}px`, fifth));
    const pictures = captions.map((each) => el('image', 'width:100%', each, { mode: 'widthFix' }));
    await frame();
    for (const each of pictures) {
      each.setAttribute('src', src);
      await until(async () => await h(each) === 50, () => 'a picture has no height');
    }
    eq(await columns(captions), [1, 2, 0, 1, 2, 0]);
    root.removeChild(around);
  }
});

test('the end of a list below an edge can be reached', async () => {
  const { root } = await page();
  const outer = el('scrollview', 'width:300px;height:400px', root, { scrollY: true, type: 'nested' });
  el('view', 'height:100px', el('nestedscrollheader', '', outer));
  const body = el('nestedscrollbody', '', outer, { offsetTop: 30 });
  const list = el('scrollview', 'height:100%', body, { scrollY: true, type: 'list' });
  const last = rows(list, 20)[19];
  await frame();
  outer.scrollTo({ offset: 1000 });
  list.scrollTo({ offset: 10000 });
  await frame();
  await frame();
  eq((await rect(last)).bottom, 400);
});

test('boxes come to stand where scripts want them beside a list that a view leaves out', async () => {
  const { root } = await page();
  const box = () => el('view', 'height:10px', null);
  for (const how of ['insertBefore', 'replaceChild']) {
    const around = el('view', '', root), list = el('gridview', '', around), last = el('view', 'height:20px', around);
    await frame();
    const first = box();
    around[how](first, list);
    await frame();
    eq([how, (await rect(last)).top - (await rect(first)).top], [how, 10]);
    root.removeChild(around);
  }
});

// Whatever scripts and fingers have done to lists, they look like new ones with the same rows.
test('random steps', async () => {
  const ROUNDS = Number(process.env.ROUNDS ?? 2), EDITS = 400 / 2;
  const places = ['left:0;top:0', 'right:0;top:0', 'left:0;bottom:0', 'right:0;bottom:0'];
  const WINDOW = 1;
  const kindsOf = (round) => [
    // Many pages have a box around all rows.
    round % 4 < 2 ? { type: 'list' } : { type: 'default', inner: 'view' },
    { type: 'custom', inner: 'listview' },
    { type: 'custom', inner: 'gridview', crossAxisCount: 3, mainAxisGap: 5 },
    { type: 'custom', inner: 'gridview', crossAxisCount: 3, masonry: true },
  ];
  const build = (root, round, all) => kindsOf(round).map(({ type, inner, masonry, ...attributes }, i) => {
    // Cards stay where they were seen, so these are all measured at once.
    const view = el('scrollview', `position:absolute;width:150px;height:299px;${places[i]}`, root,
      { scrollY: true, type, showScrollbar: false, ...masonry && { cacheExtent: 5000 } });
    const list = inner ? el(inner, '', view, { ...masonry && { type: 'masonry' }, ...attributes }) : view;
    for (const row of all[i]) list.appendChild(row.element = el('view', row.style, null));
    return { view, list, masonry, rows: all[i] };
  });

  for (let round = 1; round <= ROUNDS; round++) {
    const { below, chance, pick } = randomChoices(round);
    const rests = round % 2 === 0; // Nothing but the lists makes frames.
    const style = () => `height:${10 + below(60)}px;background-color:rgb(${below(256)},${below(256)},99)`;
    const row = (styled = style()) => ({ style: styled, element: el('view', styled, null) });
    const settle = rests ? rest : frame;

    let { root } = await page();
    const lists = build(root, round, [300, 200, 100, 20].map((count) => Array.from({ length: count }, () => ({ style: style() }))));
    for (let i = 0; i < EDITS; i++) {
      const index = below(lists.length), { view, list, masonry, rows } = lists[index], at = below(rows.length);
      const put = (added) => {
        list.insertBefore(added.element, rows[at]?.element);
        rows.splice(at, 0, added);
      };
      const action = pick('add', 'add', 'remove', 'remove', 'move', 'replace', 'style', 'hide', 'scroll', 'swipe');
      if (action === 'add') {
        put(row());
      } else if (action === 'remove' && rows.length > 5) {
        list.removeChild(rows.splice(at, 1)[0].element);
      } else if (action === 'move') {
        const from = pick(...lists);
        if (from.rows.length > 5 && from.list !== list) {
          const [moved] = from.rows.splice(below(from.rows.length), 1);
          from.list.removeChild(moved.element);
          put(moved);
        }
      } else if (action === 'replace') {
        const added = row();
        list.replaceChild(added.element, rows[at].element);
        rows[at] = added;
      } else if ((action === 'style' || action === 'hide') && !masonry) {
        rows[at].style = style() + (action === 'hide' ? ';display:none' : '');
        rows[at].element.setStyle(rows[at].style);
      } else if (action === 'scroll') {
        view.scrollTo({ offset: below(5000) });
      } else if (action === 'swipe') {
        const x = 75 + index % 2 * 150, y = 150 + Math.floor(index / 2) * 300, way = below(80) - 40;
        shell.dispatchTouchStartEvent(WINDOW, x, y);
        for (let move = 1; move <= 3; move++) {
          await sleep(below(8));
          shell.dispatchTouchMoveEvent(WINDOW, x, y + way * move);
        }
        shell.dispatchTouchEndEvent(WINDOW, x, y + way * 3);
      }
      if (chance(0.1)) await (rests ? sleep(below(200)) : frame());
    }

    // The same rows come to the top in both, as soon as all are mounted.
    const shown = lists.map(({ rows }) => below(rows.length));
    const isThere = async (view, row) => {
      const { offsetTop } = await once((answer) => row.getOffsetPosition(answer));
      const { scrollTop, scrollHeight } = await position(view);
      return Math.abs(scrollTop - Math.min(offsetTop, scrollHeight - 299)) < 1;
    };
    const show = async (built) => {
      for (const [i, { view, rows }] of built.entries()) {
        const row = rows[shown[i]].element;
        view.scrollIntoView(row);
        for (let tries = 0; tries < 100 && !await isThere(view, row); tries++) await settle();
      }
      await settle();
      return Buffer.from(buffer.subarray(8, -2 * 300 * 2 * 4)); // without the last row, where frame() changes a corner
    };
    const edited = await show(lists);
    ({ root } = await page());
    const fresh = await show(build(root, round, lists.map(({ rows }) => rows)));
    eq([round, edited.equals(fresh)], [round, true]);
  }
});

// The tea shop's first page, built the way an app's framework does it: elements with classes, styled by
// the app's compiled stylesheets. The answer says where its steppers are.
'use strict';

const TEAS = [
  { name: 'Dragon Well', note: '龙井 · Hangzhou', price: 38, leaf: '#5b8c5a' },
  { name: 'Iron Goddess', note: '铁观音 · Anxi', price: 42, leaf: '#a4552a' },
  { name: 'White Peony', note: '白牡丹 · Fuding', price: 56, leaf: '#b9a06a' },
  { name: 'Keemun Black', note: '祁门红茶 · Qimen', price: 35, leaf: '#7c3b2e', soldOut: true },
  { name: 'Jasmine Pearls', note: '茉莉龙珠 · Fuzhou', price: 48, leaf: '#6f9a8d' },
  { name: 'Old Tree Pu’er', note: '普洱 · Yunnan', price: 64, leaf: '#4d4038' },
];

// Each component's classes are its own; what belongs to the app and its page has no number.
const STEPPER_SCOPE = 1;

function openMenu(context, touches) {
  const group = context.createStyleSheetIndexGroup();
  context.appendStyleSheetIndex('imports.bocssb', group);
  const sheet = (path, scopeId) => ({ path, scopeId, groupId: group, prefix: '' });
  context.appendCompiledStyleSheets([
    sheet('app', 0),
    sheet('pages/menu/menu', 0),
    sheet('components/stepper/stepper', STEPPER_SCOPE),
  ]);

  const element = (tag, classes, children = [], scope = 0) => {
    const made = context.createElement('empty', tag);
    made.setStyleScope(scope);
    for (const name of classes.split(' ').filter(Boolean)) made.addClass(name, scope);
    for (const child of children) made.appendChild(child);
    return made;
  };
  const text = (classes, words, scope) =>
    element('text', classes, [context.createTextNode(words)], scope);
  const image = (classes, src) => {
    const made = element('image', classes);
    made.setAttribute('src', src);
    made.setAttribute('mode', 'aspectFit');
    return made;
  };

  // A text with words that change.
  const counter = (classes, scope) => {
    let words = context.createTextNode('');
    const made = element('text', classes, [words], scope);
    const show = (value) => {
      const next = context.createTextNode(value);
      made.replaceChild(next, words);
      words = next;
    };
    return { made, show };
  };

  const counts = new Map(TEAS.map((tea) => [tea, 0]));
  const total = counter('title');
  const showTotal = () => {
    let sum = 0;
    for (const [tea, count] of counts) sum += tea.price * count;
    total.show(`¥ ${sum}`);
  };

  const stepper = (tea) => {
    const count = counter('count', STEPPER_SCOPE);
    count.show('0');
    const button = (sign, step) => {
      const made = element('view', 'button', [text('', sign, STEPPER_SCOPE)], STEPPER_SCOPE);
      touches.set(made, () => {
        counts.set(tea, Math.max(0, counts.get(tea) + step));
        count.show(String(counts.get(tea)));
        showTotal();
      });
      return made;
    };
    const more = button('+', 1);
    return { host: element('view', 'stepper', [button('−', -1), count.made, more]), more };
  };

  const steppers = [];
  const cards = TEAS.map((tea) => {
    const { host, more } = stepper(tea);
    steppers.push(more);
    const leaf = image('leaf', 'images/leaf.svg');
    leaf.setStyle(`background-color:${tea.leaf}`);
    return element('view', tea.soldOut ? 'card tea sold-out' : 'card tea', [
      leaf,
      element('view', 'name', [text('', tea.name), text('muted', tea.note), text('price', `¥ ${tea.price}`)]),
      host,
    ]);
  });
  const list = element('scrollview', 'teas', cards);
  list.setAttribute('scrollY', true);

  // The add-on puts "zt-" in front of tag names.
  const page = element('zt-page', '', [
    element('view', 'header', [text('title', 'Green Leaf 绿叶茶馆'), text('muted', 'Open until 22:00 · 12 minutes away')]),
    element('view', 'banner', [
      element('view', '', [text('title', 'Spring harvest'), text('', '春茶上市，今日鲜叶')]),
      image('cup', 'images/cup.svg'),
    ]),
    list,
    element('view', 'basket', [total.made, text('order', 'Order')]),
  ]);
  showTotal();
  context.attach(page);
  return steppers;
}

module.exports = { openMenu };

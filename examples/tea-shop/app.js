// The tea shop, built the way an app's framework does it: elements with classes, styled by the app's
// compiled stylesheets. `touches` gets what a tap on an element does.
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

const counts = new Map(TEAS.map((tea) => [tea, 0]));
const total = () => `¥ ${TEAS.reduce((sum, tea) => sum + tea.price * counts.get(tea), 0)}`;

// A finger that scrolls ends with "touchend" as well, but taps nothing.
function hearTaps(touches) {
  const LONGEST_WAY = 18; // Then a view begins to scroll.
  let start;
  TarnwellGlobal.runtime.registerTouchCallback(({ type, target, changedTouches: [finger] }) => {
    if (type === 'touchstart') start = finger;
    if (start && Math.hypot(finger.pageX - start.pageX, finger.pageY - start.pageY) > LONGEST_WAY) start = null;
    if (type !== 'touchend' || !start) return;
    for (let at = target; at; at = at.getParentNode()) touches.get(at)?.();
  });
}

// Makes the elements of a page that these stylesheets style.
class Builder {
  constructor(context, sheets) {
    this.context = context;
    const groupId = context.createStyleSheetIndexGroup();
    context.appendStyleSheetIndex('imports.bocssb', groupId);
    context.appendCompiledStyleSheets(sheets.map(([path, scopeId]) => ({ path, scopeId, groupId, prefix: '' })));
  }

  element(tag, classes, children = [], scope = 0, attributes = {}) {
    const made = this.context.createElement('empty', tag);
    made.setAttributes(attributes);
    made.setStyleScope(scope);
    for (const name of classes.split(' ').filter(Boolean)) made.addClass(name, scope);
    for (const child of children) made.appendChild(child);
    return made;
  }

  text(classes, words, scope) {
    return this.element('text', classes, [this.context.createTextNode(words)], scope);
  }

  // A text and the function that changes its words.
  changingText(classes, words, scope) {
    const shown = this.context.createTextNode(words);
    return [this.element('text', classes, [shown], scope), (next) => shown.setText(next)];
  }

  image(classes, src) {
    const made = this.element('image', classes);
    made.setAttribute('src', src);
    made.setAttribute('mode', 'aspectFit');
    return made;
  }

  tea(tea, classes, end) {
    const leaf = this.image('leaf', 'images/leaf.svg');
    leaf.setStyle(`background-color:${tea.leaf}`);
    const words = [this.text('', tea.name), this.text('muted', tea.note), this.text('price', `¥ ${tea.price}`)];
    return this.element('view', `card row ${classes}`, [leaf, this.element('view', 'name', words), end]);
  }

  // The add-on puts "zt-" in front of tag names.
  show(children) {
    this.context.attach(this.element('zt-page', '', children));
  }
}

// The answer holds the "+" of each tea.
function openMenu(context, touches, openCart) {
  const build = new Builder(context, [
    ['app', 0], ['pages/menu/menu', 0], ['components/stepper/stepper', STEPPER_SCOPE],
  ]);
  const [sum, showSum] = build.changingText('title', total());

  const stepper = (tea) => {
    const [count, showCount] = build.changingText('count', String(counts.get(tea)), STEPPER_SCOPE);
    const button = (sign, step) => {
      const made = build.element('view', 'button', [build.text('', sign, STEPPER_SCOPE)], STEPPER_SCOPE);
      touches.set(made, () => {
        counts.set(tea, Math.max(0, counts.get(tea) + step));
        showCount(String(counts.get(tea)));
        showSum(total());
      });
      return made;
    };
    const more = button('+', 1);
    return { more, made: build.element('view', 'stepper', [button('−', -1), count, more], STEPPER_SCOPE) };
  };
  const steppers = TEAS.map(stepper);

  const list = build.element('scrollview', 'teas',
    TEAS.map((tea, i) => build.tea(tea, tea.soldOut ? 'tea sold-out' : 'tea', steppers[i].made)), 0, { scrollY: true });
  const banner = (title, words) => build.element('swiper-item', '', [build.element('view', 'banner row', [
    build.element('view', '', [build.text('title', title), build.text('', words)]), build.image('cup', 'images/cup.svg'),
  ])]);
  // The cart comes out of the button that leads to it.
  const order = build.text('order', 'Order');
  const button = build.element('open-container', '', [order], 0, { closedBorderRadius: 20, closedColor: '#5b8c5a' });
  touches.set(order, openCart);

  build.show([
    build.element('view', 'header', [
      build.text('title', 'Green Leaf 绿叶茶馆'), build.text('muted', 'Open until 22:00 · 12 minutes away'),
    ]),
    build.element('swiper', 'banners', [
      banner('Spring harvest', '春茶上市，今日鲜叶'), banner('Tea for two', '两人同行，第二杯半价'),
    ], 0, { indicatorDots: true, indicatorActiveColor: '#5b8c5a' }),
    list,
    build.element('view', 'basket row', [sum, button]),
  ]);
  return { steppers: steppers.map(({ more }) => more), order };
}

function openCart(context) {
  const build = new Builder(context, [['app', 0], ['pages/cart/cart', 0]]);
  build.show([
    build.element('view', 'header', [build.text('title', 'Your order 您的订单')]),
    ...TEAS.filter((tea) => counts.get(tea)).map((tea) => build.tea(tea, '', build.text('', `× ${counts.get(tea)}`))),
    // Drawn up, it shows where the tea comes from.
    build.element('draggable-sheet', 'sheet', [build.element('view', 'bill', [
      build.element('view', 'total row', [build.text('muted', 'Delivered in 12 minutes'), build.text('title', total())]),
      build.text('order', 'Pay'),
      build.text('muted way', 'Green Leaf, 3 Lake Road: 1.2 km'),
    ])], 0, { initialChildSize: 0.35, minChildSize: 0.35, maxChildSize: 0.5, snap: true }),
  ]);
}

module.exports = { hearTaps, openMenu, openCart };

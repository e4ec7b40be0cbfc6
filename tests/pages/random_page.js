// A page that is made and changed at random; the same seed gives the same page. What is to be seen of it
// never depends on the way there, nor on how much of it lies out of sight.
'use strict';
const { el, t } = require('./page.js');
const { randomChoices } = require('../../scripts/browser_cases.js');

const WORDS = 'A cup of tea, 一杯茶 and something that is longer than its line'.split(' ');

exports.RandomPage = class {
  // Its root lies in `parent`.
  constructor(seed, parent) {
    Object.assign(this, randomChoices(seed));
    this.root = { tag: 'view', style: 'width:100%;height:100%;background-color:#fff', children: [], parent: null };
    this.root.element = el('view', this.root.style, parent);
    this.nodes = [this.root];
  }

  #style() {
    const { below, chance, pick } = this;
    const some = (probability, text) => chance(probability) ? [text] : [];
    return [
      ...some(0.8, `width:${20 + below(150)}px`), ...some(0.7, `height:${5 + below(90)}px`), 'flex-shrink:0',
      ...some(0.6, `background-color:rgba(${below(256)},${below(256)},99,${pick(1, 1, 0.5)})`),
      ...some(0.1, `opacity:0.${1 + below(9)}`), ...some(0.2, `border:${1 + below(4)}px solid #000`),
      ...some(0.15, `transform:${this.#transform()}`), ...some(0.05, 'will-change:transform'),
      ...some(0.2, `overflow:hidden;border-radius:${below(20)}px`), ...some(0.05, 'display:none'),
      ...some(0.2, `margin:${below(9)}px`), ...some(0.05, 'visibility:hidden'), ...some(0.1, `z-index:${below(5) - 2}`),
      ...some(0.1, `position:absolute;left:${below(400) - 100}px;top:${below(600) - 150}px`),
      ...some(0.1, `box-shadow:${below(30) - 15}px ${below(30) - 15}px ${below(20)}px ${below(9)}px #0009`),
      ...some(0.1, `text-shadow:${below(40) - 20}px 2px ${below(5)}px #f00`), ...some(0.05, `filter:blur(${below(5)}px)`),
      ...some(0.1, `font-size:${8 + below(40)}px`), ...some(0.1, 'white-space:nowrap'), ...some(0.1, 'flex-direction:row'),
    ].join(';');
  }
  #transform() {
    const { below, pick } = this;
    return pick(`translate(${below(200) - 100}px,${below(300) - 150}px)`, `rotate(${below(360)}deg)`,
      `scale(${below(20) / 10})`, `perspective(200px) rotateY(${below(60)}deg)`);
  }
  #scroll(node) {
    node.element.scrollTo({ offset: node.offset });
  }

  // Makes an element as this one is to be, with all that is in it.
  #build(node, parent) {
    node.element = node.text ? t(node.tag, node.text, node.style, parent)
      : el(node.tag, node.style, parent, node.tag === 'scrollview' ? { scrollY: true, showScrollbar: false } : {});
    for (const child of node.children) this.#build(child, node.element);
  }
  rebuild(parent) {
    this.#build(this.root, parent);
  }
  // What was shorter for a while has moved what was scrolled in it.
  scrollAgain() {
    for (const node of this.#shown()) if (node.offset !== undefined) this.#scroll(node);
  }
  #shown() {
    const isShown = (node) => node === this.root || (node.parent && isShown(node.parent));
    return this.nodes.filter(isShown);
  }

  #remove(node) {
    node.parent.children.splice(node.parent.children.indexOf(node), 1);
    node.parent = null;
  }
  edit() {
    const { below, chance, pick, root } = this;
    const shown = this.#shown(), node = shown[below(shown.length)];
    const action = pick('add', 'add', 'add', 'style', 'style', 'transform', 'remove', 'move', 'scroll', 'scroll');
    if (action === 'add' && !node.text) {
      const tag = pick('view', 'view', 'view', 'text', 'text', 'scrollview');
      const child = { tag, style: this.#style(), children: [], parent: node };
      if (tag === 'text') child.text = WORDS.slice(0, 1 + below(WORDS.length)).join(' ');
      if (tag === 'scrollview') child.style += `;width:${50 + below(100)}px;height:${50 + below(150)}px`;
      this.#build(child, null);
      const before = chance(0.5) ? node.children[0] : undefined;
      if (before) node.element.insertBefore(child.element, before.element);
      else node.element.appendChild(child.element);
      node.children.splice(before ? 0 : node.children.length, 0, child);
      this.nodes.push(child);
    } else if (action === 'scroll') {
      const views = shown.filter(({ tag }) => tag === 'scrollview');
      if (views.length === 0) return;
      const view = views[below(views.length)];
      view.offset = below(300);
      this.#scroll(view);
    } else if (node === root) {
      return;
    } else if (action === 'style' && node.tag !== 'scrollview') {
      node.element.setStyle(node.style = this.#style());
    } else if (action === 'transform') {
      const transform = `transform:${this.#transform()}`;
      node.element.updateStyle(transform);
      node.style += `;${transform}`;
    } else if (action === 'remove' && chance(0.3)) {
      node.parent.element.removeChild(node.element);
      this.#remove(node);
    } else if (action === 'move') {
      root.element.appendChild(node.element);
      this.#remove(node);
      node.parent = root;
      root.children.push(node);
    }
  }
};

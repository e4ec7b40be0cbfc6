// What keys make of a text in a field, worked out the slow way: no boxes, no paragraph. Each letter is as wide
// as every other one, and `columns` of them fit into a line.
//
//   const model = new TypingModel({ columns: 20 });
//   model.type('a');
//   model.press('shift+left');
//   model.text, model.selection  // "a", [0, 1]
'use strict';

const split = (granularity, text) => [...new Intl.Segmenter('en', { granularity }).segment(text)]
  .map(({ index, segment }) => ({ start: index, end: index + segment.length, isBlank: !segment.trim() }));

exports.TypingModel = class {
  constructor({ text = '', columns = Infinity, limit = Infinity }) {
    Object.assign(this, { columns, limit, clipboard: '' });
    this.write(text);
  }
  get selection() {
    return [Math.min(this.cursor, this.anchor), Math.max(this.cursor, this.anchor)];
  }
  get #selected() {
    return this.text.slice(...this.selection);
  }

  // A script does that.
  write(text) {
    this.text = text;
    this.#stand(text.length);
  }
  // `isAtWrap`: at the end of a line that goes on in the next one. `column`: wanted on all lines.
  #stand(cursor, { selecting = false, isAtWrap = false, column } = {}) {
    Object.assign(this, { cursor, isAtWrap, column });
    if (!selecting) this.anchor = cursor;
  }
  place(cursor) {
    const letter = split('grapheme', this.text).find(({ start, end }) => start < cursor && cursor < end);
    this.#stand(letter ? letter.start : Math.min(cursor, this.text.length));
  }

  // One letter, or what is pasted.
  type(text) {
    const [start, end] = this.selection;
    const rest = this.text.length - (end - start);
    this.text = this.text.slice(0, start) + text + this.text.slice(end);
    this.#stand(start + text.length);
    if (this.text.length <= this.limit) return;
    // As much of it as there is room for, in whole letters.
    let kept = start + Math.max(0, this.limit - rest);
    const cut = split('grapheme', this.text).find((letter) => letter.start < kept && kept < letter.end);
    if (cut) kept = Math.max(cut.start, start);
    this.text = this.text.slice(0, kept) + this.text.slice(start + text.length);
    this.#stand(kept);
  }

  #beside(forward, byWords) {
    const pieces = split(byWords ? 'word' : 'grapheme', this.text).filter(({ isBlank }) => !byWords || !isBlank);
    if (forward) return pieces.find(({ end }) => end > this.cursor)?.end ?? this.text.length;
    return pieces.findLast(({ start }) => start < this.cursor)?.start ?? 0;
  }
  #delete(forward, byWords) {
    if (!this.#selected) this.anchor = this.#beside(forward, byWords);
    const [start, end] = this.selection;
    this.text = this.text.slice(0, start) + this.text.slice(end);
    this.#stand(start);
  }

  // Each with the places in it, from its start to its end.
  #lines() {
    const lines = [{ places: [0], isWrapped: false }];
    for (const { start, end } of split('grapheme', this.text)) {
      const line = lines.at(-1);
      if (this.text[start] === '\n') {
        lines.push({ places: [end], isWrapped: false });
      } else if (line.places.length > this.columns) {
        line.isWrapped = true;
        lines.push({ places: [start, end], isWrapped: false });
      } else {
        line.places.push(end);
      }
    }
    return lines;
  }
  #moveInLines(key, selecting) {
    const lines = this.#lines();
    let own = lines.findLastIndex(({ places }) => places[0] <= this.cursor);
    if (this.isAtWrap && own > 0 && lines[own].places[0] === this.cursor) own--;
    const stand = (line, column, wanted) => this.#stand(line.places[column], {
      selecting, isAtWrap: line.isWrapped && column === line.places.length - 1, column: wanted,
    });
    if (key === 'home') return stand(lines[own], 0);
    if (key === 'end') return stand(lines[own], lines[own].places.length - 1);
    const column = this.column ?? lines[own].places.indexOf(this.cursor);
    const next = lines[own + (key === 'down' ? 1 : -1)];
    if (next) return stand(next, Math.min(column, next.places.length - 1), column);
    this.#stand(key === 'down' ? this.text.length : 0, { selecting, column });
  }

  // As "ctrl+shift+left".
  press(combination) {
    const modifiers = combination.split('+'), key = modifiers.pop();
    const selecting = modifiers.includes('shift'), ctrl = modifiers.includes('ctrl');
    switch (key) {
      case 'left':
      case 'right': {
        // The end lies at the left if all runs that way, also what stands between such letters.
        const forward = (key === 'right') !== /^[א-ת]([א-ת 👍]*[א-ת])?$/u.test(this.text);
        const collapses = this.#selected && !selecting && !ctrl;
        return this.#stand(collapses ? this.selection[+forward] : this.#beside(forward, ctrl), { selecting });
      }
      case 'home':
      case 'end':
        if (ctrl) return this.#stand(key === 'end' ? this.text.length : 0, { selecting });
        return this.#moveInLines(key, selecting);
      case 'up':
      case 'down':
        return this.#moveInLines(key, selecting);
      case 'backspace':
      case 'delete':
        return this.#delete(key === 'delete', ctrl);
      case 'enter':
        return this.type('\n');
      case 'a':
        this.#stand(this.text.length);
        this.anchor = 0;
        return;
      case 'c':
      case 'x':
        if (!this.#selected) return;
        this.clipboard = this.#selected;
        if (key === 'x') this.#delete();
        return;
      case 'v':
        if (this.clipboard) this.type(this.clipboard);
    }
  }
};

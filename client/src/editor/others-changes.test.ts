/*
 * Plays typing, changes from elsewhere, undo and redo against one editor state without a view, and
 * checks the text that they leave. Two fixed cases follow single undo steps. A seeded random run
 * then looks for lines that were never there, and for a history that does not lead back to the
 * same end.
 */
import { history, redo, redoDepth, undo, undoDepth } from '@codemirror/commands';
import { EditorState, type Transaction } from '@codemirror/state';
import { expect, test } from 'vitest';
import { changesFromElsewhere, undoingBesideOthers } from './others-changes.ts';

class Text {
  state: EditorState;
  constructor(text: string) {
    this.state = EditorState.create({ doc: text, extensions: [history(), undoingBesideOthers] });
  }
  get text() {
    return this.state.doc.toString();
  }
  /**
   * An arrow function, as `undo` and `redo` take `dispatch` off the object and call it without
   * `this`.
   */
  readonly dispatch = (change: Transaction) => void (this.state = change.state);
  type(from: number, to: number, insert: string) {
    const selection = { anchor: from + insert.length };
    const userEvent = 'input.type';
    this.dispatch(this.state.update({ changes: { from, to, insert }, selection, userEvent }));
  }
  changeElsewhere(text: string) {
    // Each transaction starts from the state that the one before it leaves, so they have to go in
    // this order.
    for (const change of changesFromElsewhere(this.state, text)) this.dispatch(change);
    expect(this.text).toBe(text);
  }
}

test('"undo" takes back what an agent has made of a typed line, and leaves other lines alone', () => {
  const text = new Text('// a plate\n');
  text.type(11, 11, 'const width = 60;\n');
  // The new width lies in the typed line and becomes an undo step of its own, while the change to
  // the first line stays out of the history.
  text.changeElsewhere('// a wide plate\nconst width = 85;\n');
  undo(text);
  expect(text.text).toBe('// a wide plate\nconst width = 60;\n');
  undo(text);
  expect(text.text).toBe('// a wide plate\n');
  redo(text);
  redo(text);
  expect(text.text).toBe('// a wide plate\nconst width = 85;\n');
});

test('"undo" joins no line that an agent has put between two that took the place of one', () => {
  const text = new Text('size = 1\n');
  text.type(0, 8, 'width = 1\ndepth = 1');
  // The added line falls inside the typed range, 0 to 19, which took the place of one line. It has
  // to go before those two can become one again.
  text.changeElsewhere('width = 1\n// and\ndepth = 1\n');
  undo(text);
  expect(text.text).toBe('width = 1\ndepth = 1\n');
  undo(text);
  expect(text.text).toBe('size = 1\n');
});

/** Numbers that are the same for the same seed. */
function chances(seed: number): (below: number) => number {
  let state = seed;
  return (below) => {
    state = (Math.imul(state, 1_103_515_245) + 12_345) >>> 0;
    // The low bits of such a generator repeat after a few calls, so they are dropped. The result
    // runs from 0 to `below` - 1.
    return (state >>> 8) % below;
  };
}

test('"undo" and "redo" show only lines that have been there, whatever others change meanwhile', () => {
  for (let seed = 1; seed <= 400; seed += 1) {
    const chance = chances(seed);
    const text = new Text('one = 1\ntwo = 2\nthree = 3\nfour = 4\n');
    const seen = new Set<string>();
    const linesOf = () => text.text.split('\n');
    for (let step = 0; step < 40; step += 1) {
      linesOf().forEach((line) => seen.add(line));
      const lines = linesOf();
      const line = chance(lines.length);
      const place = chance(text.text.length + 1);
      const what = chance(8);
      if (what < 3) text.type(place, place, 'abc\n'[chance(4)]!);
      else if (what === 3) text.type(place, Math.min(place + chance(4), text.text.length), '');
      else if (what === 4 && chance(2)) {
        // Several places at once, as an agent does it.
        const others = lines.flatMap(
          (old) => [[old], [`${old}${step}`], [], [`new ${step}`, old]][chance(4)]!,
        );
        text.changeElsewhere(others.join('\n'));
      } else if (what === 4)
        text.changeElsewhere(lines.with(line, `${lines[line]}${step}`).join('\n'));
      else if (what === 5)
        text.changeElsewhere(lines.toSpliced(line, chance(2), `new ${step}`).join('\n'));
      else {
        (what === 6 ? undo : redo)(text);
        const strange = linesOf().filter((line) => !seen.has(line));
        expect(strange, `seed ${seed}, step ${step}`).toEqual([]);
      }
    }
    // Steps that are still undone come back first; otherwise the last loop would go further than
    // `end`.
    while (redoDepth(text.state)) redo(text);
    const end = text.text;
    while (undoDepth(text.state)) undo(text);
    while (redoDepth(text.state)) redo(text);
    expect(text.text, `seed ${seed}`).toBe(end);
  }
});

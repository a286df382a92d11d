/*
 * Checks which decimal number `decimalAround` finds around a selection such as a double click
 * makes, or that it finds none.
 */
import { EditorState } from '@codemirror/state';
import { expect, test } from 'vitest';
import { decimalAround } from './whole-numbers.ts';

// What the library has marked stands between angle brackets.
test.each([
  ["['rings', <9>.5, 5]", '9.5'],
  ["['rings', 9<.>5, 5]", '9.5'],
  ["['rings', 9.<5>, 5]", '9.5'],
  ['size = [4.8, 6.<4>];\nwall = 1.6;', '6.4'],
  ['wall = <0>.16cm', '0.16cm'],
  ['play = -<0>.2;', '0.2'],
  ['[0:<0>.5:10]', '0.5'],
  ['gap = 1.<5e>-3;', '1.5e-3'],
  ['gap = <1e>-3;', '1e-3'],
  ['1<0>0', undefined],
  ['"version": "1.<2>.3"', undefined],
  ['part<.>width', undefined],
  ['boxes[<0>..3]', undefined],
  ['[9.5<, 6>.4]', undefined], // drawn over more
])('a double click on %j marks %j', (marked, number) => {
  // For `wall = <0>.16cm` the parts are `wall = `, `0` and `.16cm`, so the selection runs from 7
  // to 8.
  const [before, inside, after] = marked.split(/[<>]/) as [string, string, string];
  const state = EditorState.create({
    doc: before + inside + after,
    selection: { anchor: before.length, head: before.length + inside.length },
  });
  const found = decimalAround(state);
  // Where nothing is found, `undefined` itself is compared.
  expect(found && state.sliceDoc(found.from, found.to)).toBe(number);
});

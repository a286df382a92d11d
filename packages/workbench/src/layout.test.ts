/*
 * Checks what removing and opening a tab does to a layout, and how a window's width is shared out
 * at first. Layouts are plain literals compared whole, so a wrong active index fails a case just
 * as a wrong tab does.
 */
import { expect, test } from 'vitest';
import {
  defaultLayoutFor,
  openTab,
  removeTab,
  type LayoutNode,
  type LayoutSplit,
  type LayoutTab,
} from './index.ts';

const file = (path: string): LayoutTab => ({ kind: 'file', path });
const [a, b, c] = [file('a'), file('b'), file('c')];
const model: LayoutTab = { kind: 'model' };
const row = (...children: LayoutNode[]): LayoutNode => ({ direction: 'row', children });

// With index 2 active, removing index 2 of three clamps to the new last index, 1; removing index 0
// shifts the active one down to 1.
test.each<[name: string, before: LayoutNode, removed: LayoutTab, after: LayoutNode | undefined]>([
  ['the active last tab', { tabs: [a, b, c], active: 2 }, c, { tabs: [a, b], active: 1 }],
  ['a tab before the active one', { tabs: [a, b, c], active: 2 }, a, { tabs: [b, c], active: 1 }],
  ['a tab behind the active one', { tabs: [a, b, c], active: 0 }, b, { tabs: [a, c], active: 0 }],
  ['the only tab', { tabs: [a], active: 0 }, a, { tabs: [], active: undefined }],
  [
    'a tab of every group',
    row({ tabs: [a] }, { tabs: [b, a] }),
    a,
    row({ tabs: [] }, { tabs: [b] }),
  ],
  ['a tab that isn’t there', { tabs: [a] }, b, undefined],
])('removes %s', (_, before, removed, after) => {
  // `toEqual` takes an undefined `active` and a missing one as equal, which the groups without
  // `active` rely on.
  expect(removeTab(before, removed)).toEqual(after);
});

test('opens a tab where it is, with what is new about it, or at the end of the first group', () => {
  const layout = row({ tabs: [model], active: 0 }, { tabs: [a, b], active: 0 });
  // The key of a file tab is made of its path alone, so the tab with a line matches the one
  // already open and is merged into it.
  expect(openTab(layout, { ...file('b'), line: 4 })).toEqual(
    row({ tabs: [model], active: 0 }, { tabs: [a, { ...file('b'), line: 4 }], active: 1 }),
  );
  expect(openTab(layout, c)).toEqual(
    row({ tabs: [model, c], active: 1 }, { tabs: [a, b], active: 0 }),
  );
});

// At 1280 the shares 0.38 and 0.26 apply, as 680 / 1280 is larger. At 2560 the shares of 1920
// stay, so code gets 680 / 1920 × 2560 ≈ 907.
test.each([
  [1280, [486, 461, 333]],
  [1920, [680, 840, 400]],
  [2560, [907, 1120, 533]],
])('at first, a window of %i pixels has code, model and parameters at %j', (width, pixels) => {
  const { children } = defaultLayoutFor(width) as LayoutSplit;
  expect(children.map(({ size = 0 }) => Math.round(size * width))).toEqual(pixels);
});

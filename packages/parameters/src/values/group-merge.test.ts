/*
 * Runs the three-way merge of group values over a table of base, next and current objects. A row
 * ends either in the merged object or in the message of the refusal, and the type of that last
 * entry picks the assertion.
 */
import type { JsonObject } from '@zorlen/core';
import { expect, test } from 'vitest';
import { mergeGroupValues } from './group-merge.ts';

const stale = 'The field changed since this edit began.';

test.for<
  [
    name: string,
    base: JsonObject,
    next: JsonObject,
    current: JsonObject,
    merged: JsonObject | string,
  ]
>([
  ['keeps what others added', { a: 1 }, { a: 2 }, { a: 1, b: 7 }, { a: 2, b: 7 }],
  ['refuses a field that someone else changed', { a: 1 }, { a: 2 }, { a: 3 }, stale],
  ['takes the same change by someone else', { a: 1 }, { a: 2 }, { a: 2 }, { a: 2 }],
  ['compares with the default where nothing is stored', { a: 1 }, { a: 2 }, {}, { a: 2 }],
  ['removes what the editor emptied', { a: { x: 1 } }, {}, { a: { x: 1 } }, {}],
  ['keeps what others put beside it', { a: { x: 1 } }, {}, { a: { x: 1, y: 2 } }, { a: { y: 2 } }],
  [
    'leaves untouched fields to others',
    { a: 1, b: 1 },
    { a: 1, b: 2 },
    { a: 5, b: 1 },
    { a: 5, b: 2 },
  ],
  ['tells null from nothing', { a: null }, { a: 2 }, { a: 1 }, stale],
  [
    'refuses an object that became a single value',
    { a: { x: 1 } },
    { a: { x: 2 } },
    { a: 5 },
    stale,
  ],
  ['compares lists as a whole', { a: [1, 2] }, { a: [1, 3] }, { a: [0, 2] }, stale],
])('%s', ([, base, next, current, merged]) => {
  // The default of 1 matters in two rows. An empty current object counts as 1, which equals the
  // base, so the edit goes through. A base of null isn't replaced by 1, so it differs from the
  // stored 1 and the edit is refused.
  const merge = () => mergeGroupValues({ current, base, next, defaults: { a: 1 } });
  if (typeof merged === 'string') {
    expect(merge).toThrow(expect.objectContaining({ code: 'STALE_MANIFEST', message: merged }));
  } else {
    expect(merge()).toEqual(merged);
  }
});

/*
 * Checks which place a label 60 pixels wide takes among earlier ones.
 */
import { expect, test } from 'vitest';
import { chooseLabelPlace } from './label-places.ts';

const middle = { x: 100, y: 200 };
const lower = { x: 100, y: 230 };
/**
 * Below the picture, which is 300 pixels high, so `lower` wins though it comes later in the list.
 */
const beside = { x: 100, y: 500 };

test.for([
  ['alone', [], middle],
  ['beside another one', [{ x: 160, y: 200, width: 60 }], middle],
  ['where the width of a bar stands', [{ x: 100, y: 195, width: 40 }], lower],
  ['where no place is free', [middle, lower].map((place) => ({ ...place, width: 40 })), middle],
] as const)('a label %s can be read as far as there is room', ([, earlier, place]) => {
  const picture = { clientWidth: 400, clientHeight: 300 };
  expect(chooseLabelPlace([middle, beside, lower], 60, earlier, picture)).toEqual(place);
});

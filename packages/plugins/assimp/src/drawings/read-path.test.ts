/*
 * Checks that path data turns into the expected DXF entity, one path per row. Both sides are
 * rounded before they are compared, as arcs are computed with floating point.
 */
import { expect, test } from 'vitest';
import { readPath } from './read-path.ts';

/**
 * Ellipses are given in radians, but arcs in degrees.
 */
const quarter = Math.PI / 2;

// SVG counts y downwards, so -5 in a path is 5 in the entity. Arcs run against the clock from a0
// to a1, so the clockwise one swaps its angles: from 90 to 0 it covers 270 degrees.
test.for([
  [
    'an outline of lines is one piece',
    'M 0 0 H 10 V -5 Z',
    {
      kind: 'LWPOLYLINE',
      data: {
        points: [
          [0, 0],
          [10, 0],
          [10, 5],
        ],
        isClosed: true,
      },
    },
  ],
  [
    'an outline whose ends were rounded apart is closed',
    'M 0.00001 0 L 10 0 L 10 -5 L 0 0 Z',
    {
      kind: 'LWPOLYLINE',
      data: {
        points: [
          [0, 0],
          [10, 0],
          [10, 5],
        ],
        isClosed: true,
      },
    },
  ],
  [
    'an arc against the clock',
    'M 5 0 A 5 5 0 0 0 0 -5',
    { kind: 'ARC', data: { c: [0, 0], r: 5, a0: 0, a1: 90 } },
  ],
  [
    'the longer way with the clock',
    'M 5 0 A 5 5 0 1 1 0 -5',
    { kind: 'ARC', data: { c: [0, 0], r: 5, a0: 90, a1: 0 } },
  ],
  [
    'two halves whose ends are rounded are a circle',
    'M 12.99038 -7.5 A 5 5 0 0 1 21.65064 -12.5 A 5 5 0 0 1 12.99038 -7.5 Z',
    { kind: 'CIRCLE', data: { c: [17.321, 10], r: 5 } },
  ],
  [
    'so is an arc that ends beside its start',
    'M 5 0 A 5 5 0 1 0 5 0.0001 Z',
    { kind: 'CIRCLE', data: { c: [0, 0], r: 5 } },
  ],
  [
    'a quarter of an ellipse that stands',
    'M 5 0 A 10 5 90 0 0 0 -10',
    {
      kind: 'ELLIPSE',
      data: { c: [0, 0], major: [0, -10], ratio: 0.5, t0: quarter, t1: 2 * quarter },
    },
  ],
  [
    'the same one by its other axis',
    'M 5 0 A 5 10 0 0 0 0 -10',
    {
      kind: 'ELLIPSE',
      data: { c: [0, 0], major: [0, 10], ratio: 0.5, t0: 3 * quarter, t1: 4 * quarter },
    },
  ],
  [
    'a curve',
    'M 0 0 Q 5 -5 10 0',
    {
      kind: 'SPLINE',
      data: {
        degree: 2,
        knots: [0, 0, 0, 1, 1, 1],
        poles: [
          [0, 0],
          [5, 5],
          [10, 0],
        ],
        weights: null,
      },
    },
  ],
] as const)('%s', ([, path, entity]) => {
  // The list of one also fails a path that falls into several pieces.
  expect(rounded(readPath(path))).toEqual(rounded([entity]));
});

function rounded(entities: unknown): unknown {
  // Writing JSON also turns -0 into 0, which toEqual would tell apart.
  const text = JSON.stringify(entities, (_key, value: unknown) =>
    typeof value === 'number' ? Number(value.toFixed(3)) : value,
  );
  return JSON.parse(text);
}

/*
 * Poses small mechanisms through evaluatePose and checks where points, coordinates and limits end
 * up. The tables share one hinge about the z axis, and the local pose helper wraps mechanism and
 * coordinates into a request. Some tests move a point with the last link's matrix, others read the
 * coordinates and the joints at their limit. The last test covers refusals, where the result holds
 * issues instead of a pose.
 */
import type { MechanismDocument } from '@zorlen/types';
import { expect, test } from 'vitest';
import { box, rowOf } from './fixtures/mechanisms.ts';
import { evaluatePose } from './pose.ts';

const identity = [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1];
const atZero = { origin: [0, 0, 0], axis: [0, 0, 1] };
const hinge = { type: 'revolute', ...atZero };
const screw = { type: 'screw', ...atZero, lead: 2, handedness: 'right' };

// With no coordinates given, the hinge still appears in the result, at 0, because a pose lists
// every degree of freedom.
test('a mechanism that nothing moves stands exactly as it was built', () => {
  expect(pose(box, {})).toEqual({
    status: 'posed',
    pose: { linkTransforms: { base: identity, lid: identity }, coordinates: { hinge: 0 } },
    atLimit: [],
  });
});

/** Where a point of the last link goes. */
test.for<
  [
    name: string,
    mechanism: MechanismDocument,
    coordinates: Record<string, number>,
    from: number[],
    to: number[],
  ]
>([
  ['a hinge, about its origin', box, { hinge: 90 }, [1, 2, 10], [1, 0, 12]],
  ['a hinge by less than can be told', box, { hinge: 2e-7 }, [0, 1, 10], [0, 1, 10 + 3.4906585e-9]],
  ['a slide', rowOf({ a: { type: 'prismatic', axis: [0, 3, 4] } }), { a: 5 }, [1, 0, 0], [1, 3, 4]],
  ['a screw, one turn', rowOf({ a: screw }), { a: 360 }, [1, 0, 0], [1, 0, 2]],
  [
    'a left-handed screw',
    rowOf({ a: { ...screw, handedness: 'left' } }),
    { a: 180 },
    [1, 0, 0],
    [-1, 0, -1],
  ],
  [
    'a shaft in its bearing',
    rowOf({ a: { type: 'cylindrical', ...atZero } }),
    { 'a.rotation': 90, 'a.translation': 3 },
    [1, 0, 0],
    [0, 1, 3],
  ],
  [
    'a ball, by one turn about (1, 1, 0)',
    rowOf({ a: { type: 'spherical', origin: [0, 0, 0] } }),
    { 'a.x': 90 * Math.SQRT2, 'a.y': 90 * Math.SQRT2 },
    [1, 0, 0],
    [0, 1, 0],
  ],
  [
    'a plate on a table',
    rowOf({ a: { type: 'planar', origin: [0, 0, 0], normal: [0, 0, 2], xAxis: [0, 1, 0] } }),
    { 'a.x': 1, 'a.y': 2, 'a.rotation': 90 },
    [1, 0, 0],
    [-2, 2, 0],
  ],
  [
    'an arm, each part with those before it',
    rowOf({ a: hinge, b: { ...hinge, origin: [1, 0, 0] }, c: { ...hinge, origin: [2, 0, 0] } }),
    { a: 90, b: 90, c: 90 },
    [3, 0, 0],
    [-1, 0, 0],
  ],
])('moves %s', ([, mechanism, coordinates, from, to]) => {
  const result = pose(mechanism, coordinates);
  // A refused mechanism gives an empty list here, so the matrix is undefined and reading it below
  // fails the test.
  const transforms = result.status === 'posed' ? Object.values(result.pose.linkTransforms) : [];
  // Transforms are recorded in the plan's order of links, so the last one carries the motion of
  // the whole row.
  const matrix = transforms.at(-1)!;
  // Matrices are stored by columns: row r of column c is at 4 * c + r, and the shift is at 12 to
  // 14. For the plate, x runs along [0, 1, 0] and y along [-1, 0, 0], so the shift is [-2, 1, 0];
  // the turned point [0, 1, 0] added to it gives [-2, 2, 0].
  const moved = [0, 1, 2].map(
    (row) =>
      matrix[row]! * from[0]! +
      matrix[4 + row]! * from[1]! +
      matrix[8 + row]! * from[2]! +
      matrix[12 + row]!,
  );
  // Twelve digits are needed for the hinge turned by 2e-7 degrees: it moves its point by just
  // 3.49e-9, which a looser comparison would take for standing still.
  for (const [axis, value] of moved.entries()) expect(value).toBeCloseTo(to[axis]!, 12);
});

const limited = { ...hinge, limits: { lower: -30, upper: 60 } };
/**
 * Joint b has the limits and a has none by default, so a stop of a comes from b. With ratio -2, b
 * reaches its lower bound -30 when a is at 15, although 90 was asked for.
 */
const geared = (coupling: object, driver: object = hinge) =>
  rowOf({ a: driver, b: limited }, {
    couplings: [{ driver: 'a', follower: 'b', ...coupling }],
  } as object);

test.for<
  [
    name: string,
    mechanism: MechanismDocument,
    a: number,
    coordinates: Record<string, number>,
    atLimit: string[],
  ]
>([
  ['its own limit', rowOf({ a: limited }), 90, { a: 60 }, ['a']],
  ['the limit of what it is geared to', geared({ ratio: -2 }), 90, { a: 15, b: -30 }, ['b']],
  ['no limit', geared({ ratio: -2 }), 14, { a: 14, b: -28 }, []],
  [
    'a limit that rounding puts a hair before it',
    geared({ ratio: 60 / 113 }),
    113,
    { a: 113 },
    ['b'],
  ],
  [
    'no limit, but a cam takes its follower beyond one',
    geared({ curve: { driverPeriod: 360, values: [0, 100] } }),
    90,
    { a: 90, b: 50 },
    [],
  ],
])('a joint moves as far as %s', ([, mechanism, a, coordinates, atLimit]) => {
  // Objects may hold more than is expected here, so a row can leave out b, but the atLimit array
  // must match in full.
  expect(pose(mechanism, { a })).toMatchObject({ status: 'posed', pose: { coordinates }, atLimit });
});

// Four samples over 360 degrees are 90 apart, so 45 is halfway from 0 to 10. At 315 the curve is
// halfway from the last sample, 30, back to the first, 0, which gives 15. In floating point -1e-20
// + 360 is 360 itself, so that row tests the very end of the period.
test.for([
  [0, 0],
  [45, 5],
  [90, 10],
  [225, 25],
  [315, 15],
  [360, 0],
  [-45, 15],
  [-1e-20, 0],
])('a cam at %d° holds its follower at %d', ([angle, height]) => {
  // The lever's coupling is listed before the one that moves its driver, so this works only if
  // couplings are sorted before followers move.
  const mechanism = rowOf(
    { cam: hinge, rod: { type: 'prismatic', axis: [0, 0, 1] }, lever: hinge },
    {
      couplings: [
        { driver: 'rod', follower: 'lever', ratio: 2, offset: 1 },
        { driver: 'cam', follower: 'rod', curve: { driverPeriod: 360, values: [0, 10, 20, 30] } },
      ],
    },
  );
  const result = pose(mechanism, { cam: angle! });
  const { rod, lever } = result.status === 'posed' ? result.pose.coordinates : {};
  expect(rod).toBeCloseTo(height!, 12);
  expect(lever).toBeCloseTo(2 * height! + 1, 12);
});

test('refuses coordinates that nothing can be set to', () => {
  const mechanism = geared({ ratio: 1 });
  // The issue for a comes last although a is the first key: ids are checked for all coordinates
  // before values are. The name constructor must count as unknown even though plain objects
  // inherit it.
  expect(pose(mechanism, { a: NaN, b: 1, constructor: 2 })).toMatchObject({
    status: 'invalid',
    issues: [
      { path: '/coordinates/b', message: '"b" is a coupling follower; set its driver instead.' },
      { path: '/coordinates/constructor', code: 'UNKNOWN_DEGREE_OF_FREEDOM' },
      { path: '/coordinates/a', message: 'Coordinate "a" must be finite.' },
    ],
  });
  // Empty coordinates raise no issues of their own, so this refusal must come from analyzing the
  // mechanism.
  expect(pose({ ...mechanism, root: 'x' }, {}).status).toBe('invalid');
});

function pose(mechanism: MechanismDocument, coordinates: Record<string, number>) {
  return evaluatePose({ mechanism, coordinates });
}

/*
 * Puts mechanisms into other units and frames and checks that they still move alike. One animation
 * is played at time 0 before and after the change, and a point carried by each link must end at
 * the same place in both, once expressed in the new frame. Further tests cover a limit that
 * rounding could break and frames that must be refused with an issue.
 */
import type { MechanismDocument, MechanismUnits } from '@zorlen/types';
import { expect, test } from 'vitest';
import { admitMechanism } from './analysis.ts';
import { sampleAnimation } from './animation.ts';
import { box, rowOf } from './fixtures/mechanisms.ts';
import { movePoint, type Matrix } from './matrices.ts';
import { evaluatePose } from './pose.ts';
import { transformMechanism } from './transform.ts';

/**
 * By columns: x stays, y goes to −z and z to y, so [1, 2, 3] becomes [1, 3, −2].
 */
const zUpToYUp: Matrix = [1, 0, 0, 0, 0, 0, -1, 0, 0, 1, 0, 0, 0, 0, 0, 1];
const s = Math.SQRT1_2;
/**
 * A turn by 45° about z and a shift by [3, −4, 5]. The images of x and y lie between the axes, so
 * a mechanism with a ball joint can't use it.
 */
const shiftedTurn: Matrix = [s, s, 0, 0, -s, s, 0, 0, 0, 0, 1, 0, 3, -4, 5, 1];

const origin = [10, 20, 30];
const rod = { type: 'prismatic', axis: [1, 2, 2] };
const everyJoint = {
  crank: { type: 'revolute', origin, axis: [0, 1, 1], limits: { upper: 400 } },
  rod,
  sleeve: { type: 'cylindrical', origin, axis: [1, 0, 0] },
  spindle: { type: 'screw', origin, axis: [0, 1, 0], handedness: 'left', lead: 4 },
  plate: {
    type: 'planar',
    origin,
    normal: [0, 1, 0],
    xAxis: [1, 0, 0],
    limits: { x: { upper: 9 } },
  },
  weld: { type: 'fixed' },
};
const ball = { type: 'spherical', origin, limits: { lower: -40, upper: 40 } };
/**
 * Couplings may chain: crank at 33 puts rod at 0.1 × 33 + 2 = 5.3, and that puts sleeve.rotation
 * at 5 × 5.3 = 26.5.
 */
const couplings = [
  { driver: 'crank', follower: 'rod', ratio: 0.1, offset: 2 },
  { driver: 'rod', follower: 'sleeve.rotation', ratio: 5 },
  {
    driver: 'crank',
    follower: 'sleeve.translation',
    curve: { driverPeriod: 90, values: [0, 7, 1] },
  },
];
/**
 * The curve driven by ball.y has uneven samples, so a frame that turns y over shows whether they
 * were reversed.
 */
const ballCouplings = [
  ...couplings,
  { driver: 'ball.y', follower: 'spindle', curve: { driverPeriod: 50, values: [0, 10, 60, 5] } },
  { driver: 'crank', follower: 'ball.x', ratio: 0.5, offset: 3 },
  { driver: 'ball.z', follower: 'plate.rotation', ratio: 3 },
];
const playing = (coordinates: Record<string, number>) => ({
  animations: [{ id: 'run', duration: 1, keyframes: [{ time: 0, coordinates }] }],
});
const shop = rowOf(everyJoint, {
  couplings,
  ...playing({ crank: 33, spindle: 70, 'plate.x': 4, 'plate.y': 5, 'plate.rotation': 20 }),
});
/**
 * Driven coordinates are left out of the keyframe: ball.x follows as 0.5 × 33 + 3 = 19.5 and
 * plate.rotation as 3 × −8 = −24.
 */
const ballShop = rowOf(
  { ...everyJoint, ball },
  { couplings: ballCouplings, ...playing({ crank: 33, 'ball.y': 21, 'ball.z': -8, 'plate.x': 4 }) },
);

test.for<[name: string, MechanismDocument, MechanismUnits, Matrix | undefined]>([
  ['metres', ballShop, { length: 'm', angle: 'deg' }, undefined],
  ['radians', ballShop, { length: 'mm', angle: 'rad' }, undefined],
  ['metres with the y axis up', ballShop, { length: 'm', angle: 'deg' }, zUpToYUp],
  ['a frame that lies elsewhere', shop, { length: 'm', angle: 'rad' }, shiftedTurn],
])('a mechanism put into %s moves its parts as before', ([, mechanism, units, matrix]) => {
  const result = transformMechanism({ mechanism, units, matrix });
  if (result.status === 'invalid') throw new Error(result.issues[0]?.message);
  expect(admitMechanism(result.mechanism).status).toBe('admitted');
  const scale = units.length === 'm' ? 0.001 : 1;
  // Scales before it moves, as the shift of the matrix is already in the new length unit.
  const changed = (point: readonly number[]) => {
    const [x = 0, y = 0, z = 0] = point.map((value) => value * scale);
    return matrix ? movePoint(matrix, [x, y, z]) : [x, y, z];
  };
  const before = playedTransforms(mechanism);
  const after = playedTransforms(result.mechanism);
  expect(Object.keys(after)).toEqual(Object.keys(before));
  for (const [link, transform] of Object.entries(before)) {
    // Moving and then changing must equal changing and then moving.
    const expected = changed(movePoint(transform, [7, 8, 9]));
    const [x = 0, y = 0, z = 0] = changed([7, 8, 9]);
    const moved = movePoint(after[link]!, [x, y, z]);
    for (const axis of [0, 1, 2]) expect(moved[axis]).toBeCloseTo(expected[axis]!, 9);
  }
});

test('limits that a driven joint just keeps still hold in another unit', () => {
  // With a at 0, b is 3 × 0 + 1 = 1 and c is 2 × 1 + 9 = 11, exactly its upper limit.
  const joints = { a: rod, b: rod, c: { ...rod, limits: { upper: 11 } } };
  const mechanism = rowOf(joints, {
    couplings: [
      { driver: 'a', follower: 'b', ratio: 3, offset: 1 },
      { driver: 'b', follower: 'c', ratio: 2, offset: 9 }, // at 11, but 2 × 0.001 + 0.009 > 0.011
    ],
  });
  const result = transformMechanism({ mechanism, units: { length: 'm', angle: 'deg' } });
  expect(result.status).toBe('transformed');
});

/**
 * Negating the first entry sends x to −x, which makes the determinant −1.
 */
const mirrored = zUpToYUp.with(0, -1);
// The first two matrices mirror as well, so their messages also fix which defect is named first.
test.for<[matrix: Matrix, message: string]>([
  [mirrored.with(12, NaN), 'an entry is not finite'],
  [mirrored.with(15, 2), 'its bottom row is not 0 0 0 1'],
  [zUpToYUp.map((entry, index) => (index < 12 ? 2 * entry : entry)), 'it scales or shears'],
  [mirrored, 'its rotation block mirrors (determinant −1)'],
])('refuses the frame of %j', ([matrix, defect]) => {
  expect(transformMechanism({ mechanism: box, units: box.units, matrix })).toMatchObject({
    status: 'invalid',
    issues: [{ path: '', message: expect.stringContaining(defect) }],
  });
});

test('refuses to turn the axes of a ball joint into none', () => {
  // The matrix is rigid, so the refusal comes from the joint alone and carries its path.
  const request = { mechanism: ballShop, units: ballShop.units, matrix: shiftedTurn };
  expect(transformMechanism(request)).toMatchObject({
    status: 'invalid',
    issues: [{ code: 'UNSUPPORTED_FRAME', path: '/joints/ball' }],
  });
});

function playedTransforms(mechanism: MechanismDocument): Readonly<Record<string, Matrix>> {
  const coordinates = sampleAnimation({ animation: mechanism.animations![0]!, time: 0 });
  const result = evaluatePose({ mechanism, coordinates });
  if (result.status === 'invalid') throw new Error(result.issues[0]?.message);
  return result.pose.linkTransforms;
}

/*
 * Checks how chosen coordinates become reached ones, and how far a slider may go when other joints
 * hang on it. The mechanisms are plain objects: a carriage on a rail for the first tests, a servo
 * with two geared jaws for the last.
 */
import { expect, test } from 'vitest';
import { hasMovedJoints, motionOf, reachedCoordinates } from './motion.ts';

const mechanismOf = (limits: object) => ({
  schemaVersion: 1,
  units: { length: 'mm', angle: 'deg' },
  root: 'rail',
  links: { rail: { components: ['Rail'] }, carriage: { components: ['Carriage'] } },
  joints: {
    slide: { type: 'prismatic', parent: 'rail', child: 'carriage', axis: [1, 0, 0], limits },
  },
});

// Each row gives the limits, what was chosen and what is reached. In the last, `lift` names no
// joint and is dropped, while `slide`, which nobody chose, is at 0.
test.each([
  ['stays where it was moved to', { upper: 243 }, { slide: 242 }, { slide: 242 }],
  ['stops at the end of a rail that got shorter', { upper: 93 }, { slide: 242 }, { slide: 93 }],
  ['goes on where nothing limits it', {}, { slide: 5000 }, { slide: 5000 }],
  ['is at no place of a joint that is gone', {}, { lift: 5 }, { slide: 0 }],
])('a carriage %s', (_, limits, chosen, reached) => {
  expect({ ...reachedCoordinates(mechanismOf(limits), chosen) }).toEqual(reached);
});

test('a joint that was moved and then geared to another one follows that', () => {
  const rail = mechanismOf({});
  const { slide } = rail.joints;
  const mechanism = {
    ...rail,
    links: { ...rail.links, lid: { components: ['Lid'] } },
    joints: { slide, cover: { ...slide, child: 'lid' } },
    couplings: [{ driver: 'slide', follower: 'cover', ratio: -2 }],
  };
  // The cover's own 7 does not count: it follows with 10 × -2 = -20.
  expect({ ...reachedCoordinates(mechanism, { slide: 10, cover: 7 }) }).toEqual({
    slide: 10,
    cover: -20,
  });
  // Only the follower has a value here, and that moves nothing.
  expect(hasMovedJoints(mechanism, { cover: 7 })).toBe(false);
});

// The left jaw turns by -1/3 of the servo and the right one by the opposite, +1/3. So a left jaw
// that ends at 30 stops the servo at -90, and a right one that ends at 20 stops it at 60. Where
// both go from 0 to 60, one allows -180 to 0 and the other 0 to 180, which leaves only 0.
test.each([
  ['to the end of its own limits', { upper: 90 }, {}, {}, { lower: -180, upper: 90 }],
  ['until a jaw is open', {}, { lower: 0, upper: 45 }, {}, { lower: -135, upper: 0 }],
  ['until either jaw is open', {}, { upper: 30 }, { upper: 20 }, { lower: -90, upper: 60 }],
  [
    'nowhere, where a jaw opens the other way',
    { lower: 0, upper: 180 },
    { lower: 0, upper: 60 },
    { lower: -60, upper: 60 },
    { standstill: 'Servo can’t move: Left jaw is at its limit.' },
  ],
  [
    'nowhere, where its jaws block each other',
    {},
    { lower: 0, upper: 60 },
    { lower: 0, upper: 60 },
    { standstill: 'Servo can’t move: Right jaw is at its limit.' },
  ],
  [
    'nowhere, where it is fixed',
    { lower: 0, upper: 0 },
    {},
    {},
    { standstill: 'Servo can’t move: it is at its limit.' },
  ],
])('the slider of a servo goes %s', (_, servo, leftJaw, rightJaw, slider) => {
  const turning = (child: string, limits: object) => {
    const about = { origin: [0, 0, 0], axis: [0, 0, 1] };
    return { type: 'revolute', parent: 'base', child, ...about, limits };
  };
  const gripper = {
    schemaVersion: 1,
    units: { length: 'mm', angle: 'deg' },
    root: 'base',
    links: Object.fromEntries(['base', 'l', 'r', 's'].map((id) => [id, { components: [] }])),
    joints: {
      leftJaw: turning('l', leftJaw),
      rightJaw: turning('r', rightJaw),
      servo: turning('s', servo),
    },
    couplings: [
      { driver: 'servo', follower: 'leftJaw', ratio: -1 / 3 },
      { driver: 'leftJaw', follower: 'rightJaw', ratio: -1 },
    ],
  };
  // The list must have just this one entry, so the jaws, as followers, get no sliders of their
  // own.
  expect(motionOf(gripper, 1)?.drives).toMatchObject([{ id: 'servo', ...slider }]);
});

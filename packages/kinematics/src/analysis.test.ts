/*
 * Sends mechanism documents through admission and compares what comes back: the exact list of
 * faults, or a copy equal to the input. Small builders derive each document from the shared
 * fixtures, so a row spells out little more than what is wrong with it. The tests after the two
 * tables look at the frozen copy, at the compiled plan of coupling chains, and at motion that is
 * checked before its joints exist. Expected faults are compared as ordered lists, so a change in
 * the order of the checks shows up here too.
 */
import type { MechanismDocument } from '@zorlen/types';
import { expect, test } from 'vitest';
import { admitMechanism, analyzeMechanism, validateMechanismMotion } from './analysis.ts';
import { box, hinge, rowOf } from './fixtures/mechanisms.ts';

/**
 * One turning joint has a single degree of freedom, whose id is the joint's own id. That is why
 * couplings can name "a" or "b" directly, while a cylindrical joint needs "c.translation".
 */
const turning = { type: 'revolute', origin: [0, 0, 0], axis: [0, 0, 1] };
/**
 * The joints a, b and c are there in every case. An entry in `joints` with the same id replaces
 * the default, which is how the case on the as-built pose gives limits to b and c.
 */
const gears = (couplings: unknown[], joints: object = {}) =>
  rowOf({ a: turning, b: turning, c: turning, ...joints }, { couplings } as object);
/**
 * Without an offset the member is left out altogether, since spreading `false` adds nothing. The
 * test is against undefined, so an offset of 0 would still be written.
 */
const linear = (driver: string, follower: string, ratio = 1, offset?: number) => ({
  driver,
  follower,
  ratio,
  ...(offset !== undefined && { offset }),
});
/**
 * The members given come last and replace the defaults, `keyframes` included. `framesAt` is
 * declared further down, which works because this body first runs when the tables below are built.
 */
const playing = (animation: object) => ({
  ...box,
  animations: [{ id: 'open', duration: 2, keyframes: framesAt(0), ...animation }],
});
/**
 * Times are of unknown type so that a row can pass the string '2'. The coordinate is the same in
 * each frame, which leaves the time as the only thing that can be wrong.
 */
const framesAt = (...times: unknown[]) =>
  times.map((time) => ({ time, coordinates: { hinge: 1 } }));
/**
 * A member passed as undefined stays in the joint as a key with that value. The row on undefined
 * members depends on this.
 */
const hingeWith = (members: object) => ({ ...box, joints: { hinge: { ...hinge, ...members } } });

/** Each fault as its code, its path and its message. */
const faults: [name: string, input: unknown, issues: string[]][] = [
  ['no document', null, ['INVALID_SHAPE : A mechanism must be an object.']],
  [
    'shape faults alone, where there are any',
    { ...box, units: { length: 'cm', angle: 'deg' }, root: 'lid', extra: 1, schemaVersion: 2 },
    [
      'INVALID_SHAPE /extra: Member "extra" is not known here.',
      'UNSUPPORTED_SCHEMA /schemaVersion: Schema version 2 is not supported.',
      'INVALID_UNIT /units/length: Length unit "cm" is not supported.',
    ],
  ],
  [
    'a component that is listed twice',
    { ...box, links: { base: { components: ['c1', 'c1'] }, 'a/b': { components: ['c1', 2] } } },
    [
      'DUPLICATE_COMPONENT /links/base/components/1: Component "c1" is already carried by link "base".',
      'DUPLICATE_COMPONENT /links/a~1b/components/0: Component "c1" is already carried by link "base".',
      'INVALID_SHAPE /links/a~1b/components/1: A component must be a string.',
    ],
  ],
  [
    'malformed joints',
    rowOf({
      a: { type: 'elastic' },
      b: { type: 'revolute', axis: [0, 0, 0], handedness: 'left' },
      c: { type: 'planar', origin: [0, 0, 0], normal: [0, 0, 1], xAxis: [1, 0, 1] },
      d: { type: 'screw', origin: [0, 0, 0], axis: [0, 0, 1], lead: -1 },
    }),
    [
      'INVALID_SHAPE /joints/a/type: Joint type "elastic" is not supported.',
      'INVALID_SHAPE /joints/b/handedness: Member "handedness" is not known here.',
      'INVALID_VALUE /joints/b/origin: An origin must be three finite numbers; got nothing.',
      'INVALID_VALUE /joints/b/axis: A direction must be three finite numbers that are not all 0; got a list.',
      'INVALID_VALUE /joints/c/xAxis: The x axis of a planar joint must lie in its plane.',
      'INVALID_VALUE /joints/d/handedness: Handedness nothing is not left or right.',
      'INVALID_VALUE /joints/d/lead: Lead must be positive and finite; got -1.',
    ],
  ],
  [
    'limits',
    rowOf({
      a: { ...turning, limits: { lower: 2, upper: 1 } },
      b: { type: 'spherical', origin: [0, 0, 0], limits: { upper: 2 } },
      c: { ...turning, type: 'cylindrical', limits: { rotation: { lower: NaN } } },
    }),
    [
      'INVALID_LIMITS /joints/a/limits: Limits need finite lower ≤ upper; got 2 and 1.',
      'INVALID_LIMITS /joints/b/limits: Spherical limits must be symmetric, lower = −upper; got -Infinity and 2.',
      'INVALID_LIMITS /joints/c/limits/rotation: Limits need finite lower ≤ upper; got NaN and nothing.',
    ],
  ],
  [
    'malformed couplings',
    gears([
      { driver: 'a' },
      linear('a', 'b', 0, Infinity),
      { driver: 'a', follower: 'b', curve: { driverPeriod: 0, values: [1] } },
      { driver: 'a', follower: 'b', curve: [], ratio: 1 },
    ]),
    [
      'INVALID_SHAPE /couplings/0: A coupling must be an object { driver, follower, ratio, offset? } or { driver, follower, curve }.',
      'INVALID_VALUE /couplings/1/ratio: Coupling ratio must be finite and non-zero; got 0.',
      'INVALID_VALUE /couplings/1/offset: Coupling offset must be finite; got Infinity.',
      'INVALID_VALUE /couplings/2/curve/driverPeriod: Curve driverPeriod must be positive and finite; got 0.',
      'INVALID_VALUE /couplings/2/curve/values: Curve values must be at least two finite numbers; got 1 entries.',
      'INVALID_SHAPE /couplings/3/ratio: Member "ratio" is not known here.',
      'INVALID_SHAPE /couplings/3/curve: A coupling curve must be an object { driverPeriod, values: number[] }.',
    ],
  ],
  [
    'keyframes out of order or beyond the end',
    playing({ keyframes: framesAt(0, 2, 1, 3, '2') }),
    [
      'INVALID_ANIMATION /animations/0/keyframes/2/time: Keyframe time 1 must be sorted and within [0, 2].',
      'INVALID_ANIMATION /animations/0/keyframes/3/time: Keyframe time 3 must be sorted and within [0, 2].',
      'INVALID_ANIMATION /animations/0/keyframes/4/time: Keyframe time "2" must be sorted and within [0, 2].',
    ],
  ],
  [
    'an animation without a duration, before its keyframes',
    playing({ duration: 0, loop: 'once', keyframes: [] }),
    [
      'INVALID_ANIMATION /animations/0/loop: Loop "once" is not none, repeat or pingPong.',
      'INVALID_ANIMATION /animations/0/duration: Duration must be positive seconds; got 0.',
    ],
  ],
  [
    'ids that two joints produce',
    rowOf({ 'ball.x': turning, ball: { type: 'spherical', origin: [0, 0, 0] } }),
    ['DUPLICATE_ID /joints/ball: Degree-of-freedom id "ball.x" is produced by two joints.'],
  ],
  [
    'two joints with one child, and ends that are no links',
    {
      ...box,
      joints: {
        hinge,
        second: { ...hinge, parent: 'toString' },
        third: { ...hinge, child: 'base' },
      },
    },
    [
      'UNKNOWN_LINK /joints/second/parent: Link "toString" is not declared.',
      'CYCLIC_GRAPH /joints/second/child: Link "lid" cannot be the child of joint "second".',
      'CYCLIC_GRAPH /joints/third/child: Link "base" cannot be the child of joint "third".',
    ],
  ],
  [
    'links apart from the root, in a cycle or not',
    {
      ...rowOf({ a: turning, b: turning, c: turning, d: turning }),
      joints: {
        apart: { ...hinge, parent: 'a', child: 'b' },
        there: { ...hinge, parent: 'c', child: 'd' },
        back: { ...hinge, parent: 'd', child: 'c' },
      },
    },
    [
      'DISCONNECTED_LINK /links/a: Link "a" is not connected to root "base".',
      'DISCONNECTED_LINK /links/b: Link "b" is not connected to root "base".',
      'CYCLIC_GRAPH /links/c: Link "c" lies on or below a cycle of joints.',
      'CYCLIC_GRAPH /links/d: Link "d" lies on or below a cycle of joints.',
    ],
  ],
  [
    'couplings in a circle, but not what hangs on it',
    gears([linear('a', 'b'), linear('b', 'a'), linear('b', 'c')]),
    [
      'CYCLIC_COUPLING /couplings/0: "b" drives itself through couplings.',
      'CYCLIC_COUPLING /couplings/1: "a" drives itself through couplings.',
    ],
  ],
  [
    'a coupling of a coordinate with itself',
    gears([linear('a', 'a')]),
    ['CYCLIC_COUPLING /couplings/0: "a" drives itself through couplings.'],
  ],
  [
    'couplings and animations of what is driven already or missing',
    {
      ...gears([linear('a', 'b'), linear('c', 'b'), linear('a', 'x')]),
      animations: [
        { id: 'run', duration: 1, keyframes: [{ time: 0, coordinates: { b: 1, y: 1 } }] },
      ],
    },
    [
      'DRIVEN_FOLLOWER /couplings/1/follower: "b" is already the follower of another coupling.',
      'UNKNOWN_DEGREE_OF_FREEDOM /couplings/2/follower: Degree of freedom "x" does not exist.',
      'DRIVEN_FOLLOWER /animations/0/keyframes/0/coordinates/b: "b" is a coupling follower; animate its driver instead.',
      'UNKNOWN_DEGREE_OF_FREEDOM /animations/0/keyframes/0/coordinates/y: Degree of freedom "y" does not exist.',
    ],
  ],
  [
    'limits that exclude the pose as built',
    gears([linear('a', 'b', 1, 5)], {
      b: { ...turning, limits: { lower: 0, upper: 3 } },
      c: { ...turning, type: 'cylindrical', limits: { translation: { lower: 1 } } },
    }),
    [
      'INVALID_LIMITS /joints/b/limits: "b" is 5 at the as-built pose, outside its limits [0, 3].',
      'INVALID_LIMITS /joints/c/limits/translation: "c.translation" is 0 at the as-built pose, outside its limits [1, Infinity].',
    ],
  ],
];
// `test.for` hands over the row as one argument instead of spreading it, hence the destructuring.
// The `%s` takes the first entry, the name.
test.for(faults)('reports %s', ([, input, expected]) => {
  const admission = admitMechanism(input);
  // An input that is admitted by mistake gives an empty list, so the comparison below fails and
  // prints the faults that were expected.
  const issues = admission.status === 'invalid' ? admission.issues : [];
  // The whole list is compared: a fault too many, one too few or a different order fails the row.
  expect(issues.map(({ code, path, message }) => `${code} ${path}: ${message}`)).toEqual(expected);
  // The wording of the recovery is left open here, only that it ends as a sentence. On an empty
  // list `every` is true, so this line alone would not notice an admitted input.
  expect(issues.every(({ recovery }) => recovery.endsWith('.'))).toBe(true);
});

// These rows lie just inside the rules that the faults above break: equal times count as sorted,
// one bound may stand alone, and a ball may have limits if lower = −upper.
test.for<[name: string, input: unknown]>([
  ['a single link', { ...box, links: { base: { components: [] } }, joints: {} }],
  ['keyframes at one time', playing({ keyframes: framesAt(0, 1, 1, 2) })],
  ['a single bound', hingeWith({ limits: { upper: 1 } })],
  [
    'symmetric limits of a ball',
    rowOf({ ball: { type: 'spherical', origin: [0, 0, 0], limits: { lower: -1, upper: 1 } } }),
  ],
  [
    'joints that turn nothing without an origin',
    rowOf({ a: { type: 'fixed' }, b: { type: 'prismatic', axis: [0, 0, 1] } }),
  ],
  ['members that are undefined', hingeWith({ limits: undefined })],
])('admits %s', ([, input]) => {
  // `toEqual` ignores members that are undefined. The row with `limits: undefined` needs that,
  // because the admitted copy went through JSON and no longer has the key.
  expect(admitMechanism(input)).toEqual({ status: 'admitted', mechanism: input });
});

test('what is admitted no longer changes with its source', () => {
  // Other tests share `box`, so the change is made to a clone. The cast makes `root` writable.
  const source = structuredClone(box) as { root: string };
  const admission = admitMechanism(source);
  source.root = 'lid';
  expect(admission).toMatchObject({ mechanism: { root: 'base' } });
  // Plans are kept under the frozen copy, not under the source, so the changed source is checked
  // afresh. It fails because its root "lid" is also the child of the hinge.
  expect(admitMechanism(source).status).toBe('invalid');
});

// The coupling of c comes first although it depends on b, which is coupled only in the second
// entry.
test('folds chains of linear couplings, whatever their order', () => {
  const plan = planOf(gears([linear('b', 'c', 2, 1), linear('a', 'b', 3, 4)]));
  const c = plan.dofIndex.get('c')!;
  // With b = 3a + 4 and c = 2b + 1, c is 2(3a + 4) + 1 = 6a + 9, hence the gain 6 and the bias 9.
  expect([plan.linear[c], plan.gain[c], plan.bias[c]]).toEqual([1, 6, 9]);
  // The source is the root driver a, not b, the direct driver: folding takes out the step between.
  // `source` holds an index into `degreesOfFreedom`.
  expect(plan.degreesOfFreedom[plan.source[c]!]?.id).toBe('a');
});

// Curves don't fold into one gain and bias as linear couplings do, so each step of the chain
// remains. Code that called itself once per coupling could run out of stack at this length.
test('a chain of cams as long as the mechanism is large', () => {
  const ids = Array.from({ length: 20_000 }, (_, index) => `cam ${index}`);
  // A driver at 90 is a quarter through the period, position 0.5 of 2 samples, and gives 45. A
  // driver at 0 gives 0, so the whole chain rests at 0 as built.
  const curve = { driverPeriod: 360, values: [0, 90] };
  // `slice(1)` shifts the followers by one against the drivers: index 0 pairs the driver "cam 0"
  // with the follower "cam 1". This makes 19,999 couplings and leaves "cam 0" free.
  const couplings = ids
    .slice(1)
    .map((follower, index) => ({ driver: ids[index]!, follower, curve }));
  const joints = Object.fromEntries(ids.map((id) => [id, turning]));
  expect(admitMechanism(rowOf(joints, { couplings })).status).toBe('admitted');
});

// The coordinates are only named here, and no joint stands behind them. Animations that are
// undefined count as none.
test('checks motion whose joints are still to come', () => {
  const motion = { coordinates: ['a', 'b'], couplings: [linear('a', 'b')], animations: undefined };
  expect(validateMechanismMotion(motion)).toEqual([]);
  // Without b among the coordinates, the follower is unknown. `toMatchObject` still demands
  // exactly one issue, but compares only the members listed.
  expect(validateMechanismMotion({ ...motion, coordinates: ['a'] })).toMatchObject([
    { code: 'UNKNOWN_DEGREE_OF_FREEDOM', path: '/couplings/0/follower' },
  ]);
  // An object in place of the list is a fault of shape. Such faults are returned before couplings
  // are compared with the coordinates.
  expect(validateMechanismMotion({ ...motion, couplings: {} })).toMatchObject([
    { code: 'INVALID_SHAPE', path: '/couplings' },
  ]);
});

/**
 * Throws the first fault of a refused mechanism, so a mistake in a test's own input shows its
 * message. Past that check the type is narrowed to the admitted result.
 */
function planOf(mechanism: MechanismDocument) {
  const analysis = analyzeMechanism(mechanism);
  if (analysis.status === 'invalid') throw new Error(analysis.issues[0]?.message);
  return analysis.plan;
}

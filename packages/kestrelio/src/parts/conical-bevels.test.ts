import { expect, test } from 'vitest';
import { Axis, Box, Cylinder, type Edge, type Part } from '../index.ts';
import { _conicalBevel } from './conical-bevels.ts';

const { PI } = Math;
const isCircle = (edge: Edge) => edge.geomType === 'circle';
const isFoot = (edge: Edge) => edge.convexity === 'concave';
const plate = () => Box(40, 40, 10);
const frustum = (r1: number, r2: number, height: number) =>
  (PI * height * (r1 ** 2 + r1 * r2 + r2 ** 2)) / 3;

const bevels: [
  what: string,
  make: () => Part,
  pick: (e: Edge) => boolean,
  size: number,
  to: number,
][] = [
  ['a pin to its tip', () => Cylinder(10, 10), ({ start }) => start.z > 0, 10, frustum(10, 0, 10)],
  ['both rims of a pin', () => Cylinder(10, 10), isCircle, 5, 2 * frustum(10, 5, 5)],
  [
    'both rims of a hole',
    () => plate().cut(Cylinder(5, 10)),
    isCircle,
    5,
    16_000 - 2 * frustum(10, 5, 5),
  ],
  [
    'the foot of a pin to its top',
    () => plate().fuse(Cylinder(5, 10).translate([0, 0, 10])),
    isFoot,
    10,
    16_000 + frustum(15, 5, 10),
  ],
  [
    'the foot of a pit to its rim',
    () => plate().cut(Cylinder(5, 10).translate([0, 0, 7])),
    isFoot,
    3,
    16_000 - frustum(5, 2, 3),
  ],
];

test.each(bevels)('bevels %s, where the kernel gives up', (_, make, pick, size, volume) => {
  const part = make();
  const bevelled = part.chamfer(part.edges().filter(pick), size);
  expect(bevelled.volume).toBeCloseTo(volume, 6);
  expect(bevelled.check()).toEqual([]);
});

test('rings are for whole circles, and end at their axis', () => {
  const pin = Cylinder(5, 20);
  const rim = pin.edges().find(isCircle)!;
  expect(_conicalBevel(rim, 5)!.volume).toBeCloseTo(125 * PI - frustum(5, 0, 5), 6);
  expect(_conicalBevel(rim, 5.1)).toBeNull();
  expect(_conicalBevel(Cylinder(5, 20, { arcSize: 180 }).edges().find(isCircle)!, 1)).toBeNull();
  expect(() => pin.chamfer(rim, 6)).toThrow(/^chamfer: .*the length may be too large/);
});

test('edges between two bevels are circles however the part lies', () => {
  const pin = Cylinder(10, 10)
    .rotate(new Axis([1, 2, 3], [0.3, 0.5, 0.7]), 33.3)
    .translate([101.1, 202.7, 33.3]);
  const bevelled = pin.chamfer(pin.edges().filter(isCircle), 5);
  expect(bevelled.edges().map((edge) => edge.geomType)).toEqual(['circle', 'circle', 'circle']);
  expect(bevelled.volume).toBeCloseTo(2 * frustum(10, 5, 5), 6);
  expect(bevelled.check()).toEqual([]);
});

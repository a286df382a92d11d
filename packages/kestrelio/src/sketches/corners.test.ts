/*
 * Checks rounded and cut corners by area where holes and islands are near, and on an outline with
 * rounded coordinates. What a changed corner leaves behind or swallows must go, and what it would
 * run through must stop the operation.
 */
import { expect, test } from 'vitest';
import { Circle, Line, Polygon, Rectangle, type Sketch, ThreePointArc, Wire } from '../index.ts';

const { PI } = Math;
/**
 * An L with arms 5 wide and an area of 100 + 75 = 175. Its one inner corner is at (5, 5).
 */
const angle = () => Polygon([0, 0], [20, 0], [20, 5], [5, 5], [5, 20], [0, 20]);
const disc = (x: number, y: number, radius: number) => Circle(radius).translate([x, y, 0]);

// A chamfer of 6 removes a triangle of 18 per corner. The hole around (8, 8) lies wholly outside
// the cut x + y = 14, so it adds nothing. Filling the inner corner adds 100·(1 - π/4) and covers
// the island.
test.each<[what: string, make: () => Sketch, area: number]>([
  [
    'a hole beyond a corner that is cut off',
    () =>
      Rectangle(20, 20)
        .cut(disc(8, 8, 1))
        .chamfer(6),
    400 - 4 * 18,
  ],
  [
    'an island in a corner that is filled',
    () =>
      angle()
        .fuse(disc(6, 6, 0.5))
        .fillet(10, [5, 5]),
    175 + 100 * (1 - PI / 4),
  ],
])('%s goes', (_, make, area) => {
  const sketch = make();
  expect(sketch.area).toBeCloseTo(area, 9);
  expect(sketch.faces().length).toBe(1);
});

test('a corner that would run through a hole or an island is refused', () => {
  // Its centre is on the cut x + y = 14, so the new edge would go right through the hole.
  const holed = Rectangle(20, 20).cut(disc(7, 7, 1));
  expect(() => holed.chamfer(6)).toThrow('chamfer: 6 does not fit: the outline would run into');
  const split = angle().fuse(disc(8.5, 8.5, 1));
  expect(() => split.fillet(10, [5, 5])).toThrow('fillet: 10 does not fit');
});

test('all corners are those that a person sees, however a drawing rounds its coordinates', () => {
  for (const digits of [3, 4, 5, 6]) {
    // 30 × 20 with one corner rounded by 6, turned by 17°.
    const at = (x: number, y: number) =>
      [
        0.9563047559630354 * x - 0.2923717047227367 * y,
        0.2923717047227367 * x + 0.9563047559630354 * y,
      ].map((value) => Number(value.toFixed(digits))) as [number, number];
    const middle = 6 * (1 - Math.SQRT1_2);
    const [from, to, end] = [at(24, 0), at(30, 6), at(30, 20)];
    const sketch = new Wire([
      Line(at(0, 0), from),
      ThreePointArc(from, at(30 - middle, middle), to),
      Line(to, end),
      Line(end, at(0, 20)),
      Line(at(0, 20), at(0, 0)),
    ]).toSketch();
    // Where the arc meets its lines, rounding leaves a tiny turn that must not count as a corner.
    // So three corners change, not five, and a chamfer makes 8 edges out of 5.
    const whole = 600 - 36 * (1 - PI / 4);
    expect(sketch.fillet(1).area).toBeCloseTo(whole - 3 * (1 - PI / 4), 1);
    expect(sketch.chamfer(1).area).toBeCloseTo(whole - 1.5, 1);
    expect(sketch.chamfer(1).edges().length).toBe(8);
  }
});

/*
 * Draws outlines with `Profile` and checks what `close()` and `wire()` make of them. The first
 * table gives area and edge kinds for each way of drawing, and the last one gives calls that must
 * throw, with the start of their messages. The tests between them cover cut corners, the heading
 * after arcs, and that a step leaves the earlier drawing usable.
 */
import { expect, test } from 'vitest';
import { Profile } from '../index.ts';

const { PI, sqrt } = Math;
const pen = () => new Profile();

/**
 * Every outline is closed by the loop below, so the edges may include a closing line that the
 * steps don't show. The U-turn draws 6 to the right, a half circle of radius 2 and 6 back. The
 * closing line completes a 6 by 4 rectangle with half a disc at its end: 24 + 2π. The two tangent
 * arcs are halves of one circle and must come out as a single edge.
 */
const outlines: [what: string, make: () => Profile, area: number, edges: string][] = [
  [
    'lines to points and to coordinates',
    () => pen().lineTo(6, 0).lineTo([6, 4]).lineTo({ x: 0 }),
    24,
    'line line line line',
  ],
  [
    'runs along the heading',
    () => pen().forward(6).turn(90).forward({ y: 4 }).turn(90).forward(6),
    24,
    'line line line line',
  ],
  [
    'a U-turn',
    () => pen().forward(6).arc(2, 180).forward({ x: 0 }),
    24 + 2 * PI,
    'circle line line line',
  ],
  ['a whole circle', () => pen().arc(3, -360), 9 * PI, 'circle'],
  ['a tangent arc the long way round', () => pen().arcTo(0, 4).arcTo([0, 0]), 4 * PI, 'circle'],
  [
    'an arc through a point',
    () => pen().arcTo(10, 0, { through: [5, -5] }),
    12.5 * PI,
    'circle line',
  ],
  [
    'a heading of its own',
    () => new Profile([1, 1], { heading: 90 }).forward(2).turn(-90).forward(2),
    2,
    'line line line',
  ],
  [
    'a heading alone',
    () => new Profile({ heading: 180 }).forward(2).lineTo({ y: 2 }),
    2,
    'line line line',
  ],
];
for (const [what, make, area, kinds] of outlines) {
  test(`draws ${what}`, () => {
    const sketch = make().close();
    expect(sketch.area).toBeCloseTo(area, 9);
    // The kinds are sorted, so the comparison doesn't depend on where the outline starts or which
    // way it runs.
    expect(
      sketch
        .edges()
        .map((edge) => edge.geomType)
        .toSorted()
        .join(' '),
    ).toBe(kinds);
    // The circle drawn with -360 degrees runs clockwise, and its face must still look along +Z.
    expect(sketch.faces().one().normalAt().z).toBe(1);
  });
}

test('rounds the corners and leaves smooth joints alone', () => {
  const drawing = pen().forward(6).arc(2, 180).forward({ x: 0 });
  // Only the two corners at x = 0 are sharp, as the arc joins its lines smoothly. A fillet of 1
  // takes 1 - π/4 from each, a chamfer of 1 takes 1/2.
  expect(drawing.close({ fillet: 1 }).area).toBeCloseTo(24 + 2 * PI - 2 + PI / 2, 9);
  expect(drawing.close({ chamfer: 1 }).area).toBeCloseTo(24 + 2 * PI - 1, 9);
  // The closing line is 4 long and has a corner at both ends, each of which would need 3.
  expect(() => drawing.close({ fillet: 3 })).toThrow(
    /^close: fillet: 3 does not fit: it takes 6 of the closing line, which is 4 long$/,
  );
});

test('a drawing stays as it is, and its path can stay open', () => {
  const first = pen().forward(5);
  const wire = first.turn(90).forward(2).wire();
  // `first` is still 5 long after the longer drawing was made from it.
  expect([wire.length, wire.isClosed, first.wire().length]).toEqual([7, false, 5]);
  expect(first.arc(1, 90).heading).toBeCloseTo(90, 12);
  // From heading 0, the tangent arc to (2, 2) is a quarter circle of radius 2, so it ends pointing
  // straight up.
  expect(pen().arcTo(2, 2).heading).toBeCloseTo(90, 12);
  // The through point lies to the left of the straight line to the end, so the arc bends to the
  // right and comes out pointing slightly downwards.
  expect(pen().arcTo(1, 1 / sqrt(3), { through: [0.5, 0.5] }).heading).toBeLessThan(0);
});

/**
 * The casts let calls through that the types forbid, to test the checks at run time. In the row
 * with the crossing, the closing line from (5, 3) to (0, 0) meets the second segment halfway, at
 * (2.5, 1.5). The last two rows touch members that exist on sketches but not on a drawing.
 */
const refusals: [make: () => unknown, message: string][] = [
  [
    () => pen().lineTo(0, 0),
    'lineTo(0, 0): the segment has no length (the pen is already at (0, 0))',
  ],
  [
    () => pen().lineTo(...([1, 2, { x: 3 }] as unknown as [number, number])),
    'lineTo: give a point, or { x: ... } and/or { y: ... }, not both',
  ],
  [
    () => pen().lineTo(5 as never),
    'lineTo: give the point as lineTo(x, y) or lineTo([x, y]); for a line to one coordinate use lineTo({ x: ... })',
  ],
  [
    () => pen().forward({ x: 1, y: 2 }),
    'forward: give exactly one of length, { x: ... } or { y: ... }',
  ],
  [() => pen().forward(-1), 'forward: the length must be positive (got -1); turn(180) to go back'],
  [
    () => pen().turn(90).forward({ x: 4 }),
    'forward({ x: 4 }): the heading 90 degrees runs parallel to the Y axis, so x never changes; turn first, or use lineTo({ x: ... })',
  ],
  [
    () => pen().forward({ x: -4 }),
    'forward({ x: -4 }): x = -4 lies behind the pen (it is at x = 0, heading 0 degrees); turn first, or use lineTo',
  ],
  [
    () => pen().arc(-1, 90),
    'arc(-1, 90): the radius must be positive; the sign of the angle sets the direction',
  ],
  [() => pen().arc(1, 360.5), 'arc(1, 360.5): the angle must be between -360 and 360 and not 0'],
  [() => pen().arcTo(0, 0), 'arcTo(0, 0): the end point is where the pen is'],
  [() => pen().arcTo(5, 0), 'arcTo(5, 0): the point lies straight ahead on the heading 0 degrees'],
  [
    () => pen().arcTo(-5, 0),
    'arcTo(-5, 0): the point lies straight behind the pen (heading 0 degrees)',
  ],
  [
    () => pen().arcTo(4, 0, { through: [2, 0] }),
    'arcTo(4, 0, { through: [2, 0] }): the pen, the through point and the end lie on one line',
  ],
  [
    () => pen().forward(5).lineTo(0, 3).lineTo(5, 3).close(),
    'close: the outline crosses or touches itself at (2.5, 1.5): segment 2, lineTo(0, 3) and the closing line',
  ],
  [() => pen().forward(5).close(), 'close: the outline crosses or touches itself'],
  [
    () => (pen() as never as { area: number }).area,
    "'Profile' object has no attribute 'area': a Profile is a drawing in progress. Call .close() for the region (a Sketch) or .wire() for the open path, and use .area on that",
  ],
  [
    () => (pen() as never as { extrude(by: number): void }).extrude(5),
    "'Profile' object has no attribute 'extrude'",
  ],
];
for (const [make, message] of refusals) {
  test(`refuses with "${message}"`, () => {
    expect(make).toThrow(message);
  });
}

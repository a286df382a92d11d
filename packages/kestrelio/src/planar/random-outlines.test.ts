/*
 * Compares the areas of rounded, bevelled and offset sketches with closed formulas. Fixed shapes
 * with corners at equal heights come first, then 25 random sketches, each an outline with a hole
 * and a separate island. Area, perimeter and the turns at the corners are enough to predict each
 * result. One seeded generator feeds all outlines, so a draw added or moved changes those after
 * it.
 */
import { expect, test } from 'vitest';
import { Circle, Polygon, Rectangle, RegularPolygon } from '../index.ts';
import { createRandom } from './fixtures/random.ts';

const { PI, abs, atan2, cos, round, sin, tan } = Math;

test('corners that are as high as others cost a sketch no holes and no pieces', () => {
  const plate = Polygon([-10, -5], [10, -5], [20, 0], [10, 5], [-10, 5]).cut(Circle(2));
  // The plate is a 20 by 10 rectangle (200) with a tip (50), less a disk of 4π. A round of radius
  // 1 takes 1 − π/4 from a right angle.
  expect(plate.fillet(1, [[-10, -5]]).area).toBeCloseTo(250 - 4 * PI - (1 - PI / 4), 9);
  const square = Rectangle(10, 10);
  const triangle = RegularPolygon(5, 3).translate([20, 0, 0]);
  const apart = square.fuse(triangle).offset(0.2);
  expect(apart.area).toBeCloseTo(square.offset(0.2).area + triangle.offset(0.2).area, 9);
  const pentagon = RegularPolygon(5, 5);
  // Sides that move inwards by 0.2 scale the pentagon about its centre: the distance to a side,
  // 5·cos 36° ≈ 4.045, shrinks by a factor of about 0.951, which counts twice for the area.
  const share = 1 - 0.2 / (5 * cos(PI / 5));
  expect(pentagon.offset(-0.2).area).toBeCloseTo(pentagon.area * share ** 2, 9);
});

type Point = readonly [x: number, y: number];

/** Corners around a place, moved onto a grid, so that some are as high as others. */
function randomOutline(random: () => number, x: number, radius: number): Point[] {
  const count = 4 + Math.floor(5 * random());
  return Array.from({ length: count }, (_, i) => {
    // With draws from 0 to 1 each corner stays in the first 40% of its sector, so the angles rise
    // and the outline runs counterclockwise.
    const angle = ((i + 0.4 * random()) / count) * 2 * PI;
    const away = radius * (1 + 0.4 * random());
    return [round(2 * (x + away * cos(angle))) / 2, round(2 * away * sin(angle)) / 2];
  });
}

/** The angles of an outline's corners in radians, positive where it turns to the left. */
function turnsOf(outline: readonly Point[]): number[] {
  return outline.map(([x, y], i) => {
    const [a, b] = [outline.at(i - 1)!, outline[(i + 1) % outline.length]!];
    const [dx, dy, ex, ey] = [x - a[0], y - a[1], b[0] - x, b[1] - y];
    return atan2(dx * ey - dy * ex, dx * ex + dy * ey);
  });
}

test('random regions that are rounded, bevelled and offset have the area of the formula', () => {
  const random = createRandom(101);
  for (let trial = 0; trial < 25; trial += 1) {
    const outer = randomOutline(random, 0, 15);
    const hole = randomOutline(random, 0, 4);
    const island = randomOutline(random, 40, 6);
    const sketch = Polygon(...outer)
      .cut(Polygon(...hole))
      .fuse(Polygon(...island));
    // Seen from the material, a hole's corners turn the other way. The outer outline goes first
    // because `turns.slice(0, 1)` must belong to `outer[0]`, the corner that is rounded alone.
    const turns = [...turnsOf(outer), ...turnsOf(island), ...turnsOf(hole).map((turn) => -turn)];
    const { area } = sketch;
    const perimeter = [...sketch.edges()].reduce((sum, { length }) => sum + length, 0);
    const size = 0.1;
    /** What an offset adds: strips along the sides, and what corners add or take away. */
    const moved = (by: number, opens: (turn: number) => number) =>
      area +
      by * perimeter +
      by * by * turns.reduce((sum, turn) => sum + (turn * by > 0 ? opens(turn) : tan(turn / 2)), 0);
    // A right angle loses 0.01·(1 − π/4) ≈ 0.0021. A turn to the right gives a negative loss, as
    // rounding fills it.
    const lostByRounds = (turn: number) => size * size * (tan(turn / 2) - turn / 2);
    const lostByBevels = (turn: number) => (size * size * sin(turn)) / 2;
    const without = (lost: (turn: number) => number, at = turns) =>
      area - at.reduce((sum, turn) => sum + lost(turn), 0);
    const [corner] = outer;
    for (const [what, result, expected] of [
      ['all rounds', sketch.fillet(size), without(lostByRounds)],
      ['one round', sketch.fillet(size, corner), without(lostByRounds, turns.slice(0, 1))],
      ['all bevels', sketch.chamfer(size), without(lostByBevels)],
      ['grown', sketch.offset(size), moved(size, (turn) => turn / 2)],
      ['shrunk', sketch.offset(-size), moved(-size, (turn) => turn / 2)],
      ['grown sharply', sketch.offset(size, { corners: 'sharp' }), moved(size, (t) => tan(t / 2))],
    ] as const) {
      expect(abs(result.area - expected), `${what} in trial ${trial}`).toBeLessThan(1e-6);
    }
  }
});

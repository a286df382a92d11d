/*
 * Folds random blanks and lays them flat again, to see that area, length and thickness come back.
 * The seed decides the blank, its thickness, the number of folds and their angles, so a failing
 * case can be run again by itself. A second test holds the borders: plates with coaxial cut-outs
 * have no bends, while a tube, a plate with a boss and a half pipe are refused.
 */
import { createRandom, trialSeeds } from '@zorlen/core/testing';
import { expect, test } from 'vitest';
import {
  Axis,
  Circle,
  flatPattern,
  fold,
  Rectangle,
  RoundedRectangle,
  type Sketch,
  Slot,
  Z,
} from '../index.ts';

/** A blank with what workshops cut into it: holes in its corners, round or long, and windows with rounded corners. */
function createBlank(random: (end: number) => number) {
  const [length, width, radius] = [110 + random(60), 40 + random(30), 5 + random(5)];
  const corners = [-1, 1].flatMap((x) => [-1, 1].map((y) => [x, y] as const));
  const cutouts = corners.flatMap(([x, y]): Sketch[] => {
    const place = [x * (length / 2 - radius), y * (width / 2 - radius), 0] as const;
    const size = 1 + random(3);
    const hole = [Circle(size), Slot(2 * size + 3, 2 * size).rotate(Z, 90 * random(2))];
    return random(4) === 0 ? [] : [hole[random(2)]!.translate(place)];
  });
  // Two windows in line, beside the bend, and one of them with a hole's radius around the same place.
  const window = RoundedRectangle(14, 10 + random(8), 2 + random(3));
  const cuts = [...cutouts, window.translate([14, 0, 0]), Slot(14, 6).translate([-14, 0, 0])];
  return { blank: RoundedRectangle(length, width, radius).cut(...cuts), length };
}

// SEEDS=1-60 tries more.
test.for(trialSeeds(1, 2, 3, 4, 5, 6))('a folded blank comes back flat (seed %i)', (seed) => {
  const random = createRandom(seed * 7919);
  const { blank, length } = createBlank(random);
  const thickness = 1 + random(3) / 2;
  let part = blank.extrude(thickness);
  // `slice(0)` keeps both sides and `slice(1)` the right one alone, so at least one fold is made
  // and the check for bends below has something to find.
  for (const side of [-1, 1].slice(random(2))) {
    // The line lies 22 from the end, on the top face. At a length of 110 that is x = 33, clear of
    // the window that ends at 21, while the corner holes are centred beyond the line, nearer to
    // the end.
    const line = new Axis([side * (length / 2 - 22), 0, thickness], [0, -side, 0]);
    part = fold(part, line, 30 + random(61), { radius: 1 + random(3) });
  }
  const flat = flatPattern(part);
  expect(flat.bends.length).toBeGreaterThan(0);
  expect(flat.thickness).toBeCloseTo(thickness, 9);
  expect(flat.outline.area / blank.area).toBeCloseTo(1, 5);
  expect(flat.size.x).toBeCloseTo(length, 4);
});

test('cut-outs around one axis are no bends, and what is no sheet stays refused', () => {
  const flat = [
    Circle(10).cut(Circle(5)), // a washer
    Slot(40, 16).cut(...[-12, 12].map((x) => Circle(4).translate([x, 0, 0]))), // a link
    Slot(40, 16).cut(Slot(30, 6)),
  ];
  for (const outline of flat) {
    const pattern = flatPattern(outline.extrude(2));
    expect(pattern.outline.area).toBeCloseTo(outline.area, 6);
    expect(pattern.bends).toEqual([]);
  }
  const ring = Circle(12).cut(Circle(10));
  const bored = RoundedRectangle(60, 40, 8)
    .extrude(2)
    .fuse(Circle(6).cut(Circle(3)).extrude(8));
  const halfPipe = ring.cut(Rectangle(40, 20).translate([0, -10, 0])).extrude(40);
  for (const part of [ring.extrude(40), bored, halfPipe]) {
    expect(() => flatPattern(part)).toThrow(/^flatPattern: /);
  }
});

/*
 * Checks that outlines survive the way into kernel sketches through `build` and back through
 * `sketchLoops`. Random outlines are laid on random planes, read back and compared segment by
 * segment, both directly and after mirroring. As a loop may come back beginning at another
 * segment, `expectSame` first turns it to the expected start.
 */
import { expect, test } from 'vitest';
import { Axis, Plane } from '../index.ts';
import { build, sketchLoops } from './bridge.ts';
import { type Complex, cis } from './complex.ts';
import { assemble } from './corners.ts';
import { createRandom } from './fixtures/random.ts';
import { Frame } from './frame.ts';
import { type Loop, reversedLoop } from './pieces.ts';
import { Arc2, Line2, type Seg } from './segments.ts';

/** A star with some corners rounded, so that lines and arcs follow each other. */
function randomOutline(random: () => number): Seg[] {
  const count = 3 + Math.floor(random() * 7);
  // Each corner keeps to its own sector, so the angles rise from one to the next: of 5 corners,
  // number 2 lies between 144° and 201.6°, at a distance of 10 to 30.
  const points = Array.from({ length: count }, (_, i) =>
    cis(((i + 0.8 * random()) * 2 * Math.PI) / count).scale(10 + 20 * random()),
  );
  const sides = points.map((point, i) => new Line2(point, points[(i + 1) % count]!));
  const corners = sides.flatMap((_, i) =>
    random() < 0.5
      ? [[i, { kind: 'fillet', size: 0.1 + random(), label: '' } as const] as const]
      : [],
  );
  return assemble(sides, [], new Map(corners), true, 1e-9, String)[0];
}

function randomPlane(random: () => number): Plane {
  const vector = () => [random() - 0.5, random() - 0.5, random() - 0.5];
  return new Plane(
    vector().map((part) => part * 200),
    vector(),
    vector(),
  );
}

/** The loop from the segment on that starts at a point. */
function startingAt(loop: Loop, point: Complex): Loop {
  const at = loop.findIndex(({ start }) => start.sub(point).abs() < 1e-6);
  return [...loop.slice(at), ...loop.slice(0, at)];
}

const sizesOf = (s: Seg) =>
  s instanceof Arc2 ? [s.c.re, s.c.im, s.r, s.sweep] : [s.start.re, s.start.im, s.end.re, s.end.im];

function expectSame(loop: Loop, expected: Loop): void {
  const turned = startingAt(loop, expected[0]!.start);
  // Kinds are compared first, because the numbers of an arc and those of a line mean different
  // things.
  expect(turned.map(({ kind }) => kind)).toEqual(expected.map(({ kind }) => kind));
  for (const [i, s] of turned.entries()) {
    for (const [at, size] of sizesOf(s).entries()) {
      expect(Math.abs(size - sizesOf(expected[i]!)[at]!)).toBeLessThan(1e-9);
    }
  }
}

test('outlines come back from the kernel as they were, in any plane and after mirrors', () => {
  const random = createRandom(58);
  for (let round = 0; round < 200; round += 1) {
    const outline = randomOutline(random);
    const fr = new Frame(randomPlane(random));
    const sketch = build([[outline, []]], fr);
    const [, [face]] = sketchLoops(sketch);
    expectSame(face![0], outline);

    const { origin, xDir } = sketch.plane;
    // Two mirrors in the same axis cancel out, so the first outline is expected again.
    const mirrored = sketch.mirror(new Axis(origin, xDir)).mirror(new Axis(origin, xDir));
    expectSame(sketchLoops(mirrored)[1][0]![0], outline);
    const behind = sketch.mirror(sketch.plane);
    const [, [back]] = sketchLoops(behind);
    const [zero, one] = [cis(0).sub(cis(0)), cis(0)];
    // Reflection turns round the way a loop runs, while `sketchLoops` gives outer loops
    // counterclockwise, so the expected loop is reversed as well.
    expectSame(back![0], reversedLoop(outline.map((s) => s.reflected(zero, one))));
    for (const one of [sketch, mirrored, behind]) one.dispose();
  }
});

test('a region is read from its sketch once', () => {
  const sketch = build([[randomOutline(createRandom(1)), []]], new Frame(Plane.XY));
  // `toBe` asks for the very same object, where a second reading would make an equal but new one.
  expect(sketchLoops(sketch)).toBe(sketchLoops(sketch));
});

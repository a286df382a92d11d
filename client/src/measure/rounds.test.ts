/*
 * Checks that the pieces of a rim come together as one circle, even where the rim of another solid
 * runs through the same points. The first test draws arcs by hand as line segments with edge
 * groups, then follows the rim from either half of a hole. The second cuts two equal cylinders
 * with a plane and expects a whole circle from the outline of each.
 */
import {
  BufferGeometry,
  CylinderGeometry,
  Float32BufferAttribute,
  LineSegments,
  Mesh,
  Plane,
  Vector3,
} from 'three';
import { expect, test } from 'vitest';
import { createSectionLines } from '../geometry/section-lines.ts';
import { edgeAt, edgeWithId } from './edges.ts';
import { describeEdge } from './features.ts';
import { followRound, isClosed } from './rounds.ts';

type Arc = readonly [from: number, to: number];

/** Arcs of one circle with a radius of 4 mm, each an edge by itself. */
function drawArcs(arcs: readonly Arc[]): LineSegments {
  const ends: Vector3[] = [];
  const edgeGroups = arcs.map(([from, to], edgeId) => {
    // Counted in numbers of the position array, three to a point, and read before this arc adds
    // its ends. A half circle in steps of ten degrees has 18 segments, so 36 ends: the first half
    // has a count of 108, and the second starts at 108.
    const start = 3 * ends.length;
    const steps = Math.abs(to - from) / 10;
    const pointAt = (step: number) => {
      const angle = ((from + ((to - from) * step) / steps) * Math.PI) / 180;
      return new Vector3(Math.cos(angle), Math.sin(angle), 0).multiplyScalar(0.004);
    };
    for (let step = 0; step < steps; step += 1) ends.push(pointAt(step), pointAt(step + 1));
    return { start, count: 3 * ends.length - start, edgeId };
  });
  const geometry = new BufferGeometry();
  const positions = ends.flatMap((end) => end.toArray());
  geometry.setAttribute('position', new Float32BufferAttribute(positions, 3));
  geometry.userData = { edgeGroups };
  return new LineSegments(geometry);
}

const halves: readonly Arc[] = [
  [0, 180],
  [180, 360],
];

test.each<[name: string, others: readonly Arc[]]>([
  ['alone', []],
  ['with a pin in it', [[0, 360]]],
  ['with a pin in it that points down', [[360, 0]]],
  ['with a pin in it that is turned', [[180, -180]]],
  [
    'with a pin in it that consists of other halves',
    [
      [180, 45],
      [45, -180],
    ],
  ],
])('a hole of two halves is one circle, %s', (_, others) => {
  // `followRound` takes the first edge that fits, so the other arcs come once after the halves and
  // once before them.
  for (const arcs of [
    [...halves, ...others],
    [...others, ...halves],
  ]) {
    const shape = drawArcs(arcs);
    for (const half of halves) {
      // `drawArcs` numbers its edges by their place in the list, and `indexOf` finds the half by
      // identity, so the place serves as its id.
      const points = followRound(shape, edgeWithId(shape, arcs.indexOf(half))!);
      expect(describeEdge(points)).toMatchObject({ kind: 'arc', isWhole: true });
      expect(isClosed(points)).toBe(true);
    }
  }
});

test('a pin and its hole are a circle each where both are cut open', () => {
  const solids = [1, 2].map(() => new Mesh(new CylinderGeometry(0.003, 0.003, 0.01)));
  const plane = new Plane(new Vector3(0, 1, 0), 0.001);
  const outlines = createSectionLines(solids, { plane, others: [] });
  expect(outlines.map((lines) => describeEdge(edgeAt(lines, 5).points))).toEqual(
    solids.map(() =>
      expect.objectContaining({ kind: 'arc', isWhole: true, radius: expect.closeTo(0.003, 6) }),
    ),
  );
});

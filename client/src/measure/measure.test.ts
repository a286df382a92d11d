/*
 * Pins down the numbers that people read when they pick one or two features. Small helpers build
 * features from points, triangles or bare values, and tables pass them to `measure`. Its findings
 * are compared as text, or their first one goes on to `alongAxes`, which splits a distance by
 * axis, or to `seenFrom`, which tells it as seen along a direction. Lengths have no unit here, and
 * angles are in degrees.
 */
import { BoxGeometry, CylinderGeometry, Vector3, type BufferGeometry } from 'three';
import { expect, test } from 'vitest';
import { describeEdge, describeFace, type Feature } from './features.ts';
import { alongAxes, measure, seenFrom } from './findings.ts';

const at = (x: number, y: number, z: number) => new Vector3(x, y, z);
const corner = (x: number, y: number, z: number): Feature => ({ kind: 'corner', at: at(x, y, z) });
/**
 * The point between lies at 0.3 of the way, not halfway, so a straight edge must be recognised
 * without even spacing.
 */
const edge = (from: Vector3, to: Vector3) => describeEdge([from, from.clone().lerp(to, 0.3), to]);
/**
 * Thirteen points make twelve steps: 7.5 degrees each for a quarter, 30 for a whole circle. At 360
 * degrees the last point meets the first only up to rounding.
 */
const arc = (radius: number, degrees: number, z = 0) =>
  describeEdge(
    Array.from({ length: 13 }, (_, index) => {
      const angle = ((index / 12) * degrees * Math.PI) / 180;
      return at(radius * Math.cos(angle), radius * Math.sin(angle), z);
    }),
  );
/**
 * Normals may come in any length, such as (1, 0, 1). `normalize` changes the given vector itself,
 * so pass a fresh one.
 */
const face = (normal: Vector3, through = at(0, 0, 0)): Feature => ({
  kind: 'plane',
  at: through,
  normal: normal.normalize(),
});

/**
 * Both sizes are half axes. The 72 chords add up to slightly less than the true curve, hence
 * 63.284 for 10 and 10.15.
 */
const oval = (width: number, height: number) =>
  describeEdge(
    Array.from({ length: 73 }, (_, index) => {
      const angle = (index * Math.PI) / 36;
      return at(width * Math.cos(angle), height * Math.sin(angle), 0);
    }),
  );

/** The outside of a tube, whose triangles lean around the hole. */
function crossed(radius: number, holeRadius: number): Feature {
  const corners: Vector3[] = [];
  for (let index = 0; index < 36; index += 1) {
    const [one, next] = [index, index + 1].map((step) => (step * Math.PI) / 18);
    const onWall = (angle: number, height: number) =>
      at(radius * Math.cos(angle), radius * Math.sin(angle), height);
    // Step 9 is at 90 degrees, the middle of the hole. With a hole radius of 3, the steps 7 to 11
    // are bent by 1, 2, 3, 2 and 1, the others by 0.
    const bent = Math.max(0, holeRadius - Math.abs(index - 9)); // the rim isn't level there
    corners.push(onWall(one!, 0), onWall(next!, bent), onWall(one!, 20 - bent));
  }
  // These are the normals of the round wall, 5 degrees off those of the flat triangles, which span
  // 10 degrees each.
  const normals = corners.map(({ x, y }) => at(x, y, 0).normalize());
  return describeFace(corners, corners[0]!, normals);
}

/** The triangles of a group of the geometry, as kernels tell the faces of a solid. */
function faceOf(geometry: BufferGeometry, group: number): Feature {
  const { start, count } = geometry.groups[group]!;
  const { position } = geometry.attributes;
  // A group counts places in the index, not vertices, so each one has to be looked up there first.
  const corners = Array.from({ length: count }, (_, index) =>
    new Vector3().fromBufferAttribute(position!, geometry.index!.getX(start + index)),
  );
  return describeFace(corners, corners[0]!);
}

// An empty text means that nothing is told. Angles between faces are measured through the solid:
// normals 45 degrees apart give 180 - 45 = 135 for the chamfer, and a lean of 0.012 radians, or
// 0.688 degrees, gives 179.312.
test.each<[name: string, one: Feature, other: Feature | undefined, told: string]>([
  ['an edge', edge(at(0, 0, 0), at(3, 4, 0)), undefined, 'length 5'],
  ['a quarter of a circle', arc(2, 90), undefined, 'radius 2'],
  ['a whole circle', arc(2, 360), undefined, 'diameter 4'],
  ['a cylinder', faceOf(new CylinderGeometry(3, 3, 5, 48), 0), undefined, 'diameter 6'],
  [
    'half a cylinder',
    faceOf(new CylinderGeometry(3, 3, 5, 24, 1, true, 0, Math.PI), 0),
    undefined,
    'radius 3',
  ],
  ['a plane', faceOf(new BoxGeometry(1, 2, 3), 0), undefined, ''],
  ['corners', corner(0, 0, 0), corner(0, 0, 7), 'distance 7'],
  ['a corner and an edge', corner(0, 2, 0), edge(at(-1, 0, 0), at(-3, 0, 0)), 'distance 2'],
  ['a face and a corner', face(at(0, 0, 1)), corner(5, 5, 4), 'distance 4'],
  ['the middles of circles', arc(2, 360), arc(1, 360, 6), 'distance 6'],
  ['opposite faces', face(at(0, 0, -1)), face(at(0, 0, 1), at(1, 1, 4)), 'distance 4'],
  ['faces of a box', face(at(1, 0, 0)), face(at(0, 0, 1)), 'angle 90'],
  ['a face and its chamfer', face(at(0, 0, 1)), face(at(1, 0, 1)), 'angle 135'],
  [
    'faces of which one leans a little',
    face(at(0, 0, 1)),
    face(at(Math.sin(0.012), 0, Math.cos(0.012))),
    'angle 179.312',
  ],
  ['the rim of an oval', oval(10, 10.15), undefined, 'length 63.284'],
  ['a tube with a hole across', crossed(10, 3), undefined, 'diameter 20'],
  ['an oval and an edge', oval(10, 20), edge(at(0, 0, 5), at(1, 0, 5)), ''],
  ['an edge and a face', edge(at(0, 0, 0), at(1, 0, 1)), face(at(0, 0, 1)), 'angle 45'],
  ['an edge above a face', edge(at(0, 0, 2), at(1, 0, 2)), face(at(0, 0, 1)), 'distance 2'],
  [
    'edges that pass each other',
    edge(at(-1, 0, 0), at(1, 0, 0)),
    edge(at(0, -1, 3), at(0, 1, 3)),
    'angle 90, distance 3',
  ],
])('%s', (_, one, other, told) => {
  const findings = measure(one, other);
  expect(findings.map(({ kind, value }) => `${kind} ${Number(value.toFixed(3))}`).join(', ')).toBe(
    told,
  );
});

// Lengths carry no sign, and a distance along a single axis is not split, since that would only
// repeat it. A difference of 0.00003 beside 400 counts as none.
test.each<[name: string, one: Feature, other: Feature, told: string]>([
  [
    'the floor of a tray and its rim',
    edge(at(0.8, 50, 2), at(0.8, 140, 2)),
    edge(at(95.8, 50, 45), at(95.8, 140, 45)),
    'x 95, z 43',
  ],
  ['corners', corner(1, 2, 3), corner(0, 4, 6), 'x 1, y 2, z 3'],
  ['edges that are level', edge(at(0, 0, 2), at(0, 9, 2)), edge(at(7, 0, 2), at(7, 9, 2)), ''],
  ['corners that are level but for rounding', corner(0, 0, 0), corner(400, 0.00003, 0), ''],
])('the distance of %s is told along several axes, if it has them', (_, one, other, told) => {
  const [finding] = measure(one, other);
  expect(
    alongAxes(finding!)
      .map(({ axis, length }) => `${axis} ${length}`)
      .join(', '),
  ).toBe(told);
});

/**
 * The two edges are 6 apart in x and 296 in z, so 296.061 in space. Looking along x hides the 6,
 * looking along z hides the 296, and looking along y hides neither.
 */
const groove = edge(at(0, 0, 0), at(0, 50, 0));
const sideEdge = edge(at(6, 0, 296), at(6, 50, 296));
const leaning = [0, 10].map((z) => face(at(1, 0, 1), at(0, 0, z)));
// Some distances must stay whole: the board's thickness, of which nothing would be left from
// above, the gap between leaning edges or faces, and an edge's own length, which is 5 though only
// 4 of it shows along x.
test.each<[name: string, sight: Vector3, one: Feature, other: Feature | undefined, told: number]>([
  ['a groove from the right', at(1, 0, 0), groove, sideEdge, 296],
  ['a groove from the front, where its depth is seen', at(0, -1, 0), groove, sideEdge, 296.061],
  ['a groove from a corner', at(1, -1, 1).normalize(), groove, sideEdge, 296.061],
  ['edges that lie one behind the other', at(0, 0, 1), groove, sideEdge, 6],
  ['a board’s thickness from above', at(0, 0, 1), corner(0, 0, 0), corner(0, 0, 18), 18],
  ['holes at different depths from above', at(0, 0, -1), arc(2, 360), corner(3, 4, 12), 5],
  [
    'edges that lean',
    at(0, 0, 1),
    edge(at(0, 0, 0), at(9, 0, 9)),
    edge(at(0, 0, 5), at(9, 0, 14)),
    3.536,
  ],
  ['faces that lean', at(0, 0, 1), leaning[0]!, leaning[1]!, 7.071],
  ['a length', at(1, 0, 0), edge(at(0, 0, 0), at(3, 4, 0)), undefined, 5],
])('the picture tells %s as a drawing would', (_, sight, one, other, told) => {
  expect(seenFrom(sight, measure(one, other)[0]!).value).toBeCloseTo(told, 3);
});

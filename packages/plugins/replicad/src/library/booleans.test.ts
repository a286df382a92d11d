/*
 * Checks cuts, joins and intersections of solids in cases where shapes overlap, nearly coincide or
 * merely touch. Most tests build small solids whose volume can be worked out by hand and compare
 * it with the measured one; some also count faces or check validity. One library, loaded before
 * the tests are registered, serves them all.
 */
import { createRandom } from '@zorlen/core/testing';
import { builtInOcctBuild, initOcct } from '@zorlen/opencascade';
import type { Shape3D, Sketch } from 'replicad';
import { expect, test } from 'vitest';
import { createCrossing, createThread } from './fixtures/random-solids.ts';
import { findWrongResults } from './fixtures/wrong-results.ts';
import { loadReplicadLibrary } from './load-library.ts';

const library = await loadReplicadLibrary(
  await initOcct({ ...builtInOcctBuild('single'), onOutput() {}, onError() {} }),
);
const { draw, drawCircle, drawRectangle, loft, makeBaseBox, makeBox, makeCylinder } = library;
const { FaceFinder, makeSphere, measureArea, measureVolume, Plane } = library;

// OpenCascade by itself takes each of these pairs for solids that lie apart. `fixtures/try-booleans.ts` finds more.
test.for([
  ['thread', 2],
  ['thread', 19],
  ['crossing', 20],
  ['crossing', 23],
  ['crossing', 167],
  ['crossing', 257],
  ['crossing', 575],
] as const)('solids that cross are cut, joined and intersected (%s %i)', ([kind, seed]) => {
  // The seed feeds the random source that `create` draws from, so a row of the table names one
  // pair of solids. The pair's name is shown if the list of wrong results isn't empty.
  const create = kind === 'thread' ? createThread : createCrossing;
  const pair = create(library, createRandom(seed));
  expect(findWrongResults(library, pair), pair.name).toEqual([]);
});

test('an assembly whose parts overlap is cut out whole, and can be drilled and joined', () => {
  const { compoundShapes } = library;
  const block = makeBox([0, 0, 0], [10, 10, 10]);
  const createAssembly = () =>
    compoundShapes([makeBox([1, 1, 1], [4, 4, 4]), makeBox([3, 3, 3], [6, 6, 6])]) as Shape3D;
  // Each part holds 27 and they share a unit cube, so together they fill 27 + 27 - 1 = 53, which
  // leaves 947 of the block's 1000.
  expect(measureVolume(block.cut(createAssembly()))).toBeCloseTo(947);
  expect(measureVolume(block.intersect(createAssembly()))).toBeCloseTo(53);
  const drill = makeBox([2, 2, 0], [3.5, 3.5, 9]);
  // Here the parts still count one by one, 54 in all. The drill takes 1.5 × 1.5 × 3 = 6.75 from
  // the first and 0.5 × 0.5 × 3 = 0.75 from the second.
  expect(measureVolume(createAssembly().cut(drill))).toBeCloseTo(54 - 6.75 - 0.75);
  expect(measureVolume(createAssembly().intersect(drill))).toBeCloseTo(6.75 + 0.75);
  const joined = [createAssembly().fuse(drill), drill.fuse(createAssembly())];
  // A join counts shared space once: 53 for the assembly plus 20.25 for the drill, less the 7.25
  // they have in common, is 66 in either order.
  expect(joined.map((shape) => measureVolume(shape))).toEqual([
    expect.closeTo(66),
    expect.closeTo(66),
  ]);

  const row = compoundShapes(
    Array.from({ length: 20 }, (_, at) => makeBox([at, 0, 0], [at + 1, 1, 1])),
  );
  const wallAt = (x: number) => makeBox([x, -1, -1], [x + 1, 2, 2]);
  // The wall at 4.5 takes half of each of two neighbouring cubes, which makes 1. The wall at 20
  // only touches the end of the row.
  expect([4.5, 20].map((x) => measureVolume(wallAt(x).intersect(row)))).toEqual([
    expect.closeTo(1),
    0,
  ]);
  const rims = [-1, 2].map((z) => {
    const sketch = drawRectangle(3, 3).translate(4.2, 0).sketchOnPlane('XY', z) as Sketch;
    return sketch.wire;
  });
  const sleeve = loft(rims, { ruled: true }, true); // walls without a volume
  // The sleeve's walls at x = 2.7 and x = 5.7 each cross the row in a 1 × 1 square. Those at y =
  // ±1.5 miss it, and the sleeve is open above and below.
  expect(measureArea(sleeve.intersect(row))).toBeCloseTo(2);
});

test.for([
  ['lever', (lever: Shape3D, boss: Shape3D) => lever.fuse(boss)],
  ['boss', (lever: Shape3D, boss: Shape3D) => boss.fuse(lever)],
] as const)('a boss is joined to a drilled lever with its outline (%s first)', ([, join]) => {
  const arm = draw([0, -14]).lineTo([90, -9]).lineTo([90, 9]).lineTo([0, 14]).close();
  const outline = arm.fuse(drawCircle(18)).sketchOnPlane().extrude(8) as Shape3D;
  const lever = outline.cut(makeCylinder(3, 8, [48, 0, 0]));
  const boss = drawCircle(18).sketchOnPlane('XY', -6).extrude(20) as Shape3D;
  const joined = join(lever, boss);
  const { BRepCheck_Analyzer } = library.getOC();
  // Volume alone wouldn't reveal a badly stitched solid, so the topology and geometry are checked
  // too.
  expect(new BRepCheck_Analyzer(joined.wrapped, true, false, false).IsValid()).toBe(true);
  // One is the wall of the drilled hole, the other the side of the boss. The lever's rounded end
  // has the same radius of 18 and must merge with that side, or there would be more.
  expect(joined.faces.filter(({ geomType }) => geomType === 'CYLINDRE')).toHaveLength(2);
});

test('a ring keeps its shape where others are joined to it or cut out of it', () => {
  const ring = () =>
    drawCircle(5).translate(30, 0).sketchOnPlane('XZ').revolve().rotate(90) as Shape3D;
  const hub = makeCylinder(10, 10, [0, 0, -5]);
  const spoke = makeCylinder(2, 30, [0, 0, 0], [1, 0, 0]);
  // Volume of a torus, 2π²Rr², with R = 30 and r = 5.
  const ringVolume = 2 * Math.PI ** 2 * 25 * 30;
  // The spoke shows between the hub at x = 10 and the ring's inner side at x = 25. Both surfaces
  // curve away from it, which makes the mean length about 15.1 rather than 15.
  const withSpoke = measureVolume(hub) + ringVolume + 15.1 * 4 * Math.PI; // ends of spokes are round
  expect(measureVolume(hub.fuse(ring()).fuse(spoke)) / withSpoke).toBeCloseTo(1, 3);
  expect(measureVolume(hub.fuse(spoke).fuse(ring())) / withSpoke).toBeCloseTo(1, 3);
  expect(measureVolume(ring().cut(spoke)) / (ringVolume - 20 * Math.PI)).toBeCloseTo(1, 3);
  const boxes = [0, 100].map((x) => makeBaseBox(100, 20, 10).translate(x, 50, 0) as Shape3D);
  const apart = boxes[0]!.fuse(ring()).fuse(boxes[1]!);
  // The boxes meet at x = 50 and merge into one with 6 faces, while the ring, which reaches only
  // to y = 35, stays apart with its 2.
  expect(apart.faces).toHaveLength(6 + 2);
  expect(measureVolume(apart.fuse(spoke))).toBeCloseTo(
    measureVolume(ring().fuse(spoke)) + 40_000,
    0,
  );
  const hollow = makeBaseBox(80, 80, 20).translateZ(-10).cut(ring()) as Shape3D;
  // The drill is 20 long with a section of 4π, but 10 of that runs through the hollow, so only 40π
  // of material goes.
  const drilled = 128_000 - ringVolume - 40 * Math.PI; // its middle lies in the hollow
  expect(measureVolume(hollow.cut(makeCylinder(2, 20, [30, 0, -10]))) / drilled).toBeCloseTo(1, 3);
});

test('a plane that almost follows a curved face divides the solid', () => {
  const plate = draw([-20, -5])
    .lineTo([20, -5])
    .lineTo([20, 5])
    .threePointsArcTo([-20, 5], [0, 4])
    .close()
    .sketchOnPlane('XZ', -50)
    .extrude(100) as Shape3D;
  const half = measureVolume(plate) / 2;
  for (const slope of [1e-6, 2e-5, -5e-5]) {
    // The plane stands upright through the origin, turned by a tiny angle from the direction in
    // which the plate is extruded. The plate looks the same after half a turn about the vertical
    // axis, so each slope must give exact halves.
    const plane = new Plane([0, 0, 0], [slope, 1, 0], [1, -slope, 0]);
    const { positive, negative } = plate.split(plane);
    const pieces = [
      positive,
      negative,
      plate.cutPlane(plane),
      plate.cutPlane(plane, 0, 'negative'),
    ];
    expect(pieces.map((piece) => measureVolume(piece!))).toEqual(
      pieces.map(() => expect.closeTo(half, 1)),
    );
    // Moved by 30, the plane lies beyond the plate's end at x = 20, so nothing is left on the side
    // that is kept.
    expect(plate.cutPlane(plane, 30)).toBeNull();
  }
});

test('solids that only touch along a line stay as they are', () => {
  const box = () => makeBaseBox(20, 20, 10) as Shape3D;
  // The axis lies at z = 13 and the radius is 3, so the rod touches the box's top at z = 10 along
  // a single line.
  const rod = () => makeCylinder(3, 50, [-25, 0, 13], [1, 0, 0]);
  expect(measureVolume(box().cut(rod()))).toBeCloseTo(4000);
  expect(measureVolume(box().fuse(rod()))).toBeCloseTo(4000 + 450 * Math.PI);
  expect(measureVolume(box().intersect(rod()))).toBe(0);
});

/** The arm of a lever, whose ends have radii of 10 and 6. */
function createArm(): Shape3D {
  // For a line that touches both circles, the cosine is the difference of the radii over the
  // distance of the centres: (10 - 6) / 40 = 0.1.
  const [cos, sin] = [0.1, Math.sqrt(0.99)]; // where the sides touch the circles
  return draw([10 * cos, -10 * sin])
    .lineTo([40 + 6 * cos, -6 * sin])
    .threePointsArcTo([40 + 6 * cos, 6 * sin], [46, 0])
    .lineTo([10 * cos, 10 * sin])
    .threePointsArcTo([10 * cos, -10 * sin], [-10, 0])
    .close()
    .sketchOnPlane()
    .extrude(6) as Shape3D;
}

test('a lever with a boss at either end can be drilled at both', () => {
  const rod = (radius: number, height: number, x = 0) => makeCylinder(radius, height, [x, 0, 5]);
  const bore = (radius: number, x: number) => makeCylinder(radius, 60, [x, 0, -20]);
  const arm = createArm().translateZ(5);
  const lever = arm.fuse(rod(6, 15, 40)).fuse(rod(10, 10));
  const drilled = lever.cut(bore(4, 0)).cut(bore(3, 40));
  // The bosses are as wide as the arm's ends and taller than it, so they alone set the depth: 16π
  // × 10 = 160π and 9π × 15 = 135π.
  expect(measureVolume(lever) - measureVolume(drilled)).toBeCloseTo((160 + 135) * Math.PI);
});

test('flat faces are joined also where the round ones beside them stay in pieces', () => {
  const joined = createArm()
    .fuse(makeCylinder(6, 12, [40, 0, 6]))
    .fuse(makeCylinder(10, 12));
  // The arm and the wide cylinder both have their underside at z = 0, and these must become one
  // face. The narrow cylinder stands on top of the arm, at z = 6.
  expect(new FaceFinder().inPlane('XY', 0).find(joined)).toHaveLength(1);
});

test('a whole ring takes in half of itself, and can be drilled', () => {
  const half = draw([0, -4]).threePointsArcTo([0, 4], [4, 0]).close();
  const revolve = (outline: typeof half, angle: number) =>
    outline.translate(12, 0).sketchOnPlane('XZ').revolve([0, 0, 1], { angle }) as Shape3D;
  const ring = revolve(half, 180).fuse(revolve(drawCircle(4), 360));
  // The half ring lies wholly inside the full one, so the join must have the volume of the full
  // ring alone.
  expect(measureVolume(ring)).toBeCloseTo(2 * Math.PI ** 2 * 12 * 4 ** 2, 0);
  const drilled = ring.cut(makeCylinder(1, 40, [12, 0, -20]));
  // The bore runs through the middle of the tube, which is 8 thick there and slightly less beside
  // it: about 7.94 × π = 24.9.
  expect(measureVolume(ring) - measureVolume(drilled)).toBeCloseTo(24.9, 0);
});

test('a dome on half a cylinder is cut in two', () => {
  const quarter = draw().hLine(20).vLine(40).hLine(-20).close();
  const half = quarter.sketchOnPlane('XZ').revolve([0, 0, 1], { angle: 180 }) as Shape3D;
  const dome = half.fuse(makeCylinder(20, 2)).fuse(makeSphere(20).translateZ(40));
  const rest = dome.cut(makeBox([-50, -50, -1], [50, 0, 100]));
  // The box removes everything below y = 0. What stays is half a cylinder, 400π × 40 / 2 = 8000π,
  // and the quarter of the sphere above it, 8000π / 3; the rest of the sphere and the disc on that
  // side lie inside the half cylinder.
  expect(measureVolume(rest)).toBeCloseTo((8000 + 8000 / 3) * Math.PI, 2);
});

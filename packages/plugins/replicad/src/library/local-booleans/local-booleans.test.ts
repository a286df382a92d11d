/*
 * Runs an operation on a fresh clone and on the solid itself, and demands that both results agree
 * byte for byte. A spy on SetArguments counts the faces that OpenCascade was given, which tells
 * whether branches were left out. Solids grow by chained operations, because what is known of one
 * hangs on the object that the last operation returned.
 */
import { createRandom } from '@zorlen/core/testing';
import { builtInOcctBuild, initOcct, writeBrep } from '@zorlen/opencascade';
import type { AnyShape, Shape3D } from 'replicad';
import { expect, test, vi } from 'vitest';
import { loadReplicadLibrary } from '../load-library.ts';

const oc = await initOcct({ ...builtInOcctBuild('single'), onOutput() {}, onError() {} });
const library = await loadReplicadLibrary(oc);
const { drawPolysides, makeBaseBox, makeCompound, makeCylinder } = library;

const bytesOf = ({ wrapped }: AnyShape) => Buffer.from(writeBrep(oc, wrapped)!).toString('latin1');
const drill = (x: number, y: number, radius = 2) => makeCylinder(radius, 30, [x, y, -10]);

/** How many faces the solids had that OpenCascade was given to change. */
let faceCounts: number[] = [];
for (const { prototype } of [oc.BRepAlgoAPI_Cut, oc.BRepAlgoAPI_Fuse]) {
  const { SetArguments } = prototype;
  vi.spyOn(prototype, 'SetArguments').mockImplementation(function (this: typeof prototype, shapes) {
    faceCounts.push(library.cast(shapes.First()).faces.length);
    SetArguments.call(this, shapes);
  });
}

/** Combines the solid like its copy, of which nothing is known, so that OpenCascade gets it as a whole. */
function combineAsWhole(solid: Shape3D, operation: 'cut' | 'fuse', tool: Shape3D): Shape3D {
  const expected = bytesOf(solid.clone()[operation](tool));
  // Emptied after the clone is done, so that the counts tell of the solid alone.
  faceCounts = [];
  const result = solid[operation](tool);
  expect(bytesOf(result) === expected).toBe(true); // the difference would be megabytes long
  return result;
}

/** Holes in rows and columns, which OpenCascade sorts by the finest differences. */
function createPlate(): Shape3D {
  let plate = makeBaseBox(100, 60, 10) as Shape3D;
  for (const x of [-40, -30, -20, -10, 0, 10]) {
    for (const y of [-20, 0, 20]) plate = plate.cut(drill(x, y));
  }
  return plate;
}

test.for([1, 2, 3])('holes and posts come to be as in the whole solid (seed %i)', (seed) => {
  const random = createRandom(seed);
  let solid = (seed === 1 ? makeCylinder(50, 10) : makeBaseBox(100, 100, 10)) as Shape3D;
  const places = [-30, -20, -10, 0, 10, 20, 30].flatMap((x) =>
    [-20, -10, 0, 10, 20].map((y) => [x, y] as const),
  );
  let localCount = 0;
  while (places.length > 0) {
    // Each place is used once, and places are 10 apart, so tools with a radius of at most 3 don't
    // meet.
    const [place] = places.splice(random(places.length), 1) as [(typeof places)[number]];
    const prism = drawPolysides(3, 3 + random(4))
      .sketchOnPlane('XY', 5 - random(10))
      .extrude(20);
    const tool = random(2) === 0 ? drill(...place) : (prism as Shape3D).translate(...place, 0);
    const faceCount = solid.faces.length;
    solid = combineAsWhole(solid, random(4) === 0 ? 'fuse' : 'cut', tool);
    // A local try that fails is followed by one on the whole, so the last count decides.
    if (faceCounts.at(-1)! < faceCount) localCount += 1;
  }
  // Not all 35 steps can be local: the first ones have fewer than 8 branches out of the tool's
  // reach.
  expect(localCount).toBeGreaterThan(20);
});

/**
 * The cases can share it, since a failed local try is noted with the result and not with the
 * plate, so no case makes the next one pause.
 */
const plate = createPlate();
// The hole at (12, 1) is 2.2 away from the one at (10, 0), less than two radii, so they merge. The
// slit from x 20 to 30 leaves two solids, which readFaces refuses. The pocket reaches all 18
// holes, so no branch is far.
test.for<[string, 'cut' | 'fuse', Shape3D, 'local' | 'whole']>([
  ['a hole', 'cut', drill(30, 0), 'local'],
  ['a hole that opens another one', 'cut', drill(12, 1), 'whole'],
  ['a hole in the place of smaller ones', 'cut', drill(5, 0, 9), 'local'],
  ['a notch in the outline', 'cut', drill(30, 30), 'local'],
  ['a hole from the side', 'cut', makeCylinder(1, 20, [40, -40, 5], [0, 1, 0]), 'local'],
  ['two holes', 'cut', makeCompound([drill(30, 0), drill(30, 10)]) as Shape3D, 'local'],
  ['a hole that is there already', 'cut', drill(0, 0), 'whole'],
  ['a hole within another one', 'cut', drill(0, 0, 1), 'whole'],
  ['a slit through it', 'cut', makeBaseBox(10, 100, 30).translate(25, 0, -10), 'whole'],
  ['a pocket over most holes', 'cut', makeBaseBox(80, 50, 4).translate(0, 0, 8), 'whole'],
  ['a post', 'fuse', makeCylinder(3, 8, [30, 0, 10]), 'local'],
  ['a post that passes through it', 'fuse', drill(30, 0), 'local'],
  ['a post in a hole', 'fuse', drill(0, 0), 'local'],
  ['a post beside it', 'fuse', drill(80, 0), 'whole'],
])('a plate with %s is as if combined as a whole', ([, operation, tool, way]) => {
  combineAsWhole(plate, operation, tool);
  expect(faceCounts.at(-1)! < plate.faces.length ? 'local' : 'whole').toBe(way);
});

test('a plate that a model has turned inside out is cut as it is now', () => {
  // A plate of its own, since Reverse changes it in place and the other tests need theirs as it
  // was.
  const turned = createPlate();
  turned.wrapped.Reverse();
  combineAsWhole(turned, 'cut', drill(30, 0));
});

/*
 * Cuts a clone and then the solid itself, and compares the two results as written bytes. The
 * number of faces in the first argument of each cut is recorded on the way, and fewer than the
 * solid has mean that a part of it was left out. Equal bytes alone wouldn't show that.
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

/** How many faces the solids had that OpenCascade was given to cut. */
let faceCounts: number[] = [];
const { prototype } = oc.BRepAlgoAPI_Cut;
/**
 * Taken before the spy replaces it, since the mock calls it and would otherwise call itself.
 */
const { SetArguments } = prototype;
vi.spyOn(prototype, 'SetArguments').mockImplementation(function (this: typeof prototype, shapes) {
  faceCounts.push(library.cast(shapes.First()).faces.length);
  SetArguments.call(this, shapes);
});

/** Cuts the solid like its copy, of which nothing is known, so that it's cut plainly. */
function cutAsPlainly(solid: Shape3D, tool: Shape3D): Shape3D {
  const plain = bytesOf(solid.clone().cut(tool));
  faceCounts = [];
  const result = solid.cut(tool);
  expect(bytesOf(result) === plain).toBe(true); // the difference would be megabytes long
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

test.for([1, 2, 3])('each hole comes to be as in a plain cut (seed %i)', (seed) => {
  const random = createRandom(seed);
  let solid = (seed === 1 ? makeCylinder(50, 10) : makeBaseBox(100, 100, 10)) as Shape3D;
  let localCount = 0;
  for (let hole = 0; hole < 30; hole += 1) {
    // Places start at -45 and may lie close together, so holes can overlap or cut the outline. In
    // the disc of radius 50, the corner (-45, -45) is 64 from the middle, where a tool misses the
    // solid.
    const place = [random(90) - 45, random(90) - 45] as const;
    // An offset of 5 leaves a floor of that thickness below the prism, while one of -4 lets it
    // pass through, as it then ends at 16.
    const prism = drawPolysides(3, 3 + random(4))
      .sketchOnPlane('XY', 5 - random(10))
      .extrude(20);
    const tool = random(2) === 0 ? drill(...place) : (prism as Shape3D).translate(...place, 0);
    const faceCount = solid.faces.length;
    solid = cutAsPlainly(solid, tool);
    if (faceCounts.at(-1)! < faceCount) localCount += 1;
  }
  // The bound is low, since early holes and those that overlap others can need the whole solid.
  expect(localCount).toBeGreaterThan(4);
});

const plate = createPlate();
// The hole from the side runs from y -40 to -20 and enters the plate at -30, so it is 10 deep and
// opens neither the top nor the bottom.
test.for<[string, Shape3D, 'local' | 'plain']>([
  ['a hole', drill(30, 0), 'local'],
  ['a hole that opens another one', drill(12, 1), 'plain'],
  ['a hole in the place of smaller ones', drill(5, 0, 9), 'local'],
  ['a notch in the outline', drill(30, 30), 'local'],
  ['a hole from the side', makeCylinder(1, 20, [40, -40, 5], [0, 1, 0]), 'local'],
  ['two holes', makeCompound([drill(30, 0), drill(30, 10)]) as Shape3D, 'local'],
  ['what is gone already', drill(0, 0), 'plain'],
  ['what lies within a hole', drill(0, 0, 1), 'plain'],
  ['all but a half', makeBaseBox(10, 100, 30).translate(25, 0, -10), 'plain'],
  ['what reaches most holes', makeBaseBox(80, 50, 4).translate(0, 0, 8), 'plain'],
])('a plate without %s is as after a plain cut', ([, tool, way]) => {
  cutAsPlainly(plate, tool);
  expect(faceCounts.at(-1)! < plate.faces.length ? 'local' : 'plain').toBe(way);
});

test('a plate that a model has turned inside out is cut as it is now', () => {
  const turned = createPlate();
  turned.wrapped.Reverse();
  // IsEqual compares the orientation too, so what was remembered before the turn doesn't count for
  // this shape.
  cutAsPlainly(turned, drill(30, 0));
});

/*
 * Checks that the box filters of the edge and face finders agree with exact distances, for three
 * kinds of solids and ten random boxes each. The library is loaded once, before the solids in the
 * list of cases are built with it.
 */
import { createRandom } from '@zorlen/core/testing';
import { builtInOcctBuild, initOcct } from '@zorlen/opencascade';
import type { AnyShape, Shape3D } from 'replicad';
import { expect, test } from 'vitest';
import { loadReplicadLibrary } from './load-library.ts';

const library = await loadReplicadLibrary(
  await initOcct({ ...builtInOcctBuild('single'), onOutput() {}, onError() {} }),
);
const { EdgeFinder, FaceFinder, makeBaseBox, makeBox, makeCylinder, measureDistanceBetween } =
  library;

/**
 * The height is 1 at t = 0 but about 0.41 at t = 1, so the ends don't meet and closeShape has a
 * gap to close.
 */
const wave = library.drawParametricFunction(
  (t) => [9 * Math.cos(2 * Math.PI * t), 6 * Math.sin(2 * Math.PI * t) + Math.cos(20 * t)],
  { pointsCount: 30, closeShape: true },
);

test.for<[string, Shape3D]>([
  ['a drilled box', makeBaseBox(20, 16, 8).cut(makeCylinder(3, 10)) as Shape3D],
  ['a turned box', makeBaseBox(20, 16, 8).rotate(40, [0, 0, 0], [1, 1, 1]) as Shape3D],
  ['a solid with a free outline', wave.sketchOnPlane('XZ').extrude(3) as Shape3D],
])('finders find the edges and faces of %s that a box touches', ([, shape]) => {
  const random = createRandom(1);
  for (let round = 0; round < 10; round += 1) {
    const corner: [number, number, number] = [random(24) - 12, random(24) - 12, random(16) - 8];
    const opposite = corner.map((value) => value + 1 + random(9)) as typeof corner;
    const box = makeBox(corner, opposite);
    // Has the same limit as the filter's own TOLERANCE. With another one, the two sides would
    // disagree about elements that nearly touch.
    const isTouched = (element: AnyShape) => measureDistanceBetween(box, element) < 1e-6;
    const edges = new EdgeFinder().inBox(corner, opposite);
    const faces = new FaceFinder().inBox(corner, opposite);
    expect(shape.edges.map((edge) => edges.shouldKeep(edge))).toEqual(shape.edges.map(isTouched));
    expect(shape.faces.map((face) => faces.shouldKeep(face))).toEqual(shape.faces.map(isTouched));
  }
});

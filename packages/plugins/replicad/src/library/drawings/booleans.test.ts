/*
 * Checks how drawings are combined, in three ways that share one loaded library. Drawings built by
 * hand are compared with areas and outline counts worked out beforehand, random ones with the area
 * that their fixture adds up, and projected views by whether each outline outlasts being joined.
 * Area and count are both needed for the first, since a wrong split of the outlines can leave the
 * area as it is.
 */
import { createRandom } from '@zorlen/core/testing';
import { builtInOcctBuild, initOcct } from '@zorlen/opencascade';
import type { Drawing, Shape3D } from 'replicad';
import { expect, test } from 'vitest';
import { loadReplicadLibrary } from '../load-library.ts';
import { drawAtRandom, sumArea } from './fixtures/random-drawings.ts';

const library = await loadReplicadLibrary(
  await initOcct({ ...builtInOcctBuild('single'), onOutput() {}, onError() {} }),
);
const { draw, drawCircle, drawProjection, drawRectangle } = library;
const { makeBaseBox, makeCylinder, measureVolume } = library;

const areaOf = (drawing: Drawing) =>
  measureVolume((drawing.sketchOnPlane() as { extrude(height: number): Shape3D }).extrude(1));
const plate = drawRectangle(80, 50);
const hole = (x: number, y = 0) => drawCircle(5).translate(x, y);
const notch = (x: number) => drawRectangle(10, 10).translate(x, 25);
const drilled = plate.cut(hole(-20)).cut(hole(20));
const ring = (x: number) => drawCircle(10).cut(drawCircle(5)).translate(x, 0);
/**
 * Reaches from y = 30 to 60, so a gap of 5 keeps it apart from the plate.
 */
const other = drawRectangle(80, 30).translate(0, 45);
const round = Math.PI * 25;
const bar = drawRectangle(100, 4);
const rail = bar.translate(0, -20).fuse(bar.translate(0, 20));
const post = (x: number) => drawRectangle(4, 100).translate(x, 0);
const starAt = (corner: number) => {
  // Each step goes on by 144°, two fifths of a turn, so the pen skips a corner each time and its
  // lines cross.
  const angle = (corner * 4 * Math.PI) / 5;
  return [10 * Math.sin(angle), 10 * Math.cos(angle)] as [number, number];
};
const star = [1, 2, 3, 4]
  .reduce((pen, corner) => pen.lineTo(starAt(corner)), draw(starAt(0)))
  .close();
/**
 * Ten triangles between the centre, a tip and an inner corner, with the tips at 10 and the inner
 * corners at 10 · sin 18° / sin 54°, about 3.82. The middle counts once, although the lines go
 * around it twice.
 */
const starArea =
  (500 * Math.sin(Math.PI / 5) * Math.sin(Math.PI / 10)) / Math.sin((3 * Math.PI) / 10);

// Each row ends with the expected area and number of outlines. In the grille, four bars of 400
// overlap in four squares of 16, hence 1600 - 64, and leave an outer outline and one opening. The
// square in the star lies wholly within its middle, so it adds no area. Holes that touch the edge
// become part of the plate's outline, which leaves 1.
test.for<[string, Drawing, number, number]>([
  ['notches at once', plate.cut(notch(-20).fuse(notch(20))), 4000 - 100, 1],
  ['holes in two plates', plate.fuse(other).cut(hole(0)).cut(hole(0, 45)), 6400 - 2 * round, 4],
  ['a cut beside a plate with holes', drilled.cut(hole(100)), 4000 - 2 * round, 3],
  ['a slot between holes', drilled.cut(drawRectangle(4, 60)), 3800 - 2 * round, 4],
  ['a hole in a hole', drilled.cut(drawCircle(2).translate(20, 0)), 4000 - 2 * round, 3],
  ['holes that touch the edge', plate.cut(hole(-35)).cut(hole(35)), 4000 - 2 * round, 1],
  ['rings', plate.cut(ring(-20).fuse(ring(20))), 4000 - 6 * round, 5],
  ['a plate within its holes', drilled.intersect(drawRectangle(60, 60)), 3000 - 2 * round, 3],
  ['no hole on the plate', drilled.intersect(hole(100).fuse(hole(200))), 0, 0],
  ['a grille', rail.fuse(post(-20)).fuse(post(20)), 1600 - 64, 2],
  ['a star of crossing lines', star.fuse(drawRectangle(2, 2)), starArea, 1],
  ['tabs on a plate', notch(-20).fuse(notch(20)).fuse(plate), 4000 + 100, 1],
])('drawings of several parts or holes are combined: %s', ([, drawing, area, outlines]) => {
  expect(areaOf(drawing)).toBeCloseTo(area, 3);
  expect(drawing.toSVGPaths().flat()).toHaveLength(outlines);
});

test('random drawings have the area that their parts have together', () => {
  for (const seed of [1, 4, 9, 34, 80, 1421]) {
    const known = drawAtRandom(library, createRandom(seed), 5);
    // A drawing with nothing left counts as 0 without being extruded. The name tells which drawing
    // failed.
    const isEmpty = known.drawing.toSVGPaths().length === 0;
    expect(isEmpty ? 0 : areaOf(known.drawing), known.name).toBeCloseTo(sumArea(known), 1);
  }
});

test.for([
  ['a plate with a hole', makeBaseBox(40, 20, 5).cut(makeCylinder(2, 20)), [3, 2, 3]],
  ['a grooved board', makeBaseBox(40, 20, 10).cut(makeBaseBox(5, 40, 5)), [6, 8, 2]],
] as const)('views of %s keep their holes and lines on one sheet', ([, part, counts]) => {
  const outlineCount = (drawing: Drawing) => drawing.toSVGPaths().flat().length;
  const views = (['front', 'top', 'left'] as const).map((side, index) =>
    drawProjection(part, side).visible.translate(index * 60, 0),
  );
  expect(views.map(outlineCount)).toEqual(counts);
  const sheet = views.reduce((all, view) => all.fuse(view));
  // The frame surrounds all views, so joining them as plain areas would swallow their lines. For
  // the plate with a hole, 3 + 2 + 3 = 8 outlines must remain, and 9 with the frame.
  const framed = views.reduce((all, view) => all.fuse(view), drawRectangle(400, 300));
  const sum = counts[0] + counts[1] + counts[2];
  expect([sheet, framed].map(outlineCount)).toEqual([sum, sum + 1]);
});

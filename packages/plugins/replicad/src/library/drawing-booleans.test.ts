/*
 * Checks cuts, joins, intersections and offsets of drawings with several parts or holes, all made
 * with one loaded library from a few shared drawings. The combined drawings are compared by area
 * and by number of outlines, as a lost hole or a part drawn twice shows in one or the other. Views
 * of a solid are compared by their outlines alone.
 */
import { builtInOcctBuild, initOcct } from '@zorlen/opencascade';
import type { Drawing, Shape3D } from 'replicad';
import { expect, test } from 'vitest';
import { loadReplicadLibrary } from './load-library.ts';

const { drawCircle, drawProjection, drawRectangle, makeBaseBox, makeCylinder, measureVolume } =
  await loadReplicadLibrary(
    await initOcct({ ...builtInOcctBuild('single'), onOutput() {}, onError() {} }),
  );

/**
 * Extruded by 1, a drawing has a volume equal to its area.
 */
const areaOf = (drawing: Drawing) =>
  measureVolume((drawing.sketchOnPlane() as { extrude(height: number): Shape3D }).extrude(1));
const plate = drawRectangle(80, 50);
const hole = (x: number, y = 0) => drawCircle(5).translate(x, y);
/**
 * The plate's edge at y = 25 halves the square, so a notch takes away 50 and a tab adds 50.
 */
const notch = (x: number) => drawRectangle(10, 10).translate(x, 25);
const drilled = plate.cut(hole(-20)).cut(hole(20));
/**
 * Covers 100π - 25π, which is three times the area of a hole.
 */
const ring = (x: number) => drawCircle(10).cut(drawCircle(5)).translate(x, 0);
const other = drawRectangle(80, 30).translate(0, 45);
const round = Math.PI * 25;

// Each row ends with the expected area and number of outlines. The slot takes 4 × 50 = 200 and
// leaves two pieces with a hole each, so 4 outlines. The rings leave the plate's outline, two
// holes and two islands, so 5.
test.for<[string, Drawing, number, number]>([
  ['notches at once', plate.cut(notch(-20).fuse(notch(20))), 4000 - 100, 1],
  ['holes in two plates', plate.fuse(other).cut(hole(0)).cut(hole(0, 45)), 6400 - 2 * round, 4],
  ['a cut beside a plate with holes', drilled.cut(hole(100)), 4000 - 2 * round, 3],
  ['a slot between holes', drilled.cut(drawRectangle(4, 60)), 3800 - 2 * round, 4],
  ['a hole in a hole', drilled.cut(drawCircle(2).translate(20, 0)), 4000 - 2 * round, 3],
  ['holes that touch the edge', plate.cut(hole(-35)).cut(hole(35)), 4000 - 2 * round, 3],
  ['rings', plate.cut(ring(-20).fuse(ring(20))), 4000 - 6 * round, 5],
  ['a plate within its holes', drilled.intersect(drawRectangle(60, 60)), 3000 - 2 * round, 3],
  ['no hole on the plate', drilled.intersect(hole(100).fuse(hole(200))), 0, 0],
  ['tabs on a plate', notch(-20).fuse(notch(20)).fuse(plate), 4000 + 100, 1],
])('drawings of several parts or holes are combined: %s', ([, drawing, area, outlines]) => {
  expect(areaOf(drawing)).toBeCloseTo(area, 3);
  expect(drawing.toSVGPaths().flat()).toHaveLength(outlines);
});

test('an offset keeps all plates and holes', () => {
  // The plates are 5 apart, so they stay separate when each grows by 0.1, and the width gains 0.1
  // on either side.
  const sheet = drilled.fuse(other).offset(0.1);
  expect(sheet.toSVGPaths().flat()).toHaveLength(4);
  expect(sheet.boundingBox.width).toBeCloseTo(80.2);
});

test('views of a part keep their holes and lines when they are put on one sheet', () => {
  const part = makeBaseBox(40, 20, 5).cut(makeCylinder(2, 20));
  const outlineCount = (drawing: Drawing) => drawing.toSVGPaths().flat().length;
  // Views at most 40 wide, set 60 apart, don't meet, so the sheet must have 3 + 2 + 3 outlines.
  const views = (['front', 'top', 'left'] as const).map((side, index) =>
    drawProjection(part, side).visible.translate(index * 60, 0),
  );
  const sheet = views.reduce((all, view) => all.fuse(view));
  expect(views.map(outlineCount)).toEqual([3, 2, 3]);
  expect(outlineCount(sheet)).toBe(8);
});

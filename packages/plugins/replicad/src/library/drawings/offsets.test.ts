/*
 * Checks offsets of drawings from end to end: outlines are drawn, moved by a distance and then
 * measured. One library, loaded before the tests are listed, serves them all. Most cases turn the
 * border into a solid of height 1 and compare its volume with a known area, since a lost hole, a
 * leftover fold or a wrong direction changes that number. The others count outlines, look at
 * bounding boxes or expect an error.
 */
import { builtInOcctBuild, initOcct } from '@zorlen/opencascade';
import type { Drawing, Shape3D } from 'replicad';
import { expect, test } from 'vitest';
import { loadReplicadLibrary } from '../load-library.ts';

const library = await loadReplicadLibrary(
  await initOcct({ ...builtInOcctBuild('single'), onOutput() {}, onError() {} }),
);
const {
  draw,
  drawCircle,
  drawEllipse,
  drawPolysides,
  drawRectangle,
  drawRoundedRectangle,
  drawText,
} = library;
/**
 * At a height of 1 the volume in mm³ has the same number as the drawing's area in mm².
 */
const extrude = (drawing: Drawing) =>
  (drawing.sketchOnPlane() as { extrude(height: number): Shape3D }).extrude(1);
const areaOf = (drawing: Drawing) => library.measureVolume(extrude(drawing));

test('an offset keeps all plates and holes', () => {
  // The plates span -25 to 25 and 30 to 60 in y, so they stay apart by 5 mm. Two rims and two
  // holes make the four paths expected below.
  const plates = drawRectangle(80, 50).fuse(drawRectangle(80, 30).translate(0, 45));
  const sheet = plates.cut(drawCircle(5).translate(-20, 0)).cut(drawCircle(5).translate(20, 0));
  const larger = sheet.offset(0.1);
  expect(larger.toSVGPaths().flat()).toHaveLength(4);
  expect(larger.boundingBox.width).toBeCloseTo(80.2);
});

// These areas, and those below, are GEOS's.
test.for([
  ['S', 1.5, 76.82],
  ['s', 1, 41.64],
  ['3', 1.5, 79.48],
  ['N', 1, 67.17],
  ['Z', 0.2, 24.91],
] as const)('letters keep their borders: %s at %d mm', ([letter, distance, area]) => {
  const border = drawText(letter, { fontSize: 12 }).offset(distance);
  expect(Math.abs(areaOf(border) - area)).toBeLessThan(0.02);
});

/**
 * The sheet reaches from -40 to 40 and from -25 to 25, so the ovals below just touch its rim: -21
 * - 4 = -25 and 36.9 + 3.1 = 40. In the first row, the hole closes and a full disc is left: π ·
 * 31.5² ≈ 3117.24.
 */
const sheet = drawRectangle(80, 50);
test.for<[string, Drawing, number, number]>([
  ['a hole at the rim', drawCircle(30).cut(drawCircle(1).translate(29, 0)), 1.5, 3117.24],
  ['an oval hole at the rim', sheet.cut(drawEllipse(6, 4).translate(5, -21)), 1.3, 4303.85],
  ['an oval one that folds', sheet.cut(drawEllipse(3.1, 7).translate(36.9, 5)), 1.5, 4371.21],
  ['an oval that folds at its ends', drawEllipse(2.6, 7.7), -0.97, 32.51],
  [
    'a tip whose sides bend to one side',
    drawCircle(4).cut(drawRoundedRectangle(18, 8, 1).translate(8, 0)),
    1.3,
    51.06,
  ],
])('borders are whole: %s', ([, drawing, distance, area]) => {
  expect(areaOf(drawing.offset(distance))).toBeCloseTo(area, 1);
});

test('holes can be cut into a border whose sides nearly end in one point', () => {
  const disc = drawCircle(3.07).translate(-5.44, -8.08);
  const notched = disc.cut(drawPolysides(6, 5).rotate(45).translate(-7.2, -4.77));
  const bar = drawRectangle(28.39, 6.85).rotate(45).translate(-8.97, -6.24);
  const border = notched.fuse(bar).offset(-0.6);
  const hole = drawCircle(1).translate(-9, -6);
  // The hole has a radius of 1 and lies wholly within the border, so exactly π has to go.
  expect(areaOf(border.cut(hole))).toBeCloseTo(areaOf(border) - Math.PI, 3);
});

// With round corners the same letter has 67.17 above; bevels cut off more, and miters fill more.
test.for([
  ['bevel', 65.28],
  ['miter', 68.56],
] as const)('letters keep their borders with corners of the kind "%s"', ([lineJoinType, area]) => {
  const border = drawText('N', { fontSize: 12 }).offset(1, { lineJoinType });
  expect(areaOf(border)).toBeCloseTo(area, 2);
});

test('no crumbs are left where a border folds', () => {
  expect(drawText('r', { fontSize: 12 }).offset(1.5).toSVGPaths().flat()).toHaveLength(1);
  // The moon is 1 mm wide at its widest, from -2 to -1, so 0.5 mm from both sides leaves nothing.
  const moon = drawCircle(2).cut(drawCircle(2).translate(1, 0));
  expect(moon.offset(-0.5).toSVGPaths()).toEqual([]);
});

test('no spike is left at a corner that is nearly flat', () => {
  const eye = draw([11.0214844, 2.296875]) // of an "&"
    .quadraticBezierCurveTo([11.4316406, 1.2246094], [11.0214844, 1.6757812])
    .quadraticBezierCurveTo([12.6914063, 0.7734375], [11.8417969, 0.7734375])
    .quadraticBezierCurveTo([14.2675781, 1.4238281], [13.5585938, 0.7734375])
    .lineTo([12.1875, 3.9140625])
    .lineTo([11.9414063, 3.7324219])
    .quadraticBezierCurveTo([11.1650391, 2.8769531], [11.3085938, 3.2695312])
    .quadraticBezierCurveTo([11.0214844, 2.296875], [11.0214844, 2.484375])
    .close();
  const border = eye.offset(1.5);
  // The solid's surface is twice the area plus the border's length times the height of 1. A thin
  // spike hardly shows in the area, but does in the length.
  const length = library.measureArea(extrude(border)) - 2 * areaOf(border);
  expect(length).toBeCloseTo(19.047, 2); // as GEOS has it
});

test('a side keeps its waves, wherever they cross its line', () => {
  const { Blueprint, BlueprintSketcher } = library;
  const wave = library.drawParametricFunction((part) => [
    100 * part,
    3 * Math.sin(10 * Math.PI * part),
  ]).blueprint;
  const pen = new BlueprintSketcher(wave.lastPoint).lineTo([100, -20]).lineTo([0, -20]);
  const others = pen.lineTo(wave.firstPoint).done();
  // The wave rises to 3, so its border has to reach 3 + 1 = 4.
  const border = new library.Drawing(new Blueprint([...wave.curves, ...others.curves])).offset(1);
  expect(border.boundingBox.bounds[1][1]).toBeCloseTo(4, 1);
});

test('an offset without a distance is refused', () => {
  const { distance } = {} as { distance: number }; // as of a misspelt parameter
  expect(() => drawCircle(5).offset(distance)).toThrow('needs a distance');
});

test('an offset goes outwards whichever way an outline was drawn', () => {
  const lens = drawRoundedRectangle(30, 20, 5).intersect(drawCircle(10).translate(5, -8));
  // An offset that took the direction wrongly would shrink the lens, and the first comparison
  // would fail.
  const [before, after] = [areaOf(lens), areaOf(lens.offset(0.5))];
  const back = areaOf(lens.offset(0.5).offset(-0.5));
  expect(after).toBeGreaterThan(before);
  expect(back).toBeCloseTo(before, 1);
});

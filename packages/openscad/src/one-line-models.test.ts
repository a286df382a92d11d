/*
 * Renders short models, most of them with unusual or wrong arguments, and compares each result
 * with one line of text. That line holds the volume and the two opposite corners of the box around
 * the model, or "nothing" if no volume is left. The source is also the name of its test, so a
 * failure shows the model at once. Each row stands by itself: a new case needs only a source and
 * the expected line, with numbers rounded just as `shorten` does it.
 */
import { expect, test } from 'vitest';
import { boxOf } from './fixtures/box-of.ts';
import { renderModel } from './fixtures/render-model.ts';

// What OpenSCAD 2025 makes of them. `scripts/compare-with-openscad.ts --random` finds more.
test.for([
  ['cube(10, 10);', '1000 mm³ from 0,0,0 to 10,10,10'],
  ['linear_extrude(1) square(20, "center");', '400 mm³ from 0,0,0 to 20,20,1'],
  ['cylinder(h = 2, r = 3, center = 1, $fn = 4);', '36 mm³ from -3,-3,0 to 3,3,2'],
  ['linear_extrude(2, center = [true]) square(3);', '18 mm³ from 0,0,0 to 3,3,2'],
  [
    'linear_extrude(1) offset(delta = 2, chamfer = 1) square(9);',
    '169 mm³ from -2,-2,0 to 11,11,1',
  ],
  ['linear_extrude(1) offset() square(9);', '119.5 mm³ from -1,-1,0 to 10,10,1'],
  ['linear_extrude(1) offset(1, 5) square(9);', '119.5 mm³ from -1,-1,0 to 10,10,1'],
  ['linear_extrude(1) circle(3, 50, $fn = 4);', '18 mm³ from -3,-3,0 to 3,3,1'],
  ['sphere(3, 50, $fn = 4);', '38.2 mm³ from -2.12,-2.12,-2.12 to 2.12,2.12,2.12'],
  ['cylinder(2, 3, 3, true, 50, $fn = 4);', '36 mm³ from -3,-3,-1 to 3,3,1'],
  ['resize([10, 0, 0], auto = 1) cube(2);', '40 mm³ from 0,0,0 to 10,2,2'],
  ['resize([10, 0, 0], auto = [1, 1, 0]) cube(2);', '200 mm³ from 0,0,0 to 10,10,2'],
  ['resize(10) cube(2);', '8 mm³ from 0,0,0 to 2,2,2'],
  ['linear_extrude(1) resize([30, 60]) square(20);', '1800 mm³ from 0,0,0 to 30,60,1'],
  ['cube([10, 10, "5"]);', '100 mm³ from 0,0,0 to 10,10,1'],
  ['translate([5]) cube(1);', '1 mm³ from 0,0,0 to 1,1,1'],
  ['scale([2]) cube(1);', '1 mm³ from 0,0,0 to 1,1,1'],
  ['scale([2, 3, "4"]) cube(1);', '6 mm³ from 0,0,0 to 2,3,1'],
  ['mirror([0, undef, 1]) cube([1, 2, 3]);', '6 mm³ from 0,0,0 to 1,2,3'],
  ['rotate(90, [1, 0]) cube([1, 2, 3]);', '6 mm³ from 0,-3,0 to 1,0,2'],
  ['rotate(30, [0, 0, 0]) cube([1, 2, 3]);', '6 mm³ from 0,0,0 to 1,2,3'],
  [
    'multmatrix([[1, 0, 0, 5], [0, 1, "a", 6], [0, 0, 1, 7], [0, 0, 0, 2]]) cube(2);',
    '1 mm³ from 2.5,3,3.5 to 3.5,4,4.5',
  ],
  ['scale(1 / 0) cube(1); translate([5, 0, 0]) cube(2);', '8 mm³ from 5,0,0 to 7,2,2'],
  ['linear_extrude(1) { circle(1 / 0); square(2); }', '4 mm³ from 0,0,0 to 2,2,1'],
  ['linear_extrude(5, twist = 1 / 0, scale = 0 / 0) square(3);', '45 mm³ from 0,0,0 to 3,3,5'],
  ['$fs = 0; cylinder(r = 3, h = 1);', '28.1 mm³ from -3,-2.98,0 to 3,2.98,1'],
  ['$fa = 0; $fs = 1; cylinder(r = 1, h = 1);', '2.7 mm³ from -0.9,-0.97,0 to 1,0.97,1'],
  [
    'linear_extrude(1) polygon([[0, 0], [5, 0], [0, 5], [9, 9]], [[0, 1.7, 2, 7]]);',
    '12.5 mm³ from 0,0,0 to 5,5,1',
  ],
  ['minkowski() { cube(2); cube(0); }', '8 mm³ from 0,0,0 to 2,2,2'],
  [
    'intersection_for(i = [0 : 2]) if (i > 0) translate([i, 0, 0]) cube(5);',
    '100 mm³ from 2,0,0 to 6,5,5',
  ],
  [
    'intersection_for(i = [0, 1]) { cube(5); translate([3, 0, 0]) cube(i + 1); }',
    '1 mm³ from 3,0,0 to 4,1,1',
  ],
  ['module m() { intersection() { cube(1); children(5); } } m();', '1 mm³ from 0,0,0 to 1,1,1'],
  ['intersection() { cube(1); if (true) {} }', 'nothing'],
  [
    'module second() { children(1); } second() { %cube(9); cube(1); translate([5, 0, 0]) cube(2); }',
    '1 mm³ from 0,0,0 to 1,1,1',
  ],
  [
    'module second() { children(1); } second() { %if (true) cube(9); cube(1); cube(2); }',
    '1 mm³ from 0,0,0 to 1,1,1',
  ],
  [
    'module second() { children(1); } second() { *cube(9); cube(1); cube(2); }',
    '8 mm³ from 0,0,0 to 2,2,2',
  ],
  ['!if (true) cube(1); cube(2);', '1 mm³ from 0,0,0 to 1,1,1'],
  ['!translate([1, 0, 0]) !cube(3); cube(2);', '27 mm³ from 1,0,0 to 4,3,3'],
  ['for (i = [0 : 2]) !translate([i * 3, 0, 0]) cube(1);', '1 mm³ from 0,0,0 to 1,1,1'],
  [
    'module rib(x = $q) { cube(x); } module box() { $q = 5; rib(); } box();',
    '125 mm³ from 0,0,0 to 5,5,5',
  ],
  [
    'module ring(n = $fn) { cylinder(r = 1, h = n); } ring($fn = 5); translate([3, 0, 0]) let ($fn = 4) ring();',
    '8 mm³ from 2,-1,0 to 4,1,4',
  ],
  ['linear_extrude(5, undef, 2, true) square(2);', '46.7 mm³ from 0,0,-2.5 to 4,4,2.5'],
  ['cylinder(1, r1 = -0.5, r2 = 2);', 'nothing'],
  ['difference() { import("missing.stl"); cube(2); }', 'nothing'],
  [
    'module m() { difference() { children(0); children(1); } } m() { %cube(9); cube(2); }',
    'nothing',
  ],
  ['module m() { children(undef); } m() cube(2);', 'nothing'],
  ['intersection() { cube(1); translate([0, 1, 0]) cube(1); }', 'nothing'],
  ['x = [for ([0 : 2]) 5]; cube(len(x));', '27 mm³ from 0,0,0 to 3,3,3'],
  ['color("red", 50) cube(1); color([1, 0, 0], -1) cube(2);', '8 mm³ from 0,0,0 to 2,2,2'],
  ['linear_extrude(1) circle(r = 5, d = 4, $fn = 4);', '8 mm³ from -2,-2,0 to 2,2,1'],
] as const)('%s', async ([source, made]) => {
  // The volume is the one that the renderer reports, while the corners are measured in the bytes
  // that it writes. A row therefore checks both the geometry and the output.
  const { volume, bytes } = await renderModel(source);
  // An empty model has no corners to measure, so the box is only asked for if there is volume.
  // Each corner becomes a text such as "-2.12,-2.12,-2.12", with commas and no spaces, and the
  // expected lines must be written the same way.
  const corners =
    volume > 0 ? boxOf(bytes).map((corner) => corner.map((place) => shorten(place)).join()) : [];
  const [least, most] = corners;
  // Without volume `least` is undefined, which selects "nothing". Volumes have one decimal and
  // places two. For `sphere(3, 50, $fn = 4)` the solid is a block with a base of 9 mm² and a
  // height of 4.243 mm, which makes 38.18 and is shown as 38.2.
  expect(least ? `${shorten(volume, 1)} mm³ from ${least} to ${most}` : 'nothing').toBe(made);
});

/**
 * Rounds, then turns the text back into a number to lose zeros at the end: 10.00 becomes 10 and
 * 119.50 becomes 119.5. The expected lines would otherwise need "10.00". Rounding also hides the
 * small errors of 32-bit positions, which would make an exact comparison of texts fail.
 */
function shorten(value: number, digits = 2): number {
  return Number(value.toFixed(digits)) + 0; // no "-0"
}

/*
 * Checks which lines count as a reference to another file, over OpenSCAD, KCL and JavaScript, and
 * from which folder their paths are followed.
 */
import { expect, test } from 'vitest';
import { usesFile } from './uses-file.ts';

// In the fourth row, `../../screws.scad` leads out of the project from either folder, which has to
// give false and not an error.
test.each([
  ['use <screws.scad>\ncube(1);', 'box.scad', 'screws.scad', true],
  ['wall = 2;\n  include <../lib/screws.scad>', 'parts/box.scad', 'lib/screws.scad', true],
  ['use <lib/screws.scad>', 'parts/box.scad', 'lib/screws.scad', true],
  ['use <../../screws.scad>\nuse <nuts.scad>', 'parts/box.scad', 'screws.scad', false],
  ['// use <screws.scad>\nscrews = "screws.scad";', 'box.scad', 'screws.scad', false],
  ['import width, depth as d from "sizes.kcl"', 'parts/box.kcl', 'parts/sizes.kcl', true],
  ["import {\n  wall,\n} from './sizes.ts';", 'parts/box.ts', 'parts/sizes.ts', true],
  ["const part = require('./part.js');", 'box.jscad.js', 'part.js', true],
])('%s in %s uses %s: %s', (text, path, file, isUsed) => {
  expect(usesFile(text, path, file)).toBe(isUsed);
});

/*
 * Renders small models and compares all their diagnostics with the warnings expected. A model gets
 * one warning where an opaque part would be hidden in glass. It gets none where the glass holds
 * only more glass, is hollowed out around the part, or overlaps it by just 0.01.
 */
import { expect, test } from 'vitest';
import { renderModel } from '../fixtures/render-model.ts';

const glass = 'color("white", 0.3)';

test.for<[name: string, model: string, told: number]>([
  ['a bulb in a lamp', `color("gold") sphere(25); ${glass} sphere(80);`, 1],
  [
    'posts through shelves',
    `for (x = [0, 80]) translate([x, 5]) cylinder(r = 3, h = 90); for (z = [10, 50]) translate([0, 0, z]) ${glass} cube([90, 10, 5]);`,
    1,
  ],
  [
    'a coin in a cut block that is moved',
    `translate([5, 0]) difference() { union() { ${glass} cube(20); translate([4, 4, 4]) cube(5); } translate([10, -1, -1]) cube(30); }`,
    1,
  ],
  ['a glass with a second one inside', `${glass} sphere(5); color("red", 0.5) sphere(3);`, 0],
  ['a hollow lamp', `sphere(25); ${glass} difference() { sphere(80); sphere(25.1); }`, 0],
  [
    'a glass on a table',
    `cube([50, 50, 2]); translate([9, 9, 1.99]) ${glass} cylinder(r = 5, h = 9);`,
    0,
  ],
  ['a model that is all of glass', `${glass} { cube(9); sphere(8); color("red") cube(3); }`, 0],
  ['a coin that is cut off', `${glass} cube(9); difference() { cube(3); cube(4); }`, 0],
])('%s is told where it would be hidden', async ([, model, told]) => {
  const { diagnostics } = await renderModel(model);
  // The place is where the glass colour first stands in the source. Both shelves come from one
  // such place, so they give a single warning.
  const warning = {
    severity: 'warning',
    message: expect.stringContaining("inside of see-through parts isn't shown"),
    start: model.indexOf(glass),
  };
  expect(diagnostics).toEqual(Array.from({ length: told }, () => warning));
});

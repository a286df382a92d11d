/*
 * Tests which unit is read from a label, from a remark behind a number and from a variable's name.
 * Each table pairs a text with the unit's name, and undefined stands for a text that tells none.
 */
import { expect, test } from 'vitest';
import { toldUnit, unitInName } from './told-unit.ts';

// With several units the earliest match counts, so "In mm, 25.4 of them in inches" tells mm. A
// capital "M" is taken as a size.
test.each([
  ['Width (cm)', 'cm'],
  ['Width [inches]:', 'inches'],
  ['Width, centimetres', 'cm'],
  ['Width cm', 'cm'],
  ['宽度（cm）', 'cm'],
  ['From the left, in inches', 'inches'],
  ['Height in feet', 'feet'],
  ['Units: mm', 'mm'],
  ['In mm, 25.4 of them in inches', 'mm'],
  ['Width in inches, converted to mm', 'inches'],
  ['Width in inches (25.4 mm per inch)', 'inches'],
  ['Tilt (°)', 'degrees'],
  ['In units of 42 mm', 'units'],
  ['For a screw of 1/4 inch', undefined],
  ['For drives of 3.5 inches', undefined],
  ['Screw holes in feet', undefined],
  ['In the middle', undefined],
  ['Size (M)', undefined],
  ['Points (m, 3)', undefined],
  ['Slot-in', undefined],
  ['Units in stock', undefined],
  ['Speed in m/s', undefined],
  ['Area (cm²)', undefined],
  ['Millimetres in an inch', undefined],
  ['Steps/mm', undefined],
  ['Threads per inch', undefined],
  ['Volume in cubic cm', undefined],
])('the text "%s" tells %s', (text, name) => {
  expect(toldUnit(text)?.name).toBe(name);
});

// As a remark, a lone "in" is enough; in the table above, "Slot-in" and "In the middle" tell
// nothing.
test.each([
  ['in', 'inches'],
  ['inches from the left', 'inches'],
  ['the whole depth inches', 'inches'],
  ['m', 'metres'],
  ['grid units', 'units'],
  ['in the middle', undefined],
  ['M3', undefined],
  ['10 cm', undefined],
  ['cm to mm', undefined],
  ['half an inch', undefined], // 12.7 mm
  ['two inches', undefined],
  ['mm, not inches', 'mm'],
  ['not in inches', undefined],
  ['dots per inch', undefined],
])('behind a number, "%s" tells %s', (text, name) => {
  expect(toldUnit(text, { isRemark: true })?.name).toBe(name);
});

test.each([
  ['depthCm', 'cm'],
  ['inches_wide', 'inches'],
  ['wall_in', 'some'],
  ['leadIn', 'some'],
  ['holeInLid', undefined],
  ['mm_per_inch', 'some'],
  ['areaCm2', 'some'],
  ['cm', undefined], // a constant of 10 mm
])('the name %s tells %s', (name, expected) => {
  // The result may be a unit, the word "some" for a length whose unit stays open, or undefined.
  const unit = unitInName(name);
  expect(typeof unit === 'object' ? unit.name : unit).toBe(expected);
});

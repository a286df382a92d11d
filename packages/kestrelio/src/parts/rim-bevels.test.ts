/*
 * Bevels the rims of a plate with 80 sides and compares the volumes with exact formulas for
 * polygons, then checks the advice given when such a rim can't be rounded or is only partly
 * selected.
 */
import { expect, test } from 'vitest';
import { type Face, type Part, RegularPolygon } from '../index.ts';

const SIDES = 80;
const lid = (part: Part, side: 1 | -1): Face =>
  part.faces().find((face) => face.isPlanar && face.normalAt().z * side > 0.9)!;

test('rims of many short sides are bevelled, all of them or one', () => {
  const plate = RegularPolygon(15, SIDES).cut(RegularPolygon(5, SIDES)).extrude(5);
  const rims = [...lid(plate, 1).edges(), ...lid(plate, -1).edges()];
  const bevelled = plate.chamfer(rims, 0.3);
  // Of a frustum between two polygons that lie 0.3 apart, in height as in reach.
  const share = SIDES * Math.tan(Math.PI / SIDES);
  // From the radius of the corners to the distance of the sides, since a regular polygon's area is
  // share times that distance squared.
  const reach = (radius: number) => radius * Math.cos(Math.PI / SIDES);
  const layer = (from: number, to: number) =>
    (share * 0.3 * (from * from + from * to + to * to)) / 3;
  const [outer, inner] = [reach(15), reach(5)];
  // The upright middle: two bevels of 0.3 leave 4.4 of the height of 5.
  const whole = share * (outer ** 2 - inner ** 2) * (5 - 0.6);
  // In both bevelled layers the outline shrinks towards the face while the hole widens.
  const layers = 2 * (layer(outer, outer - 0.3) - layer(inner, inner + 0.3));
  expect(bevelled.volume).toBeCloseTo(whole + layers, 6);
  const outside = lid(plate, 1).outerWire().edges();
  const removed = plate.volume - plate.chamfer(outside, 0.3).volume;
  expect(removed).toBeCloseTo(share * 0.3 * outer ** 2 - layer(outer, outer - 0.3), 6);
});

test('a rim of many short sides that cannot be rounded is not blamed on the radius', () => {
  const plate = RegularPolygon(15, SIDES).extrude(5);
  const rim = lid(plate, 1).edges();
  expect(() => plate.fillet(rim, 0.1)).toThrow('draw it with arcs or as a spline');
  // Nine of the 80 edges are no whole rim.
  expect(() => plate.chamfer(rim.slice(0, 9), 0.1)).toThrow('select the whole rim');
});

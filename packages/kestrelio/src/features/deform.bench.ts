// Aim: a plate with 200 holes is curled in 2 s.
import { fastestOf } from '@zorlen/core/testing';
import { bend, Box, Cylinder, GridLocations, twist, X } from '../index.ts';

/**
 * Radius 3 at a pitch of 9.5 leaves 3.5 between neighbours, so the holes stay separate.
 */
const holes = GridLocations(9.5, 9.5, 20, 10).mul(Cylinder(3, 10));
const plate = Box(200, 100, 3).cut(...holes);
const times = await fastestOf(
  () => bend(plate, 180),
  () => bend(plate, 90, { radius: 30, start: 0 }),
  () => twist(plate, 90, { axis: X }),
);
/**
 * Names go to times by position, so keep them in the order of the functions above.
 */
const [curled, folded, twisted] = times.map((time) => `${time.toFixed(0)} ms`);
console.log(`A plate with 200 holes, curled: ${curled}`);
console.log(`bent in its middle: ${folded}`);
console.log(`twisted: ${twisted}`);

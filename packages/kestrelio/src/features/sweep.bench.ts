// Aim: a tube along a helix of five turns takes 0.3 s.
import { fastestOf } from '@zorlen/core/testing';
import { Circle, FilletPolyline, Helix, Rectangle, Spline, scope } from '../index.ts';

/**
 * A pitch of 4 over a height of 20 gives 20 / 4 = 5 turns, the number that the printed label
 * names.
 */
const helix = Helix(4, 20, 10);
const pipeline = FilletPolyline([0, 0, 0], [40, 0, 0], [40, 30, 0], [40, 30, 25], { radius: 6 });
const curve = Spline([0, 0, 0], [10, 0, 15], [25, 10, 20], [30, 25, 35]);

/**
 * `void` makes the callback return nothing, so the swept part isn't handed out of the scope.
 */
const tube = () => scope(() => void Circle(1).sweep(helix));
const pipe = () => scope(() => void Circle(2).sweep(pipeline));
const horn = () => scope(() => void Rectangle(6, 3).sweep(curve, { twist: 180, scale: [1, 0.3] }));

/**
 * The names and labels below rely on the order of these arguments.
 */
const times = await fastestOf(tube, pipe, horn);
const [alongHelix, rounded, twisted] = times.map((time) => `${time.toFixed(0)} ms`);
console.log(`A tube along a helix of five turns: ${alongHelix}`);
console.log(`a pipe with two bends: ${rounded}`);
console.log(`a twisted horn along a spline: ${twisted}`);

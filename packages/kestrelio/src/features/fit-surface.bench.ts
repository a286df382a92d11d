// Aim: a sheet through 100 × 100 points takes at most 0.5 s.
import { fastestOf } from '@zorlen/core/testing';
import { surface } from '../index.ts';

/**
 * A waved sheet whose heights stay between -5 and 5.
 */
const grid = Array.from({ length: 100 }, (_, i) =>
  Array.from({ length: 100 }, (__, j) => [i, j, 5 * Math.sin(i / 9) * Math.cos(j / 7)]),
);
/**
 * Each run disposes of its sheet, so sheets do not pile up and the times include that step.
 */
const [through, near] = await fastestOf(
  () => surface(grid).dispose(),
  () => surface(grid, { interpolate: false }).dispose(),
);
console.log(`A sheet through 100 × 100 points: ${through!.toFixed(0)} ms`);
console.log(`One near them: ${near!.toFixed(0)} ms`);

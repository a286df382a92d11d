/*
 * Builds a helix, or a conical spiral, as a spline fitted to the exact formula. The parameter runs
 * from 0 to 1 over the whole height, whatever the number of turns, and angle, radius and height
 * all grow evenly with it.
 */
import { invalidInput, noResult } from '../runtime/failures.ts';
import type { Vector } from '../vectors.ts';
import type { BsplineCurve } from './data.ts';
import { fitCurve } from './fit.ts';

const MAX_DEVIATION = 5e-5; // mm
/**
 * Only where the fit begins, since fitCurve doubles the spans until the deviation is small enough:
 * 2.5 turns start with 10 spans, 0.1 turn with 1.
 */
const SPANS_PER_TURN = 4;

/** A helix around z from +X, rising from `origin`. The radius runs evenly from one to the other. */
export function helix(
  origin: Vector,
  height: number,
  startRadius: number,
  endRadius: number,
  turns: number,
  rightHanded: boolean,
): BsplineCurve {
  const numbers = [...origin, height, startRadius, endRadius, turns];
  // A height of 0 or below passes, and so does a radius of 0, which gives a tip.
  if (!numbers.every(Number.isFinite) || !(turns > 0 && startRadius >= 0 && endRadius >= 0)) {
    throw invalidInput('a helix needs a height, two radii and turns');
  }
  const fitted = fitCurve(
    (share) => {
      const angle = 2 * Math.PI * turns * share * (rightHanded ? 1 : -1);
      const radius = startRadius + share * (endRadius - startRadius);
      return [
        origin[0] + radius * Math.cos(angle),
        origin[1] + radius * Math.sin(angle),
        origin[2] + share * height,
      ];
    },
    [0, 1],
    MAX_DEVIATION,
    Math.ceil(SPANS_PER_TURN * turns),
  );
  if (!fitted) throw noResult(`no spline comes within ${MAX_DEVIATION} mm of the helix`);
  return fitted;
}

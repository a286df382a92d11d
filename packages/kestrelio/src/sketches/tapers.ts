/*
 * Extrudes a sketch with leaning walls, and explains failures in terms of the profile. The
 * kernel's draft sweep is tried first. If it reports that there is no result, the walls are built
 * past the tips of their round corners instead. If that fails too, a search over smaller heights
 * finds how far the walls get, and the error message names that height.
 */
import { attachMethods } from '../values/attach-methods.ts';
import { kernelCall } from '../kernel/calls.ts';
import { KernelError, ModelingError } from '../kernel/errors.ts';
import { scope } from '../kernel/handles.ts';
import { ext } from '../kernel/module.ts';
import { _crashOf, _isCrash } from '../kernel/native-failures.ts';
import { Part } from '../bodies/part.ts';
import { _formatG } from '../values/text.ts';
import './corners.ts';
import { Sketch } from '../bodies/sketch.ts';
import { finished } from './solids.ts';
import { _extrudedPastTips, _slopeOf, _withoutSpentCorners } from './taper-tips.ts';

declare module '../bodies/sketch.ts' {
  interface Sketch {
    /** An extrusion with leaning walls. */
    _extrudeTaper(amount: number, taper: number, both: boolean, roundCorners?: boolean): Part;
  }
}

const HINT = 'the taper may close the profile before the end';

attachMethods(Sketch, {
  _extrudeTaper(amount, taper, both, roundCorners = false) {
    // Written as a negation so that NaN is refused too.
    if (!(Math.abs(taper) < 90)) {
      throw new RangeError('extrude: the taper must be between -90 and 90 degrees');
    }
    if (roundCorners && pullsCornersApart(this, taper)) {
      throw new ModelingError(
        "extrude: a taper can't round the corners that it pulls apart; round them in the sketch with fillet(), or use corners: 'sharp'",
      );
    }
    const solid = lean(this, amount, taper);
    // The second half goes against the normal with the same taper, so both narrow, or both widen,
    // away from the sketch plane.
    return both ? solid.fuse(lean(this, -amount, taper)) : solid;
  },
});

/** Walls that lean outward part at convex corners, and others at concave ones. */
function pullsCornersApart(sketch: Sketch, taper: number): boolean {
  const parting = taper < 0 ? 'convex' : 'concave';
  return sketch.vertices().some(({ convexity }) => convexity === parting);
}

function lean(sketch: Sketch, amount: number, taper: number): Part {
  try {
    return finished(sketch, sweep(sketch, amount, taper), 'extrude', HINT);
  } catch (error) {
    if (_isCrash(error) || !(error instanceof KernelError)) throw _crashOf(error);
    // Other kernel failures say nothing about vanishing walls and go on unchanged, as do crashes.
    if (error.status !== 'SM_ERR_NO_RESULT') throw error;
    const beyond = pastTips(sketch, amount, taper);
    if (beyond) return finished(sketch, beyond, 'extrude', HINT);
    throw new ModelingError(`extrude: ${whatVanishes(sketch, amount, taper)}`, { cause: error });
  }
}

const sweep = (sketch: Sketch, amount: number, taper: number): Part =>
  Part._wrap(kernelCall('extrude', () => ext.draft_sweep(sketch._brep, amount, taper), HINT));

function pastTips(sketch: Sketch, amount: number, taper: number): Part | null {
  try {
    return _extrudedPastTips(sketch, { amount, taper });
  } catch (error) {
    // Null lets the caller explain the failure; anything but a modelling error is passed on.
    if (_isCrash(error) || !(error instanceof ModelingError)) throw _crashOf(error);
    return null;
  }
}

function whatVanishes(sketch: Sketch, amount: number, taper: number): string {
  const { sharp, narrowest } = _withoutSpentCorners(sketch, { amount, taper });
  const side = Math.sign(amount);
  const height = Math.abs(amount);
  // The search works on positive heights, and `side` puts the direction back. Corners already
  // spent are sharp here, so they don't limit the reach.
  let reach = reachOf((up) => sweep(sharp, side * up, taper), height);
  const [lean, whole] = [`the taper of ${_formatG(taper)} degrees`, _formatG(height)];
  const tip = narrowest ? narrowest.r / Math.abs(_slopeOf(taper)) : Infinity;
  // The kernel goes a twentieth too far, so it fails shortly before the tip of a cone. With radius
  // 2 and 45 degrees the tip is at 2, but sweeps fail from about 2 / 1.05 = 1.905. A reach that
  // close means the arc is what vanishes, and the tip is the true height.
  if (reach > 0.95 * tip && reach < tip) {
    reach = Math.min(tip, height);
    if (Math.abs(narrowest!.sweep) < 0.99 * Math.PI) {
      return `${lean} uses up a round corner of radius ${_formatG(narrowest!.r, 4)} after ${_formatG(reach, 4)} of ${whole}; draw that corner sharp, and round its edge with fillet() after extruding`;
    }
  }
  return `${lean} closes the profile after ${_formatG(reach, 4)} of ${whole}; use a smaller taper or a shorter extrusion`;
}

/** How far the walls get before one of them vanishes. */
function reachOf(sweepTo: (height: number) => Part, height: number): number {
  // Bisection: `low` has worked or is 0, and `high` counts as too far. Sixteen rounds narrow the
  // gap to 1/65536 of the height.
  let [low, high] = [0, height];
  for (let round = 0; round < 16; round += 1) {
    const middle = (low + high) / 2;
    try {
      scope(() => void sweepTo(middle));
      low = middle;
    } catch (error) {
      if (_isCrash(error) || !(error instanceof KernelError)) throw _crashOf(error);
      high = middle;
    }
  }
  return low;
}

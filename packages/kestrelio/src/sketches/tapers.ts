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

declare module '../bodies/sketch.ts' {
  interface Sketch {
    /** An extrusion with leaning walls. */
    _extrudeTaper(amount: number, taper: number, both: boolean, roundCorners?: boolean): Part;
  }
}

const HINT = 'the taper may close the profile before the end';

attachMethods(Sketch, {
  _extrudeTaper(amount, taper, both, roundCorners = false) {
    if (!(Math.abs(taper) < 90)) {
      throw new RangeError('extrude: the taper must be between -90 and 90 degrees');
    }
    if (roundCorners && pullsCornersApart(this, taper)) {
      throw new ModelingError(
        "extrude: a taper can't round the corners that it pulls apart; round them in the sketch with fillet(), or use corners: 'sharp'",
      );
    }
    const solid = lean(this, amount, taper);
    return both ? solid.fuse(lean(this, -amount, taper)) : solid;
  },
});

/** Walls that lean outward part at convex corners, and others at concave ones. */
function pullsCornersApart(sketch: Sketch, taper: number): boolean {
  const parting = taper < 0 ? 'convex' : 'concave';
  return sketch.vertices().some(({ convexity }) => convexity === parting);
}

function lean(sketch: Sketch, amount: number, taper: number): Part {
  const sweep = (height: number) =>
    Part._wrap(kernelCall('extrude', () => ext.draft_sweep(sketch._brep, height, taper), HINT));
  try {
    return finished(sketch, sweep(amount), 'extrude', HINT);
  } catch (error) {
    if (_isCrash(error) || !(error instanceof KernelError)) throw _crashOf(error);
    if (error.status !== 'SM_ERR_NO_RESULT') throw error;
    const reach = _formatG(reachOf(sweep, Math.abs(amount), Math.sign(amount)), 4);
    throw new ModelingError(
      `extrude: the taper of ${_formatG(taper)} degrees closes the profile after ${reach} of ${_formatG(Math.abs(amount))}; use a smaller taper or a shorter extrusion`,
      { cause: error },
    );
  }
}

/** How far the walls get before one of them vanishes. */
function reachOf(sweep: (height: number) => Part, amount: number, side: number): number {
  let [low, high] = [0, amount];
  for (let round = 0; round < 16; round += 1) {
    const middle = (low + high) / 2;
    try {
      scope(() => void sweep(side * middle));
      low = middle;
    } catch (error) {
      if (_isCrash(error) || !(error instanceof KernelError)) throw _crashOf(error);
      high = middle;
    }
  }
  return low;
}

import { kernelCall } from '../kernel/calls.ts';
import { scope } from '../kernel/handles.ts';
import { k } from '../kernel/module.ts';
import type { Part } from '../bodies/part.ts';
import { Shell } from '../bodies/shell.ts';
import type { Sketch } from '../bodies/sketch.ts';
import { _revolveAxisAngle } from '../sketches/solids.ts';
import { _freed } from '../topology/curves.ts';
import { type Axis, Z } from '../values/axis.ts';
import { type ProfileShape, _asSketch, _openCurve } from './profiles.ts';

/**
 * Turns a profile around an axis by degrees: a region makes a solid, an open curve a sheet. By default regions turn
 * around their own y axis and curves around z.
 */
export function revolve(profile: Sketch, axis?: Axis | null, angle?: number): Part;
export function revolve(profile: ProfileShape, axis?: Axis | null, angle?: number): Part | Shell;
export function revolve(
  profile: ProfileShape,
  axis: Axis | null = null,
  angle = 360,
): Part | Shell {
  return scope(() => {
    const curve = _openCurve(profile);
    if (!curve) return _asSketch(profile).revolve(axis, angle);
    const [{ origin, direction }, turn] = _revolveAxisAngle(axis ?? Z, angle);
    const sweep = (curves: Parameters<typeof k.rotational_sweep>[0]) =>
      k.rotational_sweep(curves, origin.toArray(), direction.toArray(), turn, { cap_ends: false });
    return _freed(curve._copyCurves(), (curves) =>
      Shell._wrap(kernelCall('revolve', () => sweep(curves), 'the axis must not cross the curve')),
    );
  });
}

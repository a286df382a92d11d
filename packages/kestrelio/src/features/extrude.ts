import { kernelCall } from '../kernel/calls.ts';
import { scope } from '../kernel/handles.ts';
import { k } from '../kernel/module.ts';
import { _opts, declareOptions } from '../kernel/options.ts';
import type { Part } from '../bodies/part.ts';
import { Shell } from '../bodies/shell.ts';
import type { Sketch } from '../bodies/sketch.ts';
import type { ExtrudeOptions } from '../sketches/solids.ts';
import { _freed } from '../topology/curves.ts';
import type { Wire } from '../topology/wire.ts';
import { spread } from '../values/_linalg.ts';
import { _finite } from '../values/checks.ts';
import { type Vector, _direction, _vec } from '../values/vector.ts';
import { type ProfileShape, _asSketch, _openCurve } from './profiles.ts';

declareOptions<ExtrudeOptions>('extrude', 2, ['both', 'taper', 'direction', 'corners']);

/**
 * Pulls a profile along a direction, by default square to it: a region makes a solid, an open curve a sheet. A negative
 * amount goes the other way.
 */
export function extrude(profile: Sketch, amount: number, options?: ExtrudeOptions | null): Part;
export function extrude(
  profile: ProfileShape,
  amount: number,
  options?: ExtrudeOptions | null,
): Part | Shell;
export function extrude(
  profile: ProfileShape,
  amount: number,
  options?: ExtrudeOptions | null,
): Part | Shell {
  _opts('extrude', options, arguments.length);
  return scope(() => {
    const curve = _openCurve(profile);
    return curve
      ? pulledSheet(curve, amount, options ?? {})
      : _asSketch(profile).extrude(amount, options);
  });
}

function pulledSheet(
  curve: Wire,
  amount: number,
  { both = false, taper = 0, direction = null }: ExtrudeOptions,
): Shell {
  if (taper !== 0) {
    throw new RangeError(
      'extrude: an open curve extrudes into a surface without a taper; taper= needs a region (a sketch, a planar face or a closed wire)',
    );
  }
  _finite('extrude', { amount });
  if (amount === 0) throw new RangeError('extrude: the amount must not be zero');
  const along = direction === null ? sideOf(curve) : _direction(direction, 'extrude');
  const length = Math.abs(amount);
  const wire = both ? curve.translate(along.mul(-length)) : curve;
  const way = both || amount > 0 ? along : along.neg();
  return _freed(wire._copyCurves(), (curves) =>
    Shell._wrap(
      kernelCall('extrude', () =>
        k.linear_sweep(curves, way.toArray(), both ? 2 * length : length, { cap_ends: false }),
      ),
    ),
  );
}

/**
 * The direction square to a flat curve, upward where there is a choice. Of those square to a straight one it is the
 * steepest, and y for a line that stands upright.
 */
function sideOf(curve: Wire): Vector {
  const points = Array.from({ length: 33 }, (_, at) => curve.pointAt(at / 32).toArray());
  const { values, directions } = spread(points);
  const isStraight = !(values[1]! > 1e-9 * Math.max(1, values[0]!));
  if (isStraight) {
    const line = _vec(directions[0]);
    const up = _vec([0, 0, 1]).sub(line.mul(line.z));
    return up.length > 1e-6 ? up.normalized() : _vec([0, 1, 0]);
  }
  const normal = _vec(directions[2]);
  const rise = [normal.z, normal.y, normal.x].find((height) => Math.abs(height) > 1e-9)!;
  return rise < 0 ? normal.neg() : normal;
}

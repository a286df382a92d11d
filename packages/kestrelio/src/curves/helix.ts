import type { CurveId } from '@zorlen/nurbs-kernel';
import { kernelCall } from '../kernel/calls.ts';
import { ext, k } from '../kernel/module.ts';
import { _opts, declareOptions } from '../kernel/options.ts';
import { _canonicalCurve, _freed, _transformCurve } from '../topology/curves.ts';
import { Edge } from '../topology/edge.ts';
import type { Axis } from '../values/axis.ts';
import { _finite, _isPositive } from '../values/checks.ts';
import { Plane } from '../values/plane.ts';
import { type PointLike, _direction, _vec } from '../values/vector.ts';

export interface HelixOptions {
  /** The centre of the bottom: the origin unless given. */
  center?: PointLike;
  /** The direction in which the helix rises: up unless given. */
  direction?: PointLike | Axis;
  /** The radius at the top, for a conical helix. */
  endRadius?: number | null;
  leftHanded?: boolean;
}
declareOptions<HelixOptions>('Helix', 3, ['center', 'direction', 'endRadius', 'leftHanded']);

/** A helix that rises by `pitch` with each turn. */
export function Helix(
  pitch: number,
  height: number,
  radius: number,
  options?: HelixOptions | null,
): Edge {
  const what = 'Helix';
  _opts(what, options, arguments.length);
  if (![pitch, height, radius].every(_isPositive)) {
    throw new RangeError('pitch, height and radius must be positive');
  }
  const { center = [0, 0, 0], direction = [0, 0, 1], leftHanded = false } = options ?? {};
  const endRadius = options?.endRadius ?? radius;
  _finite(what, { endRadius });
  if (endRadius < 0) throw new RangeError(`${what}: endRadius must not be negative`);
  const plane = new Plane(_vec(center), null, _direction(direction, what));
  const curve = kernelCall(what, () =>
    _helixCurve(pitch, height, radius, endRadius, height / pitch, !leftHanded),
  );
  return Edge._fromCurve(_transformCurve(curve, plane.location._m));
}

const MAX_TURNS = 120; // of one curve of the kernel
const TURNS_PER_PIECE = 100;

/** A new curve around z, from the origin up and from +X on. */
export function _helixCurve(
  pitch: number,
  height: number,
  startRadius: number,
  endRadius: number,
  turns: number,
  rightHanded: boolean,
): CurveId {
  const options = { right_handed: rightHanded };
  if (turns <= MAX_TURNS) {
    return k.create_helix([0, 0, 0], height, startRadius, endRadius, turns, options);
  }
  const radiusAt = (z: number) => startRadius + ((endRadius - startRadius) * z) / height;
  const pieces: CurveId[] = [];
  try {
    let z = 0;
    const sizes = _pieceSizes(turns);
    for (const [at, ofPiece] of sizes.entries()) {
      const isLast = at === sizes.length - 1;
      const rise = isLast ? height - z : ofPiece * pitch;
      pieces.push(
        k.create_helix([0, 0, z], rise, radiusAt(z), radiusAt(z + rise), ofPiece, options),
      );
      z += rise;
    }
    return ext.join_curves(pieces);
  } finally {
    for (const piece of pieces) ext.delete_curve(piece);
  }
}

/** All but the last have whole turns, so that each begins where the one before ended. */
export function _pieceSizes(turns: number): number[] {
  const sizes = Array<number>(Math.floor(turns / TURNS_PER_PIECE)).fill(TURNS_PER_PIECE);
  const rest = turns - sizes.length * TURNS_PER_PIECE;
  if (rest >= 1) sizes.push(rest);
  else sizes[sizes.length - 1]! += rest;
  return sizes;
}

export interface SpiralOptions {
  /** Whether it runs clockwise, seen from the tip of the plane's normal. */
  clockwise?: boolean;
}
declareOptions<SpiralOptions>('Spiral', 4, ['clockwise']);

const TOO_STEEP =
  'the kernel could not approximate this spiral (it fails for less than a turn with a large change of radius, and for some numbers of turns, such as 130 from 20 to 0); fitCurve through points of the spiral makes it';

/** A flat spiral around the plane's origin, whose radius changes evenly from turn to turn. */
export function Spiral(
  startRadius: number,
  endRadius: number,
  turns: number,
  plane: Plane = Plane.XY,
  options?: SpiralOptions | null,
): Edge {
  const what = 'Spiral';
  _opts(what, options, arguments.length);
  _finite(what, { startRadius, endRadius, turns });
  if (startRadius < 0 || endRadius < 0)
    throw new RangeError(`${what}: the radii must not be negative`);
  if (startRadius === endRadius) {
    throw new RangeError(
      `${what}: startRadius and endRadius must differ (equal ones go round one circle again and again; use CenterArc)`,
    );
  }
  if (turns <= 0) throw new RangeError(`${what}: turns must be positive`);
  // A helix that hardly rises, pressed flat.
  const height = 2e-7 * Math.max(1, turns);
  const [start, end] = [startRadius, endRadius].map((radius) => Math.max(radius, 1e-7));
  const isCounterclockwise = !options?.clockwise;
  const curve = kernelCall(
    what,
    () => {
      const rising = _helixCurve(height / turns, height, start!, end!, turns, isCounterclockwise);
      return _freed([rising], () => {
        const { poles, knots, degree, weights } = ext.curve_data(rising, true);
        const flat = poles.map(([x, y]): [number, number, number] => [x, y, 0]);
        if (startRadius === 0) flat[0] = [0, 0, 0];
        if (endRadius === 0) flat[flat.length - 1] = [0, 0, 0];
        return _canonicalCurve(flat, knots, degree, weights);
      });
    },
    TOO_STEEP,
  );
  return Edge._fromCurve(_transformCurve(curve, plane.location._m));
}

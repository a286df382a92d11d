import type { SpacePiece } from '@zorlen/nurbs-kernel';
import { scope } from '../kernel/handles.ts';
import { _opts, declareOptions } from '../kernel/options.ts';
import { type Axis, Z, _asAxis } from '../values/axis.ts';
import { Location } from '../values/location.ts';
import { Plane } from '../values/plane.ts';
import type { Vector } from '../values/vector.ts';
import { _layout, _run } from './deform-run.ts';
import {
  _angle,
  _checkShape,
  type Deformable,
  type Deformed,
  _diagonal,
  _range,
  _tolerance,
} from './deform-shapes.ts';

export interface DeformOptions {
  axis?: Axis;
  /** Where it begins and ends along the axis, from the axis' origin. Without them it takes the whole shape. */
  start?: number | null;
  end?: number | null;
  /** How close faces and edges follow it where they can't do so exactly, in millimetres. */
  tolerance?: number | null;
}
declareOptions<DeformOptions>('twist', 2, ['axis', 'start', 'end', 'tolerance']);
declareOptions<DeformOptions>('taper', 2, ['axis', 'start', 'end', 'tolerance']);

/**
 * Turns a shape about an axis, evenly more from the start to the end of the range. What lies beyond the end is turned by
 * the whole angle.
 */
export function twist<Given extends Deformable>(
  shape: Given,
  angle: number,
  options?: DeformOptions | null,
): Deformed<Given> {
  _opts('twist', options, arguments.length);
  return scope(() => {
    const source = _checkShape(shape, 'twist');
    const turn = _angle(angle, 'twist');
    const axis = _asAxis(options?.axis ?? Z, 'twist');
    const tolerance = _tolerance(options?.tolerance, 'twist');
    const { origin: o, direction: d } = axis;
    const range = _range(source, o, d, options?.start, options?.end, 'twist');
    const inside: SpacePiece = {
      kind: 'twist',
      origin: o.add(d.mul(range.s)).toArray(),
      axis: d.toArray(),
      mid: acrossFrom(d).toArray(),
      period: (360 * (range.e - range.s)) / turn,
    };
    const after: SpacePiece = { kind: 'rigid', matrix: Location.about(axis, turn)._m };
    const layout = _layout(source, o, d, range, inside, after, tolerance);
    return _run({ ...layout, bounds: [1, 1] }, 'twist', source) as Deformed<Given>;
  });
}

/**
 * Scales a shape across an axis, evenly from 1 at the start of the range to `scale` at its end. What lies beyond the end
 * is scaled by the whole.
 */
export function taper<Given extends Deformable>(
  shape: Given,
  scale: number,
  options?: DeformOptions | null,
): Deformed<Given> {
  _opts('taper', options, arguments.length);
  return scope(() => {
    const source = _checkShape(shape, 'taper');
    checkScale(scale);
    const { origin: o, direction: d } = _asAxis(options?.axis ?? Z, 'taper');
    const tolerance = _tolerance(options?.tolerance, 'taper');
    const range = _range(source, o, d, options?.start, options?.end, 'taper');
    const inside = taperedBox(
      o,
      d,
      range.s,
      range.e,
      Math.max(_diagonal(source) + o.length, 1),
      scale,
    );
    const after: SpacePiece = { kind: 'affine', matrix: scaledAcross(o, d, scale) };
    const layout = _layout(source, o, d, range, inside, after, tolerance);
    const bounds = [Math.min(1, scale) ** 2, Math.max(1, scale) ** 2] as const;
    return _run({ ...layout, bounds }, 'taper', source) as Deformed<Given>;
  });
}

function checkScale(scale: unknown): void {
  if (typeof scale !== 'number') throw new TypeError('taper: scale must be a number');
  if (!(scale > 0 && Number.isFinite(scale))) {
    throw new RangeError('taper: scale must be a positive number (1 keeps the size)');
  }
  if (scale === 1) throw new RangeError('taper: scale is 1; nothing to do');
}

const acrossFrom = (d: Vector): Vector => new Plane([0, 0, 0], null, d).xDir;

/** A box around the axis, as wide as `reach` on each side, whose end face is scaled. */
function taperedBox(
  o: Vector,
  d: Vector,
  s: number,
  e: number,
  reach: number,
  scale: number,
): SpacePiece {
  const x = acrossFrom(d);
  const y = d.cross(x);
  const corner = o.add(d.mul(s)).sub(x.mul(reach)).sub(y.mul(reach));
  const points = [-1, 1].flatMap((i) =>
    [-1, 1].flatMap((j) =>
      [0, 1].flatMap((end) => {
        const factor = end === 0 ? 1 : scale;
        return [reach + factor * i * reach, reach + factor * j * reach, (e - s) * end];
      }),
    ),
  );
  return {
    kind: 'lattice',
    origin: corner.toArray(),
    x: x.toArray(),
    y: y.toArray(),
    z: d.toArray(),
    size: [2 * reach, 2 * reach, e - s],
    counts: [2, 2, 2],
    points,
  };
}

/** The affine map that scales across an axis and keeps lengths along it. */
function scaledAcross(o: Vector, d: Vector, scale: number): number[] {
  const [along, from] = [d.toArray(), o.toArray()];
  const rows = along.map((one, row) => {
    const entries = along.map(
      (other, column) => one * other * (1 - scale) + (row === column ? scale : 0),
    );
    const moved = entries.reduce((sum, entry, column) => sum + entry * from[column]!, 0);
    return [...entries, from[row]! - moved];
  });
  return [...rows.flat(), 0, 0, 0, 1];
}

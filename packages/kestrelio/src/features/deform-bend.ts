import type { SpacePiece } from '@zorlen/nurbs-kernel';
import { ModelingError } from '../kernel/errors.ts';
import { scope } from '../kernel/handles.ts';
import { k } from '../kernel/module.ts';
import { _opts, declareOptions } from '../kernel/options.ts';
import { type FoldRecord, Part } from '../bodies/part.ts';
import { _runThrough } from '../sheet-metal/collisions.ts';
import { Face } from '../topology/face.ts';
import { _radians } from '../values/angles.ts';
import { Axis, Z, _asAxis } from '../values/axis.ts';
import { Location } from '../values/location.ts';
import { Plane } from '../values/plane.ts';
import { _formatG } from '../values/text.ts';
import { type PointLike, type Vector, _vec } from '../values/vector.ts';
import { _layout, _run } from './deform-run.ts';
import {
  _angle,
  type _AxialRange,
  _checkShape,
  type Deformable,
  type Deformed,
  _extent,
  _Points,
  _range,
  _reachesHalfPlane,
  _samples,
  type _Source,
  _tolerance,
} from './deform-shapes.ts';

export interface BendOptions {
  /**
   * The radius of the layer through the plane's x axis, which keeps its length. The bend takes as much of the shape as
   * it needs, from `start` on or up to `end`. Without a radius it takes the whole range.
   */
  radius?: number | null;
  /** Its x direction runs along the shape, and its y direction to the inside of the bend. */
  plane?: Plane;
  /** Where the bend begins along the plane's x direction, from its origin. */
  start?: number | null;
  end?: number | null;
  /** How close faces and edges follow it where they can't do so exactly, in millimetres. */
  tolerance?: number | null;
}
declareOptions<BendOptions>('bend', 2, ['radius', 'plane', 'start', 'end', 'tolerance']);

/** Curls a shape. What lies before the bend stays, and what lies beyond it goes on straight. */
export function bend<Given extends Deformable>(
  shape: Given,
  angle: number,
  options?: BendOptions | null,
): Deformed<Given> {
  _opts('bend', options, arguments.length);
  return scope(() => {
    const source = _checkShape(shape, 'bend');
    const turn = _angle(angle, 'bend');
    if (Math.abs(turn) >= 360) {
      throw new RangeError(
        'bend: angle must be less than 360 degrees (a full turn would make the part touch itself; revolve a profile for rings)',
      );
    }
    const given = _radius(options?.radius, 'bend', 'bend: radius must be a positive number');
    const plane = options?.plane ?? Plane.XZ;
    if (!(plane instanceof Plane)) {
      throw new TypeError(
        'bend: plane must be a Plane (xDir along the part, yDir toward the inside of the bend)',
      );
    }
    const tolerance = _tolerance(options?.tolerance, 'bend');
    const range = bentRange(source, plane, turn, given, options ?? {});
    const radius = (range.e - range.s) / _radians(Math.abs(turn));
    return bent(source, plane, turn, radius, range, tolerance) as Deformed<Given>;
  });
}

function _radius(radius: unknown, what: string, refusal: string): number | null {
  if (radius === undefined || radius === null) return null;
  if (typeof radius !== 'number') throw new TypeError(`${what}: radius must be a number`);
  if (!(radius > 0 && Number.isFinite(radius))) throw new RangeError(refusal);
  return radius;
}

/** What becomes the bend. */
function bentRange(
  source: _Source,
  { origin, xDir }: Plane,
  turn: number,
  radius: number | null,
  { start, end }: BendOptions,
): _AxialRange {
  if (radius === null) return _range(source, origin, xDir, start, end, 'bend');
  const length = radius * _radians(Math.abs(turn));
  if (start !== undefined && start !== null && end !== undefined && end !== null) {
    throw new RangeError(
      'bend: give radius with start or end, not with both: the bend is as long as its radius and angle make it',
    );
  }
  const [lo, hi] = _extent(source, origin, xDir);
  const from = end === undefined || end === null ? (start ?? lo) : Number(end) - length;
  const range = _range(source, origin, xDir, from, Number(from) + length, 'bend');
  const room = hi - Math.max(range.s, lo);
  if (!(source instanceof _Points) && range.e > hi + 1e-7 * Math.max(1, hi - lo)) {
    const [needed, left] = [length, room].map((one) => _formatG(one));
    throw new ModelingError(
      `bend: ${_formatG(Math.abs(turn))} degrees at the radius ${_formatG(radius)} take ${needed} mm, and the part has ${left}; use a smaller radius or leave it out`,
    );
  }
  return range;
}

function bent(
  source: _Source,
  plane: Plane,
  turn: number,
  radius: number,
  range: _AxialRange,
  tolerance: number,
): unknown {
  const { origin, xDir, yDir, zDir } = plane;
  const [inward, axisDir] = turn > 0 ? [yDir, zDir] : [yDir.neg(), zDir.neg()];
  const axis = new Axis(origin.add(xDir.mul(range.s)).add(inward.mul(radius)), axisDir);
  const inside: SpacePiece = {
    kind: 'roll',
    origin: axis.origin.toArray(),
    axis: axis.direction.toArray(),
    mid: inward.neg().toArray(),
    radius,
  };
  const shift = new Location(xDir.mul(range.s - range.e));
  const after: SpacePiece = {
    kind: 'rigid',
    matrix: Location.about(axis, Math.abs(turn)).mul(shift)._m,
  };
  const layout = _layout(source, origin, xDir, range, inside, after, tolerance);
  const [lowest, highest] = heightsOf(layout.shape, plane, inward, range);
  if (highest >= radius * (1 - 1e-9)) {
    throw new ModelingError(
      `bend: the part reaches ${_formatG(highest)} towards the inside of the bend, whose axis lies ${_formatG(radius)} away, and would fold onto itself; use a larger radius, a smaller angle or a longer range`,
    );
  }
  const bounds = [Math.min(1, 1 - highest / radius), Math.max(1, 1 - lowest / radius)] as const;
  const fold = foldRecord(axis, radius, lowest, highest);
  const result = _run({ ...layout, bounds, fold }, 'bend', source);
  if (result instanceof Part && layout.shape instanceof Part) {
    requireFree(result, layout.shape, plane, inward, Math.abs(turn), radius, range);
  }
  return result;
}

/** The lowest and the highest place that the shape reaches towards the inside of the bend, in the range that is bent. */
function heightsOf(
  shape: _Source,
  { origin, xDir }: Plane,
  inward: Vector,
  { s, e, lo, hi }: _AxialRange,
): readonly [lowest: number, highest: number] {
  const eps = 1e-7 * Math.max(1, hi - lo);
  if (s <= lo + eps && e >= hi - eps) return _extent(shape, origin, inward);
  const heights = _samples(shape).flatMap((point) => {
    const offset = point.sub(origin);
    const along = offset.dot(xDir);
    return along >= s - eps && along <= e + eps ? offset.dot(inward) : [];
  });
  return heights.length > 0 ? [Math.min(...heights), Math.max(...heights)] : [0, 0];
}

/** What those who unfold a sheet must know of the bend; null where the layer that keeps its length lies outside the part. */
function foldRecord(
  axis: Axis,
  radius: number,
  lowest: number,
  highest: number,
): FoldRecord | null {
  const kFactor = highest / (highest - lowest);
  if (!(kFactor >= 0 && kFactor <= 1)) return null;
  return [axis.origin.toArray(), axis.direction.toArray(), radius - highest, kFactor];
}

/** What goes on beyond a bend may run into what lies before it. No check of the kernel tells. */
function requireFree(
  result: Part,
  shape: Part,
  { origin, xDir }: Plane,
  inward: Vector,
  turn: number,
  radius: number,
  { s, e }: _AxialRange,
): void {
  // Up to half a turn, only what is taller than the bend can be in the way.
  if (turn <= 180 && _extent(shape, origin, inward)[1] < radius) return;
  const groups: [before: number[], bent: number[], beyond: number[]] = [[], [], []];
  for (const [face, item] of k.brep_faces(shape._brep).entries()) {
    const along = new Face(shape, item).interiorPoint().sub(origin).dot(xDir);
    groups[along < s ? 0 : along <= e ? 1 : 2].push(face);
  }
  const [before, inside, beyond] = groups;
  const tol = 1e-6 * Math.max(1, shape._extent());
  if (
    _runThrough(result, before, [...inside, ...beyond], tol) ||
    _runThrough(result, inside, beyond, tol)
  ) {
    throw new ModelingError(
      'bend: the bent part runs into itself; use a smaller angle or a larger radius',
    );
  }
}

export interface UnrollOptions {
  /** The radius of the layer that keeps its length. */
  radius: number;
  axis?: Axis;
  /** A point: what lies on its side of the axis stays. Without it the middle of the material does. */
  start?: PointLike | null;
  /** How close faces and edges follow it where they can't do so exactly, in millimetres. */
  tolerance?: number | null;
}
declareOptions<UnrollOptions>('unroll', 1, ['radius', 'axis', 'start', 'tolerance']);

/** Lays material that is wound around an axis out flat. */
export function unroll<Given extends Deformable>(
  shape: Given,
  options: UnrollOptions,
): Deformed<Given> {
  _opts('unroll', options, arguments.length);
  return scope(() => {
    const source = _checkShape(shape, 'unroll');
    const given = options as Partial<UnrollOptions> | undefined;
    const radius = _radius(
      given?.radius,
      'unroll',
      'unroll: radius must be a positive number (the radius of the layer that keeps its length)',
    );
    if (radius === null) throw new TypeError('unroll: radius must be a number');
    const axis = _asAxis(given?.axis ?? Z, 'unroll');
    const tolerance = _tolerance(given?.tolerance, 'unroll');
    const frame = new Plane(axis.origin, null, axis.direction);
    const wound = woundAround(source, frame);
    const { mid, least, most } = wound;
    const turn = given?.start ? angleFrom(frame, mid, _vec(given.start)) : 0;
    const toSide = axis.direction.cross(mid);
    const shift = new Location(toSide.mul(-turn * radius));
    const piece: SpacePiece = {
      kind: 'unroll',
      origin: axis.origin.toArray(),
      axis: axis.direction.toArray(),
      mid: mid.toArray(),
      radius,
      matrix: Location.about(axis, (turn * 180) / Math.PI).mul(shift)._m,
    };
    const plan = {
      shape: source,
      spec: { pieces: [piece], tolerance },
      bounds: [radius / most, radius / least] as const,
    };
    return _run(plan, 'unroll', source) as Deformed<Given>;
  });
}

/** The angle around the frame's normal from a direction to a point, in radians from −π to π. */
function angleFrom({ origin, zDir }: Plane, direction: Vector, point: Vector): number {
  const offset = point.sub(origin);
  const [along, across] = [offset.dot(direction), offset.dot(zDir.cross(direction))];
  if (Math.hypot(along, across) > 1e-9) return Math.atan2(across, along);
  throw new RangeError('unroll: start must be a point beside the axis');
}

/** The middle of the material as seen from the axis, and between which distances it lies. Refuses closed rings. */
function woundAround(
  source: _Source,
  frame: Plane,
): { readonly mid: Vector; readonly least: number; readonly most: number } {
  const places = _samples(source).map((point) => frame.toLocal(point));
  const distances = places.map(({ x, y }) => Math.hypot(x, y));
  const [least, most] = [Math.min(...distances), Math.max(...distances)];
  const heights = places.map(({ z }) => z);
  const along = [Math.min(...heights), Math.max(...heights)] as const;
  const opening = least > 1e-9 * most ? widestOpening(source, frame) : null;
  const { origin, zDir } = frame;
  if (!opening || _reachesHalfPlane(source, origin, zDir, opening, 2 * most, along)) {
    throw new ModelingError(
      'unroll: the material goes all the way round the axis, or touches it; cut a gap into it first',
    );
  }
  return { mid: opening.neg(), least, most };
}

/** The direction from the frame's z to the middle of the widest gap between the edges, or null where there is none. */
function widestOpening(source: _Source, frame: Plane): Vector | null {
  const angleOf = (point: Vector) => {
    const { x, y } = frame.toLocal(point);
    return Math.atan2(y, x);
  };
  const runs =
    source instanceof _Points
      ? source.points.map((point) => [point])
      : source.edges().map(_samples);
  // Whatever lies between two neighbours on an edge is taken as well.
  const taken = [...runs].flatMap((run) => {
    const angles = run.map(angleOf);
    return angles.map((from, at) => {
      const turn = (angles[at + 1] ?? from) - from;
      const step = turn - TURN * Math.round(turn / TURN);
      return step < 0 ? [from + step, from] : [from, from + step];
    });
  }) as [number, number][];
  const inOrder = taken
    .map(([from, to]) => {
      const turns = TURN * Math.floor(from / TURN);
      return [from - turns, to - turns] as const;
    })
    .toSorted(([one], [other]) => one - other);
  let end = Math.max(...inOrder.map(([, to]) => to)) - TURN;
  let widest = { gap: 1e-9, middle: null as number | null };
  for (const [from, to] of inOrder) {
    if (from - end > widest.gap) widest = { gap: from - end, middle: (from + end) / 2 };
    end = Math.max(end, to);
  }
  const { middle } = widest;
  if (middle === null) return null;
  return frame.xDir.mul(Math.cos(middle)).add(frame.yDir.mul(Math.sin(middle)));
}

const TURN = 2 * Math.PI;

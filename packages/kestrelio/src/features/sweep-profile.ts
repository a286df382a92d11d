import type { Sketch } from '../bodies/sketch.ts';
import { Vertex } from '../topology/vertex.ts';
import type { Wire } from '../topology/wire.ts';
import { spread } from '../values/_linalg.ts';
import type { BoundBox } from '../values/box.ts';
import type { Location } from '../values/location.ts';
import { _fmtPoint, _formatG, _typeName } from '../values/text.ts';
import { type PointLike, Vector, _vec } from '../values/vector.ts';
import { type Axes, _axesAround, _placement } from './frames.ts';

/** The point of the profile that goes on the path: the middle of its box, the origin of its plane, or any other. */
export type AnchorSetting = 'center' | 'origin' | PointLike | Vertex;

const SAMPLES = 32;

/** The axes of a region whose normal points the way that the path starts, and the point that goes on the path. */
export function _profileFrame(
  sketch: Sketch,
  tangent: Vector,
  anchor: AnchorSetting,
): readonly [Axes, Vector] {
  const { origin, zDir } = sketch.plane;
  const axes = _axesAround(facing(zDir, tangent));
  if (anchor === 'center') return [axes, middleOf(sketch, axes, origin)];
  const given = anchor === 'origin' ? origin : null;
  return [axes, _anchorPoint(anchor, given, origin, axes[2], sketch.bbox().diagonal)];
}

/** The axes of an open curve, and the point that goes on the path. A straight curve lies in the plane that the path starts in. */
export function _openFrame(wire: Wire, t0: Vector, anchor: AnchorSetting): readonly [Axes, Vector] {
  const points = Array.from({ length: SAMPLES + 1 }, (_, at) => wire.pointAt(at / SAMPLES));
  const { values, directions } = spread(points.map((point) => point.toArray()));
  const isFlat = values[1]! > 1e-9 * Math.max(1, values[0]!);
  const normal = isFlat ? _vec(directions[2]) : normalAlong(_vec(directions[0]), t0);
  const axes = _axesAround(facing(normal, t0));
  const [origin] = points;
  if (anchor === 'center') return [axes, middleOf(wire, axes, origin!)];
  const given = anchor === 'origin' ? new Vector() : null;
  return [axes, _anchorPoint(anchor, given, origin!, axes[2], wire.bbox().diagonal)];
}

function normalAlong(line: Vector, t0: Vector): Vector {
  const across = t0.sub(line.mul(t0.dot(line)));
  if (across.length > 1e-9) return across.normalized();
  throw new RangeError(
    "sweep: an open straight profile that runs along the path's start makes no surface",
  );
}

const facing = (normal: Vector, tangent: Vector) =>
  normal.dot(tangent) < 0 ? normal.neg() : normal;

/** The middle of a shape's box as it is seen in the axes. */
function middleOf(
  shape: { moved(location: Location): { bbox(): BoundBox } },
  axes: Axes,
  origin: Vector,
): Vector {
  const { x, y } = shape.moved(_placement(axes, origin).inverse()).bbox().center;
  return origin.add(axes[0].mul(x)).add(axes[1].mul(y));
}

/** The anchor as a point of the profile's plane. `given` is the point that "origin" stands for. */
export function _anchorPoint(
  anchor: AnchorSetting,
  given: Vector | null,
  origin: Vector,
  normal: Vector,
  size: number,
): Vector {
  const point = given ?? readAnchor(anchor);
  const off = point.sub(origin).dot(normal);
  if (Math.abs(off) > 1e-6 * Math.max(1, size, point.distanceTo(origin))) {
    throw new RangeError(
      `sweep: the anchor ${_fmtPoint(point)} lies ${_formatG(Math.abs(off))} off the profile's plane; it is a point of that plane (the point of the profile that goes on the path)`,
    );
  }
  return point.sub(normal.mul(off));
}

function readAnchor(anchor: unknown): Vector {
  const expected = "sweep: anchor is 'center', 'origin' or a point, got";
  if (typeof anchor === 'string') throw new RangeError(`${expected} '${anchor}'`);
  if (anchor instanceof Vertex) return anchor.point;
  try {
    return _vec(anchor as PointLike);
  } catch {
    throw new TypeError(`${expected} ${_typeName(anchor)}`);
  }
}

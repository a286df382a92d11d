import { ModelingError } from '../kernel/errors.ts';
import type { Part } from '../bodies/part.ts';
import type { Edge } from '../topology/edge.ts';
import type { Face } from '../topology/face.ts';
import { Plane } from '../values/plane.ts';
import { _formatG } from '../values/text.ts';
import type { Vector } from '../values/vector.ts';
import { _tol } from './sheet-planes.ts';

/** Where a sheet bends: two cylinders around one axis, as far apart as the sheet is thick. */
export class _BendGeom {
  readonly inner: readonly Face[];
  readonly outer: readonly Face[];
  /** The point of the axis where the bend begins. */
  readonly origin: Vector;
  /** A unit vector, as all directions here. */
  readonly axis: Vector;
  /** The direction from the axis to the middle of the bend. */
  readonly mid: Vector;
  readonly radius: number;
  readonly thickness: number;
  /** In degrees. */
  readonly angle: number;
  readonly length: number;

  constructor(fields: Omit<_BendGeom, 'faces'>) {
    this.inner = fields.inner;
    this.outer = fields.outer;
    this.origin = fields.origin;
    this.axis = fields.axis;
    this.mid = fields.mid;
    this.radius = fields.radius;
    this.thickness = fields.thickness;
    this.angle = fields.angle;
    this.length = fields.length;
  }

  faces(): Face[] {
    return [...this.inner, ...this.outer];
  }
}

/** Cylinders around one axis. */
interface Coaxial {
  readonly origin: Vector;
  readonly direction: Vector;
  readonly faces: Face[];
}

/** The bends of a part, whatever made them, and how thick its sheet is; null where it has none. */
export function _findBends(
  part: Part,
): readonly [bends: readonly _BendGeom[], thickness: number | null] {
  const tol = _tol(part);
  const groups: Coaxial[] = [];
  for (const face of part.faces()) {
    if (face.geomType !== 'cylinder') continue;
    const { origin, direction } = face.axis;
    const group = groups.find(
      (known) =>
        known.direction.cross(direction).length <= 1e-7 &&
        origin.sub(known.origin).cross(known.direction).length <= tol,
    );
    if (group) group.faces.push(face);
    else groups.push({ origin, direction, faces: [face] });
  }
  const bends: _BendGeom[] = [];
  for (const group of groups) {
    const radii = distinctRadii(group.faces, tol);
    const [radius, outside, ...more] = radii;
    if (radius === undefined || outside === undefined) continue; // a hole or a round
    if (more.length > 0) {
      const list = radii.map((one) => _formatG(one)).join(', ');
      throw new ModelingError(
        `the part has coaxial cylinder faces of ${radii.length} radii (${list}); it is not a sheet metal part`,
      );
    }
    const thickness = outside - radius;
    const first = bends[0]?.thickness ?? thickness;
    if (Math.abs(thickness - first) > tol) {
      throw new ModelingError(
        `the bends of the part have different thicknesses (${_formatG(first)} and ${_formatG(thickness)})`,
      );
    }
    const isInner = (face: Face) => Math.abs(face.radius - radius) <= tol;
    // Both faces of a stepped hole or pin look the same way.
    if (group.faces.some((face) => looksOutward(face) === isInner(face))) continue;
    bends.push(
      new _BendGeom({
        ...extentOf(group),
        inner: group.faces.filter(isInner),
        outer: group.faces.filter((face) => !isInner(face)),
        axis: group.direction,
        radius,
        thickness,
      }),
    );
  }
  return [bends, bends[0]?.thickness ?? null];
}

/** Whether a cylinder looks away from its axis, as a pin does and a hole doesn't. */
function looksOutward(face: Face): boolean {
  const point = face.interiorPoint();
  return face.normalAt(point).dot(point.sub(face.axis.origin)) > 0;
}

function distinctRadii(faces: readonly Face[], tol: number): number[] {
  const radii: number[] = [];
  for (const { radius } of faces) {
    if (!radii.some((known) => Math.abs(known - radius) <= tol)) radii.push(radius);
  }
  return radii.toSorted((a, b) => a - b);
}

/** The shortest arc around the axis, and the stretch along it, that hold all faces. */
function extentOf({
  origin,
  direction,
  faces,
}: Coaxial): Pick<_BendGeom, 'origin' | 'mid' | 'angle' | 'length'> {
  const { xDir: x, yDir: y } = new Plane(origin, null, direction);
  const offsets = faces
    .flatMap((face) => [...face.edges()].flatMap(_samplesOf))
    .map((point) => point.sub(origin));
  const along = offsets.map((offset) => offset.dot(direction));
  const [start, span] = shortestArc(
    offsets.map((offset) => Math.atan2(offset.dot(y), offset.dot(x))),
  );
  const middle = start + span / 2;
  const degrees = (span * 180) / Math.PI;
  const lowest = Math.min(...along);
  return {
    origin: origin.add(direction.mul(lowest)),
    mid: x.mul(Math.cos(middle)).add(y.mul(Math.sin(middle))),
    angle: Math.abs(degrees - 180) <= 1e-6 ? 180 : degrees,
    length: Math.max(...along) - lowest,
  };
}

/** Points along an edge: the ends of a line, else nine. */
export function _samplesOf(edge: Edge): Vector[] {
  const steps = edge.geomType === 'line' ? 1 : 8;
  return Array.from({ length: steps + 1 }, (_, at) => edge.pointAt(at / steps));
}

const TURN = 2 * Math.PI;

const intoTurn = (angle: number) => ((angle % TURN) + TURN) % TURN;

/** The shortest arc that holds all angles: what lies beyond their largest gap. */
function shortestArc(angles: readonly number[]): readonly [start: number, span: number] {
  const sorted = angles.map(intoTurn).toSorted((a, b) => a - b);
  if (sorted.length < 2) return [sorted[0] ?? 0, 0];
  const following = sorted.map((_, at) => sorted[(at + 1) % sorted.length]!);
  const gaps = sorted.map((angle, at) => intoTurn(following[at]! - angle));
  const largest = gaps.indexOf(Math.max(...gaps));
  return [following[largest]!, TURN - gaps[largest]!];
}

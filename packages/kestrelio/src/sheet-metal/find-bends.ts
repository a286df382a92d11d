import { ModelingError } from '../kernel/errors.ts';
import { k } from '../kernel/module.ts';
import '../bodies/rays.ts';
import type { Part } from '../bodies/part.ts';
import type { Edge } from '../topology/edge.ts';
import type { Face } from '../topology/face.ts';
import { Plane } from '../values/plane.ts';
import { _formatG } from '../values/text.ts';
import { type Vector, _vec } from '../values/vector.ts';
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
  let depth: number | null | undefined;
  const sheetDepth = () => (depth === undefined ? (depth = depthBehindLargest(part)) : depth);
  for (const all of groups) {
    if (distinctRadii(all.faces, tol).length < 2) continue; // a hole or a round
    const group = { ...all, faces: withoutCutouts(all, sheetDepth, tol) };
    const radii = distinctRadii(group.faces, tol);
    const [radius, outside, ...more] = radii;
    if (radius === undefined || outside === undefined) continue;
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

/**
 * Without what was cut into or out of a flat sheet, such as a hole in the middle of a rounded corner: cylinders that run
 * all around, unless they are the two sides of a tube, and those that only reach through the sheet and have no other one
 * a sheet's thickness away.
 */
function withoutCutouts(group: Coaxial, sheetDepth: () => number | null, tol: number): Face[] {
  const arcs = arcsOf(group);
  const around = arcs.filter((arc) => {
    const alike = arcs.filter((other) => Math.abs(other.radius - arc.radius) <= tol);
    return runsAround(alike.filter((other) => isBeside(arc, other)));
  });
  const isTube = (arc: Arc) =>
    around.some(
      (other) =>
        other.isOutward !== arc.isOutward &&
        isBeside(arc, other) &&
        Math.abs(other.radius - arc.radius) <= arc.reach + tol,
    );
  const left = arcs.filter((arc) => !around.includes(arc) || isTube(arc));
  const depth = distinctRadii(left, tol).length > 1 ? sheetDepth() : null;
  if (depth === null) return left.map(({ face }) => face);
  const hasOtherSide = (arc: Arc) =>
    left.some((other) => {
      const apart = Math.abs(other.radius - arc.radius);
      return apart > tol && apart <= depth + tol;
    });
  return left.filter((arc) => arc.reach > depth + tol || hasOtherSide(arc)).map(({ face }) => face);
}

/** How a cylinder lies around the axis that it shares with others. */
interface Arc {
  readonly face: Face;
  readonly radius: number;
  readonly isOutward: boolean;
  /** The middle of the arc and its width, in radians. */
  readonly angle: number;
  readonly span: number;
  /** The middle of the stretch along the axis, and its length. */
  readonly height: number;
  readonly reach: number;
}

function arcsOf({ origin, direction, faces }: Coaxial): Arc[] {
  const { xDir: x, yDir: y } = new Plane(origin, null, direction);
  return faces.map((face) => {
    const [u0, u1, v0, v1] = face._domain();
    const middle = _vec(k.face_point_at_uv(face._f, (u0 + u1) / 2, (v0 + v1) / 2)).sub(origin);
    return {
      face,
      radius: face.radius,
      isOutward: looksOutward(face),
      angle: Math.atan2(middle.dot(y), middle.dot(x)),
      span: u1 - u0,
      height: middle.dot(direction),
      reach: v1 - v0,
    };
  });
}

const isBeside = (arc: Arc, other: Arc) => Math.abs(other.height - arc.height) < other.reach / 2;

/** Whether arcs leave no gap between them. */
function runsAround(arcs: readonly Arc[]): boolean {
  const stretches = arcs
    .map(({ angle, span }) => ({ from: intoTurn(angle - span / 2), span }))
    .toSorted((one, other) => one.from - other.from);
  const first = stretches[0]!.from;
  let end = first;
  for (const { from, span } of stretches) {
    if (from > end + 1e-6) return false;
    end = Math.max(end, from + span);
  }
  return end >= first + TURN - 1e-6;
}

/** How thick the part is behind its largest flat face. */
function depthBehindLargest(part: Part): number | null {
  const [largest] = part
    .faces()
    .planar()
    .toSorted((one, other) => other.area - one.area);
  if (!largest) return null;
  const point = largest.interiorPoint();
  const tol = _tol(part);
  const hit = part.raycast(point, largest.normalAt().neg()).find(({ distance }) => distance > tol);
  return hit?.distance ?? null;
}

function distinctRadii(faces: readonly Pick<Face, 'radius'>[], tol: number): number[] {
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

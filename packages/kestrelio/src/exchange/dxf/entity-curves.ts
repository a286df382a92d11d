/*
 * Turns a single drawing entity into lines, conics and splines, by a converter picked from the
 * entity's kind. Circles, arcs and flat polylines are written in coordinates of their own and pass
 * through a matrix built from their normal, whereas lines and ellipses take their points as they
 * stand. A conic is held as a centre, two axis vectors and two angles in radians, and its end
 * angle must lie above its start angle. Both sorts of polyline are first reduced to corners with
 * bulges, from which one shared function makes the lines and arcs.
 */
import type { Point } from '@zorlen/nurbs-kernel';
import { _radians } from '../../values/angles.ts';
import { type Matrix, mapDirection } from '../../values/matrices.ts';
import { Vector, _vec } from '../../values/vector.ts';
import type { _Curve } from './curve-record.ts';
import { type CurveThrough, _splineCurve } from './spline-curves.ts';
import { type _Entity, _number } from './structure.ts';

const TURN = 2 * Math.PI;
const SAME_PLACE = 1e-12;
/**
 * Matrices are written row by row, so a shift would stand at the places 3, 7 and 11.
 */
const IN_PLACE: Matrix = [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1];

/**
 * Applied to one kind at a time: Omit on the whole union would merge its members and lose which
 * data belongs to which kind.
 */
type CurveShapeOf<Kind> = Omit<Extract<_Curve, { kind: Kind }>, 'layer'>;
/** Which layer a curve lies on depends on the blocks around it. */
export type BareCurve = CurveShapeOf<'line'> | CurveShapeOf<'conic'> | CurveShapeOf<'spline'>;

/** The curves of an entity: null where it is of another kind, and none where it is too small to see. */
export function _curvesOf(entity: _Entity, curveThrough: CurveThrough): BareCurve[] | null {
  switch (entity.kind) {
    case 'LINE': {
      const [start, end] = [entity.point(10), entity.point(11)];
      return isSame(start, end) ? [] : [{ kind: 'line', data: [start, end] }];
    }
    case 'CIRCLE':
      return circleArcs(entity, 0, TURN);
    case 'ARC':
      // An end below the start is fine here: for 270 to 90 degrees, the end later becomes 450.
      return circleArcs(entity, ...([50, 51].map((code) => _radians(entity.num(code))) as Range));
    case 'ELLIPSE':
      return ellipses(entity);
    case 'LWPOLYLINE':
      return _polyline(lightCorners(entity), isClosed(entity), _ocs(entity.extrusion));
    case 'POLYLINE':
      return oldPolyline(entity);
    case 'SPLINE':
      return _splineCurve(entity, curveThrough);
    default:
      return null;
  }
}

type Range = [from: number, to: number];

function isSame(a: Point, b: Point): boolean {
  return a.every((coordinate, axis) => Math.abs(coordinate - b[axis]!) <= SAME_PLACE);
}

/**
 * Flat entities have coordinates of their own, of which only the normal is written: this gives their x axis, y axis and
 * normal in its columns.
 */
export function _ocs(extrusion: Point): Matrix {
  // A normal of length 0 counts as upright too, so it never reaches the normalizing below.
  if (extrusion[0] === 0 && extrusion[1] === 0 && extrusion[2] >= 0) return IN_PLACE;
  const n = _vec(extrusion).normalized();
  const isNearZ = Math.abs(n.x) < 1 / 64 && Math.abs(n.y) < 1 / 64; // the format's own limit
  // Near z, the cross product of the z axis with the normal would almost vanish, so the y axis
  // steps in. A normal of (0, 0, -1) gives the x axis (-1, 0, 0) and the y axis (0, 1, 0): the
  // entity's point (5, 2, 0) lands at (-5, 2, 0).
  const x = (isNearZ ? new Vector(0, 1, 0) : new Vector(0, 0, 1)).cross(n).normalized();
  const y = n.cross(x).normalized();
  return [x.x, y.x, n.x, 0, x.y, y.y, n.y, 0, x.z, y.z, n.z, 0, 0, 0, 0, 1];
}

function circleArcs(entity: _Entity, from: number, to: number): BareCurve[] {
  const radius = entity.num(40);
  // Put this way round, the test turns away NaN as well as 0 and negative radii.
  if (!(radius > 0)) return [];
  return [_arcCurve(entity.point(10), radius, from, to, _ocs(entity.extrusion))];
}

/** `centre` is in the coordinates that `ocs` stands for. */
export function _arcCurve(
  centre: Point,
  radius: number,
  from: number,
  to: number,
  ocs: Matrix,
): BareCurve {
  const [u, v] = axesOf(ocs, radius);
  // The centre can be mapped like a direction because these matrices hold no shift.
  return { kind: 'conic', data: [mapDirection(ocs, centre), u, v, from, turnedPast(from, to)] };
}

function axesOf(ocs: Matrix, radius: number): [Point, Point] {
  return [mapDirection(ocs, [radius, 0, 0]), mapDirection(ocs, [0, radius, 0])];
}

/** The angle with as many whole turns added as it takes to lie past `from`. */
function turnedPast(from: number, angle: number): number {
  if (angle > from) return angle;
  // From 270 degrees, an angle of 90 gets no turns here and one below, which makes 450. Equal
  // angles end up a whole turn apart, so such an arc is a full circle.
  const turned = angle + TURN * Math.floor((from - angle) / TURN);
  return turned > from ? turned : turned + TURN;
}

function ellipses(entity: _Entity): BareCurve[] {
  const major = _vec(entity.point(11));
  const ratio = entity.num(40, 1);
  if (major.length === 0 || ratio === 0) return [];
  const normal = _vec(entity.extrusion).normalized();
  // The second axis follows from the normal: with (0, 0, 1), a major axis of (3, 0, 0) and a ratio
  // of 0.5 it is (0, 1.5, 0).
  const minor = normal.cross(major).mul(ratio);
  const [from, to] = [entity.num(41, 0), entity.num(42, TURN)];
  // A full turn is often written rounded, as 6.283185307, and would leave a tiny gap. Ends that
  // all but coincide would otherwise give a speck instead of the whole ellipse.
  const isWhole = Math.abs(to - from - TURN) < 1e-9 || Math.abs(to - from) < 1e-12;
  const range: Range = isWhole ? [0, TURN] : [from, turnedPast(from, to)];
  return [{ kind: 'conic', data: [entity.point(10), major.toArray(), minor.toArray(), ...range] }];
}

/** The tangent of a quarter of the arc to the next corner, positive for a counterclockwise one; 0 for a line. */
type Corner = readonly [place: Point, bulge: number];

const isClosed = (polyline: _Entity) => (polyline.integer(70) & 1) !== 0;

/** All corners of the newer kind stand in the polyline itself. */
function lightCorners(entity: _Entity): Corner[] {
  const elevation = entity.num(38);
  const corners: [place: [number, number, number], bulge: number][] = [];
  // The order of the tags matters: a 10 opens a corner, and the 20 and 42 after it fill that
  // corner in. Before the first 10 both are ignored, and a corner without a 42 keeps the bulge 0.
  for (const [code, value] of entity.tags) {
    if (code === 10) corners.push([[_number(value), 0, elevation], 0]);
    const last = corners.at(-1);
    if (last && code === 20) last[0][1] = _number(value);
    if (last && code === 42) last[1] = _number(value);
  }
  return corners;
}

/**
 * Two of these are the same bit, but one is looked up in the flags of the polyline and the other
 * in those of a vertex.
 */
const [MESH, POLYFACE_MESH, THREE_D, SPLINE_FRAME] = [16, 64, 8, 16];

function oldPolyline(entity: _Entity): BareCurve[] | null {
  const flags = entity.integer(70);
  if (flags & (MESH | POLYFACE_MESH)) return null;
  const isFlat = (flags & THREE_D) === 0;
  const elevation = entity.num(30);
  // Vertices of the spline frame only steer the curve, which doesn't run through them, so they
  // must not become corners.
  const corners = entity.children
    .filter((vertex) => (vertex.integer(70) & SPLINE_FRAME) === 0)
    .map((vertex): Corner => {
      const [x, y, z] = vertex.point(10);
      // Flat polylines take their height from the polyline rather than the vertex; those in space
      // have no bulges.
      return isFlat ? [[x, y, elevation], vertex.num(42)] : [[x, y, z], 0];
    });
  return _polyline(corners, isClosed(entity), isFlat ? _ocs(entity.extrusion) : IN_PLACE);
}

export function _polyline(corners: readonly Corner[], closed: boolean, ocs: Matrix): BareCurve[] {
  // Pairs each corner with the next: three corners give the ends 1, 2, 0 if closed and 1, 2 if
  // open, where the last bulge goes unused.
  const ends = closed ? [...corners.slice(1), ...corners.slice(0, 1)] : corners.slice(1);
  return ends.flatMap(([to], at): BareCurve[] => {
    const [from, bulge] = corners[at]!;
    // Also keeps chords of length 0 from the arcs, which divide by the chord.
    if (isSame(from, to)) return [];
    if (Math.abs(bulge) > 1e-12) return [_bulgeArc(from, to, bulge, ocs)];
    return [{ kind: 'line', data: [mapDirection(ocs, from), mapDirection(ocs, to)] }];
  });
}

/**
 * Needs a chord and a bulge other than 0. From (0, 0) to (4, 0) with bulge 1, the angle is half a
 * turn, the radius 2 and the centre (2, 0); the arc runs from 180 to 360 degrees, below the chord.
 */
export function _bulgeArc(from: Point, to: Point, bulge: number, ocs: Matrix): BareCurve {
  const [dx, dy] = [to[0] - from[0], to[1] - from[1]];
  const chord = Math.hypot(dx, dy);
  const angle = Math.abs(4 * Math.atan(bulge));
  const radius = chord / (2 * Math.sin(angle / 2));
  const side = Math.sign(bulge);
  const height = (side * radius * Math.cos(angle / 2)) / chord; // below 0 past a half circle
  const [x, y] = [(from[0] + to[0]) / 2 - dy * height, (from[1] + to[1]) / 2 + dx * height];
  const [start, end] = [from, to].map((point) => Math.atan2(point[1] - y, point[0] - x)) as Range;
  const centre = mapDirection(ocs, [x, y, from[2]]);
  const [u, v] = axesOf(ocs, radius);
  if (side > 0) return { kind: 'conic', data: [centre, u, v, start, turnedPast(start, end)] };
  // Angles have to rise along a conic, so a clockwise arc gets its second axis flipped and its
  // angles negated. From 180 down to 0 degrees becomes -180 up to 0, which still starts at `from`.
  const backwards = v.map((coordinate) => -coordinate) as unknown as Point;
  return { kind: 'conic', data: [centre, u, backwards, -turnedPast(end, start), -end] };
}

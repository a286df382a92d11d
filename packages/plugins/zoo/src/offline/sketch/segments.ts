import { cross, normalize, type Vector } from '@zorlen/kinematics/vectors';
import { badRequest } from '../errors.ts';
import {
  directionInPlane,
  directionInScene,
  distanceBetween,
  pointInScene,
  subtract,
  type OfflineFrame,
  type PlanarVector,
} from '../frames.ts';
import type { Edge, Native, OpenCascadeInstance } from '../native-types.ts';
import { readCoordinates, toDirection, toPoint, type Axis } from '../native-values.ts';
import { angleOf, circleThrough, crossProduct, minus, withinTurn } from './planar-geometry.ts';

/** Points of a sketch that lie nearer than this are one point, as OpenCascade joins edges. */
const POINT_TOLERANCE = 1e-7;

export function isSamePoint(a: PlanarVector, b: PlanarVector): boolean {
  return distanceBetween(a, b) <= POINT_TOLERANCE;
}

export interface EdgePoint {
  readonly point: Vector;
  /** The first derivative, of any length. */
  readonly tangent: Vector;
}

/** A point of the edge's curve, from its start at 0 to its end at 1, whichever way the edge is walked. */
export function edgePoint(oc: OpenCascadeInstance, edge: Edge, t: number): EdgePoint {
  const curve = new oc.BRepAdaptor_Curve(edge);
  const first = curve.FirstParameter();
  const parameter = first + (curve.LastParameter() - first) * t;
  const point = new oc.gp_Pnt();
  const tangent = new oc.gp_Vec();
  curve.D1(parameter, point, tangent);
  return { point: readCoordinates(point), tangent: readCoordinates(tangent) };
}

/** The line from the start of an edge to its end; of a closed one, the line along which it starts. */
export function chordOf(oc: OpenCascadeInstance, edge: Edge): Axis {
  const { point: origin, tangent } = edgePoint(oc, edge, 0);
  const chord = subtract(edgePoint(oc, edge, 1).point, origin);
  return { origin, direction: normalize(Math.hypot(...chord) > 1e-9 ? chord : tangent) };
}

/** Where the edge begins as it is walked, and the direction in which it leaves. */
export function walkedStart(oc: OpenCascadeInstance, edge: Edge): EdgePoint {
  if (!isReversed(edge)) return edgePoint(oc, edge, 0);
  const { point, tangent } = edgePoint(oc, edge, 1);
  return { point, tangent: [-tangent[0], -tangent[1], -tangent[2]] };
}

export function isReversed(edge: Pick<Edge, 'Orientation'>): boolean {
  return edge.Orientation() === 'TopAbs_REVERSED';
}

export function lineEdge(
  oc: OpenCascadeInstance,
  frame: OfflineFrame,
  a: PlanarVector,
  b: PlanarVector,
): Edge {
  const [start, end] = [a, b].map((point) => toPoint(oc, pointInScene(frame, point)));
  return new oc.BRepBuilderAPI_MakeEdge(start!, end!).Edge();
}

/** The arc from a through m to b; where no circle passes through them, the line from a to b. */
export function threePointArc(
  oc: OpenCascadeInstance,
  frame: OfflineFrame,
  a: PlanarVector,
  m: PlanarVector,
  b: PlanarVector,
): Edge {
  const circle = circleThrough(a, m, b);
  if (!circle) return lineEdge(oc, frame, a, b);
  const start = angleOf(minus(a, circle.center));
  const turned = angleOf(minus(b, circle.center)) - start;
  const isClockwise = crossProduct(minus(m, a), minus(b, m)) < 0;
  const sweep = isClockwise ? -withinTurn(-turned) : withinTurn(turned);
  return arcEdge(oc, frame, { ...circle, start, sweep });
}

export interface Arc {
  readonly center: PlanarVector;
  readonly radius: number;
  /** Radians from the frame's x towards its y. */
  readonly start: number;
  /** Radians; negative for a clockwise arc. Less than a whole turn. */
  readonly sweep: number;
}

export function arcEdge(
  oc: OpenCascadeInstance,
  frame: OfflineFrame,
  { center, radius, start, sweep }: Arc,
): Edge {
  const isClockwise = sweep < 0;
  const circle = new oc.gp_Circ(circleAxes(oc, frame, center, isClockwise), radius);
  const from = isClockwise ? -start : start;
  return new oc.BRepBuilderAPI_MakeEdge(circle, from, from + Math.abs(sweep)).Edge();
}

/** The whole circle from an angle back to it. */
export function circleEdge(
  oc: OpenCascadeInstance,
  frame: OfflineFrame,
  { center, radius, start }: Omit<Arc, 'sweep'>,
  isClockwise: boolean,
): Edge {
  const circle = new oc.gp_Circ(circleAxes(oc, frame, center, false), radius);
  const edge = new oc.BRepBuilderAPI_MakeEdge(circle, start, start + 2 * Math.PI).Edge();
  if (isClockwise) edge.Reverse();
  return edge;
}

/** Angles count from the frame's x; a clockwise curve turns about the reversed normal. */
function circleAxes(
  oc: OpenCascadeInstance,
  frame: OfflineFrame,
  center: PlanarVector,
  isClockwise: boolean,
): Native<'gp_Ax2'> {
  const [x, y, z] = frame.z;
  const normal = toDirection(oc, isClockwise ? [-x, -y, -z] : frame.z);
  return new oc.gp_Ax2(toPoint(oc, pointInScene(frame, center)), normal, toDirection(oc, frame.x));
}

export interface EllipseArc extends Omit<Arc, 'radius'> {
  /** The vector from the centre to where the angle 0 is. */
  readonly majorAxis: PlanarVector;
  readonly minorRadius: number;
}

/** A part of an ellipse or, with a sweep of a whole turn, all of it. */
export function ellipseEdge(
  oc: OpenCascadeInstance,
  frame: OfflineFrame,
  { center, majorAxis, minorRadius, start, sweep }: EllipseArc,
): Edge {
  const majorRadius = Math.hypot(majorAxis.x, majorAxis.y);
  const isClockwise = sweep < 0;
  const [x, y, z] = frame.z;
  const normal: Vector = isClockwise ? [-x, -y, -z] : frame.z;
  const major = normalize(directionInScene(frame, majorAxis));
  // OpenCascade wants the longer radius first. The axis after the major one lies a quarter turn further.
  const isLying = majorRadius >= minorRadius;
  const ellipse = new oc.gp_Elips(
    new oc.gp_Ax2(
      toPoint(oc, pointInScene(frame, center)),
      toDirection(oc, normal),
      toDirection(oc, isLying ? major : cross(normal, major)),
    ),
    Math.max(majorRadius, minorRadius),
    Math.min(majorRadius, minorRadius),
  );
  const from = (isClockwise ? -start : start) - (isLying ? 0 : Math.PI / 2);
  return new oc.BRepBuilderAPI_MakeEdge(ellipse, from, from + Math.abs(sweep)).Edge();
}

export function bezierEdge(
  oc: OpenCascadeInstance,
  frame: OfflineFrame,
  controlPoints: readonly PlanarVector[],
): Edge {
  const curve = new oc.Geom_BezierCurve(toPointArray(oc, frame, controlPoints));
  return new oc.BRepBuilderAPI_MakeEdge(curve).Edge();
}

const FIT_TOLERANCE = 1e-6;

/** A smooth curve through the points; through two of them, a line. */
export function bsplineThrough(
  oc: OpenCascadeInstance,
  frame: OfflineFrame,
  fitPoints: readonly PlanarVector[],
): Edge {
  const points = fitPoints.filter(
    (point, index) => index === 0 || !isSamePoint(point, fitPoints[index - 1]!),
  );
  const [first, last] = [points[0], points.at(-1)];
  if (!first || !last || points.length < 2) throw badRequest('A curve needs two distinct points.');
  if (points.length === 2) return lineEdge(oc, frame, first, last);
  const { GeomAbs_C2 } = oc.GeomAbs_Shape;
  const array = toPointArray(oc, frame, points);
  const fit = new oc.GeomAPI_PointsToBSpline(array, 3, 8, GeomAbs_C2, FIT_TOLERANCE);
  return new oc.BRepBuilderAPI_MakeEdge(fit.Curve()).Edge();
}

function toPointArray(
  oc: OpenCascadeInstance,
  frame: OfflineFrame,
  points: readonly PlanarVector[],
): Native<'NCollection_Array1_gp_Pnt'> {
  const array = new oc.NCollection_Array1_gp_Pnt(1, points.length);
  for (const [index, point] of points.entries()) {
    array.SetValue(index + 1, toPoint(oc, pointInScene(frame, point)));
  }
  return array;
}

/** The direction in which the edge ends as it is walked, with length 1. */
export function tangentAtEnd(
  oc: OpenCascadeInstance,
  frame: OfflineFrame,
  edge: Edge,
): PlanarVector {
  const isBackwards = isReversed(edge);
  const { tangent } = edgePoint(oc, edge, isBackwards ? 0 : 1);
  const { x, y } = directionInPlane(frame, tangent);
  const length = Math.hypot(x, y) * (isBackwards ? -1 : 1);
  return { x: x / length, y: y / length };
}

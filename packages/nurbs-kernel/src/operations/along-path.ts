import type { OpenCascadeInstance, TopoDS_Shape } from '@zorlen/opencascade';
import { createBody, type Body } from '../bodies/body.ts';
import { buildBody, type BodyPlan } from '../bodies/build.ts';
import { compoundOf } from '../bodies/native-shapes.ts';
import { enclose, sew } from '../bodies/sew.ts';
import type { Circle, Curve, Line } from '../curves/data.ts';
import { derivativesOn, pointOn } from '../curves/evaluate.ts';
import { clampToRange } from '../curves/refine.ts';
import { movedCurve, placementOf, turnAround, type Matrix } from '../placements.ts';
import { noResult } from '../runtime/failures.ts';
import { combine, cross, distance, dot, scaled, subtract, unit, type Vector } from '../vectors.ts';
import { planPlanarFaces } from './planar-faces.ts';
import { circleThrough, lineThrough } from './refit/recognise.ts';

const TOLERANCE = 1e-7;
const MAX_GAP = 1e-5; // between curves that run end to end
const SAMPLES = 12;
const SAME = 1e-6; // between directions: the profile is carried on as it arrives
const ORIGIN: Vector = [0, 0, 0];

/**
 * What a profile sweeps along a path of lines and arcs, with planes, cylinders, tori and the like for its faces. Null
 * for other paths. The anchor is the profile's point that goes on the path.
 */
export function sweepExactly(
  oc: OpenCascadeInstance,
  profile: readonly Curve[],
  anchor: Vector,
  path: Curve,
  cap: boolean,
): Body | null {
  const pieces = linesAndArcsOf(path);
  if (!pieces) return null;
  using stack = new DisposableStack();
  const shift = shiftBy(subtract(pointOn(path, path.from), anchor));
  const start = profile.map((curve) => movedCurve(curve, shift));
  let section = start;
  const walls = pieces.map((piece) => {
    if (piece.kind === 'circle') requireBeside(section, piece);
    const edges = stack.adopt(buildBody(oc, planChains(section)), (body) => body.release());
    const motion = motionAlong(piece);
    section = section.map((curve) => movedCurve(curve, motion));
    const wall = createBody(oc, sweptBy(oc, edges.shape, piece));
    return stack.adopt(wall, (body) => body.release());
  });
  return joinWalls(oc, walls, cap ? [start, section] : [], cap);
}

/** No point of a profile may lie beyond the axis about which it turns. */
function requireBeside(section: readonly Curve[], { centre, x, y, from }: Circle): void {
  const outward = combine(ORIGIN, Math.cos(from), x, Math.sin(from), y);
  const isBeside = section.every((curve) =>
    pointsAlong(curve).every((point) => dot(subtract(point, centre), outward) >= 0),
  );
  if (!isBeside) throw noResult('the profile reaches beyond the centre of a bend');
}

const pointsAlong = (curve: Curve): Vector[] => {
  const steps = curve.kind === 'line' ? 1 : 16;
  return Array.from({ length: steps + 1 }, (_, i) =>
    pointOn(curve, curve.from + ((curve.to - curve.from) * i) / steps),
  );
};

/** The lines and arcs that a path consists of, or null where it has other pieces. */
function linesAndArcsOf(path: Curve): (Line | Circle)[] | null {
  if (path.kind === 'line' || path.kind === 'circle') return [path];
  if (path.kind !== 'bspline') return null;
  const form = clampToRange(path);
  const { degree, knots } = form;
  const breaks = knots.filter(
    (knot, at) => knot !== knots[at + 1] && knot === knots[at + 1 - degree],
  );
  const pieces: (Line | Circle)[] = [];
  for (const [at, to] of breaks.slice(1).entries()) {
    const from = breaks[at]!;
    const places = Array.from({ length: SAMPLES + 1 }, (_, i) =>
      pointOn(form, from + ((to - from) * i) / SAMPLES),
    );
    const piece = lineThrough(places) ?? circleThrough(places);
    if (!piece) return null;
    const before = pieces.at(-1);
    if (before && distance(directionAt(before, 1), directionAt(piece, 0)) > SAME) return null;
    const joined = before ? joinedPiece(before, piece) : null;
    if (joined) pieces[pieces.length - 1] = joined;
    else pieces.push(piece);
  }
  return pieces;
}

const directionAt = (piece: Line | Circle, end: 0 | 1): Vector =>
  unit(derivativesOn(piece, end === 0 ? piece.from : piece.to, 1)[1]!);

/** Splines hold an arc in several pieces, which are one again here. */
function joinedPiece(before: Line | Circle, after: Line | Circle): Line | Circle | null {
  const to = before.to + after.to - after.from;
  if (before.kind === 'line' && after.kind === 'line') {
    return distance(before.direction, after.direction) <= 1e-9 ? { ...before, to } : null;
  }
  if (before.kind !== 'circle' || after.kind !== 'circle') return null;
  const tolerance = 1e-8 * Math.max(1, before.radius);
  const isOne =
    distance(before.centre, after.centre) <= tolerance &&
    Math.abs(before.radius - after.radius) <= tolerance &&
    distance(cross(before.x, before.y), cross(after.x, after.y)) <= 1e-8 &&
    to <= before.from + 2 * Math.PI + 1e-9;
  return isOne ? { ...before, to: Math.min(to, before.from + 2 * Math.PI) } : null;
}

const shiftBy = (origin: Vector): Matrix =>
  placementOf({ origin, x: [1, 0, 0], y: [0, 1, 0], z: [0, 0, 1] });

/** From the start of a line or an arc to its end. */
function motionAlong(path: Line | Circle): Matrix {
  const size = path.to - path.from;
  if (path.kind === 'line') return shiftBy(scaled(path.direction, size));
  return turnAround(path.centre, cross(path.x, path.y), size);
}

function sweptBy(oc: OpenCascadeInstance, edges: TopoDS_Shape, path: Line | Circle): TopoDS_Shape {
  const size = path.to - path.from;
  if (path.kind === 'line') {
    using along = new oc.gp_Vec(...scaled(path.direction, size));
    using maker = new oc.BRepPrimAPI_MakePrism(edges, along);
    if (!maker.IsDone()) throw noResult('the profile does not sweep along a line');
    return maker.Shape();
  }
  using centre = new oc.gp_Pnt(...path.centre);
  using direction = new oc.gp_Dir(...cross(path.x, path.y));
  using axis = new oc.gp_Ax1(centre, direction);
  using maker =
    size >= 2 * Math.PI - 1e-9
      ? new oc.BRepPrimAPI_MakeRevol(edges, axis)
      : new oc.BRepPrimAPI_MakeRevol(edges, axis, size, false);
  if (!maker.IsDone()) throw noResult('the profile does not sweep along an arc');
  return maker.Shape();
}

/** Edges alone. Those that run end to end share a vertex, so that what they sweep shares an edge. */
export function planChains(curves: readonly Curve[]): BodyPlan {
  const vertices: BodyPlan['vertices'][number][] = [];
  const vertexAt = (point: Vector): number => {
    const known = vertices.findIndex((vertex) => distance(vertex.point, point) <= MAX_GAP);
    if (known >= 0) return known;
    return vertices.push({ point, tolerance: TOLERANCE }) - 1;
  };
  const edges = curves.map((curve) => {
    const [start, end] = [curve.from, curve.to].map((t) => vertexAt(pointOn(curve, t)));
    return { curve, start: start!, end: end!, tolerance: TOLERANCE };
  });
  return { vertices, edges, faces: [], shells: [] };
}

/** One sheet, or the solid, of walls that meet and of flat faces within the outlines that are given. */
export function joinWalls(
  oc: OpenCascadeInstance,
  walls: readonly Body[],
  ends: readonly (readonly Curve[])[],
  solid: boolean,
): Body {
  using stack = new DisposableStack();
  const owned = (body: Body) => stack.adopt(body, (made) => made.release());
  const caps = ends.map((outline) => owned(buildBody(oc, planPlanarFaces(outline))));
  const parts = [...walls, ...caps].map(({ shape }) => shape);
  const loose = owned(createBody(oc, compoundOf(oc, parts)));
  const { body, result } = sew(oc, loose);
  if (!solid) return body;
  owned(body);
  const [, isClosed] = result;
  if (!isClosed) throw noResult('the walls along the path do not close');
  return enclose(oc, body);
}

import type { KernelEdge } from '@zorlen/nurbs-kernel';
import { CenterArc, ThreePointArc } from '../curves/arcs.ts';
import { Line } from '../curves/lines.ts';
import { kernelCall } from '../kernel/calls.ts';
import { ModelingError } from '../kernel/errors.ts';
import type { Part } from '../bodies/part.ts';
import { _fromWires } from '../sketches/regions.ts';
import type { Sketch } from '../bodies/sketch.ts';
import type { Edge } from '../topology/edge.ts';
import { _mergedLines } from '../topology/merged-lines.ts';
import { Wire } from '../topology/wire.ts';
import { Plane } from '../values/plane.ts';
import { Vector } from '../values/vector.ts';

/** How far, in millimetres, fitted edges of a flat part may lie off the lines and arcs that they stand for. */
const _CONTOUR_TOLERANCE = 1e-5;

interface CircleXY {
  readonly center: Vector;
  readonly radius: number;
}

/** The outline to cut a flat part by, which lies on XY with its bottom at z = 0: lines and arcs where it has them. */
export function _cutContour(laid: Part, tol: number): Sketch {
  const uses = new Map<KernelEdge, { readonly edge: Edge; count: number }>();
  for (const face of laid.faces()) {
    if (!face.isPlanar || face.normalAt().z >= -0.999999999) continue;
    if (Math.abs(face.interiorPoint().z) > tol) continue;
    for (const edge of face.edges()) {
      const known = uses.get(edge._e!);
      if (known) known.count += 1;
      else uses.set(edge._e!, { edge, count: 1 });
    }
  }
  // Edges of two faces are the seams between what was flat and what was bent.
  const border = [...uses.values()].flatMap(({ edge, count }) => (count === 1 ? [edge] : []));
  const fit = Math.max(_CONTOUR_TOLERANCE, 1e-9 * laid._extent());
  const wires = _loops(border, tol).map((loop) => _mergedLines(Wire._raw(cleaned(loop, fit))));
  return kernelCall(
    'flatPattern',
    () => _fromWires(wires, Plane.XY),
    'the outline of the flat part could not be made into a sketch',
  );
}

/** Edges in closed loops, each turned to begin where the one before it ends. */
export function _loops(edges: readonly Edge[], tol: number): Edge[][] {
  const rest = edges.map((edge) => ({ edge, start: edge.start, end: edge.end }));
  const loops: Edge[][] = [];
  for (let first = rest.shift(); first; first = rest.shift()) {
    const loop = [first.edge];
    let { end } = first;
    while (!end.isClose(first.start, tol)) {
      const at = rest.findIndex((one) => one.start.isClose(end, tol) || one.end.isClose(end, tol));
      const [next] = at === -1 ? [] : rest.splice(at, 1);
      if (!next) {
        throw new ModelingError('flatPattern: the outline of the flat part is not closed');
      }
      const runsOn = next.start.isClose(end, tol);
      loop.push(runsOn ? next.edge : next.edge.reversed());
      end = runsOn ? next.end : next.start;
    }
    loops.push(loop);
  }
  return loops;
}

function cleaned(loop: readonly Edge[], tol: number): Edge[] {
  const circles = loop.flatMap((edge) => circleOf(edge) ?? []);
  return _mergedArcs(
    loop.map((edge) => _asLineOrArc(edge, circles, tol)),
    tol,
  );
}

const circleOf = (edge: Edge): CircleXY | null =>
  edge.geomType === 'circle' ? { center: edge.arcCenter, radius: edge.radius } : null;

const SAMPLES = 32;

const samplesOf = (edge: Edge, count = SAMPLES): Vector[] =>
  Array.from({ length: count + 1 }, (_, at) => edge.pointAt(at / count));

/** The line or arc that a fitted edge stands for; the very edge where it is none. Circles that are known come first. */
export function _asLineOrArc(edge: Edge, circles: readonly CircleXY[], tol: number): Edge {
  if (edge.geomType !== 'bspline' || edge.length <= 10 * tol) return edge;
  const samples = samplesOf(edge);
  const [start, end] = [samples[0]!, samples.at(-1)!];
  if (start.distanceTo(end) > tol && runsStraight(samples, tol)) return Line(start, end);
  const isClosed = start.isClose(end, tol);
  const three = isClosed
    ? [edge.pointAt(1 / 3), edge.pointAt(2 / 3), start]
    : [start, edge.pointAt(0.5), end];
  const own = circleThrough(three as [Vector, Vector, Vector], tol);
  for (const circle of own ? [...circles, own] : circles) {
    if (samples.some((point) => Math.abs(distanceXY(point, circle.center) - circle.radius) > tol)) {
      continue;
    }
    const turn = _turnAbout(edge, circle.center);
    if (turn && Math.abs(turn.total) > 1e-9 && turn.largest <= Math.PI / 4) {
      return _arcOf(circle.center, circle.radius, start, end, turn.total, isClosed);
    }
  }
  return edge;
}

/** Whether points follow their chord, and never turn back on it. */
function runsStraight(points: readonly Vector[], tol: number): boolean {
  const start = points[0]!;
  const along = points.at(-1)!.sub(start).normalized();
  let last = 0;
  return points.every((point) => {
    const offset = point.sub(start);
    const at = offset.dot(along);
    const isOn = offset.cross(along).length <= tol && at >= last - tol;
    last = at;
    return isOn;
  });
}

function circleThrough([a, m, b]: [Vector, Vector, Vector], tol: number): CircleXY | null {
  const [ab, am] = [b.sub(a), m.sub(a)];
  const nz = ab.x * am.y - ab.y * am.x;
  if (!(Math.abs(nz) > tol * Math.max(ab.length, am.length, 1))) return null;
  const [toB, toM] = [ab.x ** 2 + ab.y ** 2, am.x ** 2 + am.y ** 2];
  const center = new Vector(
    a.x + (am.y * toB - ab.y * toM) / (2 * nz),
    a.y + (ab.x * toM - am.x * toB) / (2 * nz),
    a.z,
  );
  return { center, radius: distanceXY(a, center) };
}

const distanceXY = (a: Vector, b: Vector) => Math.hypot(a.x - b.x, a.y - b.y);

/** How many radians an edge turns around a centre, counterclockwise; null where it turns back. */
export function _turnAbout(
  edge: Edge,
  centre: Vector,
  n = SAMPLES,
): { readonly total: number; readonly largest: number } | null {
  const angles = samplesOf(edge, n).map((point) =>
    Math.atan2(point.y - centre.y, point.x - centre.x),
  );
  let total = 0;
  let largest = 0;
  let sense = 0;
  for (const [at, angle] of angles.slice(1).entries()) {
    const turn = 2 * Math.PI;
    const step = ((((angle - angles[at]! + Math.PI) % turn) + turn) % turn) - Math.PI;
    if (step * sense < 0) return null;
    if (step !== 0) sense = step;
    total += step;
    largest = Math.max(largest, Math.abs(step));
  }
  return { total, largest };
}

/** The arc around a centre from one point to another, or the whole circle from the first. */
export function _arcOf(
  centre: Vector,
  radius: number,
  start: Vector,
  end: Vector,
  turn: number,
  closed: boolean,
): Edge {
  const from = Math.atan2(start.y - centre.y, start.x - centre.x);
  if (closed) {
    const middle = [centre.x, centre.y, start.z];
    return CenterArc(middle, radius, (from * 180) / Math.PI, turn >= 0 ? 360 : -360);
  }
  const half = from + turn / 2;
  const through = new Vector(
    centre.x + radius * Math.cos(half),
    centre.y + radius * Math.sin(half),
    (start.z + end.z) / 2,
  );
  return ThreePointArc(start, through, end);
}

/** The closed loop with arcs that continue each other on one circle made one. */
export function _mergedArcs(loop: readonly Edge[], tol: number): Edge[] {
  if (loop.length < 2) return [...loop];
  const arcs = loop.map((edge) => {
    const circle = circleOf(edge);
    return circle && { ...circle, turn: _turnAbout(edge, circle.center)?.total ?? 0 };
  });
  const joinsNext = arcs.map((arc, at) => {
    const next = arcs[(at + 1) % arcs.length];
    return Boolean(
      arc &&
      next &&
      arc.center.isClose(next.center, tol) &&
      Math.abs(arc.radius - next.radius) <= tol &&
      Math.sign(arc.turn) === Math.sign(next.turn),
    );
  });
  const turnOf = (members: readonly number[]) =>
    members.reduce((sum, at) => sum + arcs[at]!.turn, 0);
  const firstEnd = joinsNext.indexOf(false);
  if (firstEnd === -1) {
    const { start } = loop[0]!;
    const { center, radius } = arcs[0]!;
    return [_arcOf(center, radius, start, start, turnOf([...loop.keys()]), true)];
  }
  const merged: Edge[] = [];
  let run: number[] = [];
  for (let step = 1; step <= loop.length; step += 1) {
    const at = (firstEnd + step) % loop.length;
    run.push(at);
    if (joinsNext[at]) continue;
    const [first] = run as [number];
    if (run.length === 1) {
      merged.push(loop[first]!);
    } else {
      const { center, radius } = arcs[first]!;
      merged.push(_arcOf(center, radius, loop[first]!.start, loop[at]!.end, turnOf(run), false));
    }
    run = [];
  }
  return merged;
}

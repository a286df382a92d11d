/*
 * Rebuilds the geometry of a body from its faces: vertices first, then edges, then the edges in u
 * and v, and last the tolerances. The order matters, since edges are stretched or bent to end at
 * the vertices just found, and loops are placed against the finished curves. Vertices, edges and
 * faces refer to each other by index, and the plan keeps those indices. Whatever can't be found
 * ends the whole run with a thrown RefitFailure, so no partial plan comes back.
 */
import type { BodyPlan, CoEdgePlan } from '../../bodies/text/write-shape.ts';
import type { BodyData, CoEdge, FaceData, LoopData } from '../../bodies/data.ts';
import { closestOnCurve } from '../../curves/closest.ts';
import type { Curve } from '../../curves/data.ts';
import { derivativesOn, pointOn } from '../../curves/evaluate.ts';
import type { Surface } from '../../surfaces/data.ts';
import { pointOnSurface } from '../../surfaces/evaluate.ts';
import { closestOnSurface } from '../../surfaces/closest.ts';
import { combine, distance, dot, subtract, type Vector } from '../../vectors.ts';
import { type Constraint, onCurve, onSurface, settle, unbounded } from './constraints.ts';
import { curveThrough } from './recognise.ts';
import { curveInUv, lineInUv } from './uv-curves.ts';

/**
 * A body whose faces are known, and how they hang together. Where its edges and vertices lie is known roughly: they are
 * found again where the surfaces meet.
 */
export interface RoughBody {
  readonly vertices: readonly RoughVertex[];
  readonly edges: readonly RoughEdge[];
  /** Edges in u and v may be outdated. */
  readonly faces: readonly FaceData[];
  readonly shells: BodyData['shells'];
}

export interface RoughVertex {
  readonly point: Vector;
  /**
   * A settled point is taken over as it is, without testing it against the surfaces or curves
   * around it.
   */
  readonly isSettled: boolean;
}

export interface RoughEdge {
  /**
   * Below zero where the edge has no vertex, as on a closed curve. Lookups by this index must
   * allow for that.
   */
  readonly start: number;
  readonly end: number;
  readonly shape:
    | { readonly kind: 'settled'; readonly curve: Curve }
    /** The edge is a stretch of this curve, which lines and arcs may leave at their ends. */
    | { readonly kind: 'along'; readonly curve: Curve }
    /** The edge runs where its faces meet, near this curve, or near where its points went. */
    | {
        readonly kind: 'meeting';
        readonly near: Curve;
        /**
         * Maps points of the near curve to where they are expected now. Left out, the near curve
         * itself serves as the guess.
         */
        readonly image?: ((point: Vector) => Vector) | undefined;
      }
    /** The edge is the tip of a cone, or the pole of a ball. */
    | { readonly kind: 'tip' };
}

/** Why the faces don't make a body: they don't reach each other, or some edge would run backwards. */
export class RefitFailure extends Error {
  readonly code: 'apart' | 'turned over';

  constructor(code: RefitFailure['code']) {
    super(`the faces are ${code}`);
    this.code = code;
  }
}

/**
 * The furthest a settled place may miss a constraint, and also the smallest tolerance that the
 * plan gives to edges and vertices.
 */
const TOLERANCE = 1e-7;

export function refit(body: RoughBody): BodyPlan {
  const points = settleVertices(body);
  const facesOfEdge = body.edges.map((): Surface[] => []);
  for (const { surface, loops } of body.faces) {
    for (const { edge } of loops.flat()) {
      // Surfaces are told apart by identity, so an edge that one face uses twice, as at a seam,
      // puts that surface here once.
      if (!facesOfEdge[edge]!.includes(surface)) facesOfEdge[edge]!.push(surface);
    }
  }
  const curves = body.edges.map((edge, index) => settleEdge(edge, facesOfEdge[index]!, points));
  const faces = body.faces.map(({ surface, tolerance, loops }) => ({
    surface,
    tolerance,
    loops: loops.map((loop) => placeLoop(surface, loop, curves)),
  }));
  // Gaps are measured on the finished loops. A gap of 2e-7 gives its edge a tolerance of 2.2e-7,
  // while one of 5e-8 leaves it at 1e-7.
  const gaps = gapsOf(faces, curves);
  const edges = body.edges.map(({ start, end }, index) => ({
    curve: curves[index]!,
    start,
    end,
    tolerance: Math.max(TOLERANCE, 1.1 * gaps[index]!),
  }));
  const tolerances = points.map(() => TOLERANCE);
  // A vertex must be at least as tolerant as each edge that ends there, and must also reach the
  // actual end of that edge's curve.
  for (const { curve, start, end, tolerance } of edges) {
    for (const [vertex, t] of [
      [start, curve?.from],
      [end, curve?.to],
    ] as const) {
      if (vertex < 0) continue;
      const gap = curve ? distance(pointOn(curve, t!), points[vertex]!) : 0;
      tolerances[vertex] = Math.max(tolerances[vertex]!, tolerance, 1.1 * gap);
    }
  }
  return {
    vertices: points.map((point, vertex) => ({ point, tolerance: tolerances[vertex]! })),
    edges,
    faces,
    shells: body.shells,
  };
}

/**
 * Gathers the curves and surfaces that each vertex has to lie on, then moves the rough point until
 * all of them hold. Settled points come before tips, and tips before constraints.
 */
function settleVertices({ vertices, edges, faces }: RoughBody): Vector[] {
  const curvesAt = vertices.map((): Set<Curve> => new Set());
  for (const { start, end, shape } of edges) {
    if (shape.kind !== 'along') continue;
    // An index below zero finds no set, and the optional call skips it.
    for (const vertex of [start, end]) curvesAt[vertex]?.add(shape.curve);
  }
  const surfacesAt = vertices.map((): Set<Surface> => new Set());
  const tips = new Map<number, Vector>();
  for (const { surface, loops } of faces) {
    for (const { edge, uv } of loops.flat()) {
      const { start, end, shape } = edges[edge]!;
      if (shape.kind === 'tip') tips.set(start, tipOf(surface, uv));
      for (const vertex of [start, end]) surfacesAt[vertex]?.add(surface);
    }
  }
  return vertices.map(({ point, isSettled }, vertex) => {
    if (isSettled) return point;
    const tip = tips.get(vertex);
    if (tip) return tip;
    // Order counts: a step serves the demands in turn and passes over directions that the earlier
    // ones nearly cover. Curves therefore go first, then planes, then other surfaces.
    const constraints: Constraint[] = [
      ...[...curvesAt[vertex]!].map(onCurve),
      ...flatFirst(surfacesAt[vertex]!).map(onSurface),
    ];
    return settle(point, constraints, TOLERANCE) ?? fail('apart');
  });
}

/**
 * Returning never lets this stand after ?? or in a conditional, where a value is expected.
 */
const fail = (code: RefitFailure['code']): never => {
  throw new RefitFailure(code);
};

/** Planes settle a place in one step. */
const flatFirst = (surfaces: Iterable<Surface>) =>
  [...surfaces].toSorted((a, b) => Number(b.kind === 'plane') - Number(a.kind === 'plane'));

function tipOf(surface: Surface, uv: Curve): Vector {
  // Only u is taken from the old curve for a cone. Its height follows from the surface: radius 3
  // and a half angle of 30 degrees give -3 / 0.5 = -6.
  const [u, v] = pointOn(uv, uv.from);
  return pointOnSurface(surface, u, tipHeight(surface, v));
}

/** Where a cone that became wider or narrower has its tip. */
const tipHeight = (surface: Surface, v: number): number =>
  surface.kind === 'cone' ? -surface.radius / Math.sin(surface.halfAngle) : v;

function settleEdge(
  { start, end, shape }: RoughEdge,
  surfaces: readonly Surface[],
  points: readonly Vector[],
): Curve | null {
  switch (shape.kind) {
    case 'tip':
      return null;
    case 'settled':
      return shape.curve;
    case 'along':
      // Without vertices there is nothing to cut the curve at, so it stays whole.
      return start < 0 ? shape.curve : stretchBetween(shape.curve, points[start]!, points[end]!);
    case 'meeting':
      return meetingOf(surfaces, shape, points[start], points[end]);
  }
}

/** The stretch of a curve between two of its points, the same way round as before. */
function stretchBetween(curve: Curve, start: Vector, end: Vector): Curve {
  const whole = unbounded(curve);
  const [from, to] = [
    [start, curve.from],
    [end, curve.to],
  ].map(([point, before]) => {
    const { t } = closestOnCurve(whole, point as Vector);
    const goesRound = curve.kind === 'circle' || curve.kind === 'ellipse';
    const turn = 2 * Math.PI;
    // The nearest t lies within a single turn, so it is moved by whole turns to be closest to the
    // old end. With t = 0.2 and an old end of 6.4, one turn is added, giving about 6.48. A full
    // circle thus keeps its length instead of shrinking to nothing.
    return goesRound ? t + turn * Math.round(((before as number) - t) / turn) : t;
  }) as [number, number];
  // On a closed spline both ends find the same parameter, so the range looks empty. The curve is
  // kept whole if its own ends meet; otherwise the stretch has vanished.
  if (distance(start, end) <= TOLERANCE && to - from < 1e-9) {
    return distance(pointOn(curve, curve.from), pointOn(curve, curve.to)) <= TOLERANCE
      ? curve // a spline that closes
      : fail('turned over');
  }
  return from < to ? { ...curve, from, to } : fail('turned over');
}

/**
 * Settles points along the near curve onto the faces and has a curve drawn through them. Without
 * vertices both shifts are zero, and the guesses aren't bent.
 */
function meetingOf(
  surfaces: readonly Surface[],
  { near, image = (point) => point }: Extract<RoughEdge['shape'], { kind: 'meeting' }>,
  start: Vector | undefined,
  end: Vector | undefined,
): Curve {
  const { from, to } = near;
  const constraints = flatFirst(surfaces).map(onSurface);
  // The way there is bent so that it begins and ends at the vertices.
  const [shiftStart, shiftEnd] = [
    start ? subtract(start, image(pointOn(near, from))) : ZERO,
    end ? subtract(end, image(pointOn(near, to))) : ZERO,
  ];
  const pointAt = (t: number): Vector => {
    const share = (t - from) / (to - from);
    // The shifts are blended along the way. For a range from 2 to 6, t = 3 gives a share of 0.25:
    // three quarters of the start's shift and one quarter of the end's.
    const guess = combine(image(pointOn(near, t)), 1 - share, shiftStart, share, shiftEnd);
    return settle(guess, constraints, TOLERANCE) ?? fail('apart');
  };
  const curve = curveThrough(pointAt, near, FIT) ?? fail('apart');
  const middle = (range: Curve) => derivativesOn(range, (range.from + range.to) / 2, 1)[1]!;
  // The new curve may be parametrised differently from the near one, so only the directions at the
  // middles are compared. Opposite ones mean that the edge has flipped.
  return dot(middle(curve), middle(near)) > 0 ? curve : fail('turned over');
}

/**
 * Half of TOLERANCE, so that a fitted curve uses up only part of what an edge is allowed.
 */
const FIT = 5e-8;
const ZERO: Vector = [0, 0, 0];

/** The loop's edges in u and v. Those that still fit are kept, and tell the others which turn they are in. */
function placeLoop(
  surface: Surface,
  loop: LoopData,
  curves: readonly (Curve | null)[],
): CoEdgePlan[] {
  const fits = loop.map((use) => isInPlace(surface, use, curves[use.edge]!));
  if (fits.every(Boolean)) return [...loop];
  // A plane needs no curves in u and v, so outdated ones are dropped rather than found again.
  // gapsOf then measures the distance to the surface instead.
  if (surface.kind === 'plane') {
    return loop.map((use, at) => (fits[at] ? use : { edge: use.edge, forward: use.forward }));
  }
  // Begins at an edge that still fits and has a curve, since its place in u and v anchors the
  // rest. If there is none, the walk begins at 0 from the old place.
  const first = Math.max(
    0,
    loop.findIndex((use, at) => fits[at] && curves[use.edge]),
  );
  const placed: CoEdgePlan[] = [];
  let known: Vector | undefined;
  for (let step = 0; step < loop.length; step += 1) {
    const at = (first + step) % loop.length;
    const use = loop[at]!;
    // After the first step tips are placed anew even if they fit, because their u has to continue
    // from the edge before.
    const uv =
      fits[at] && (step === 0 || curves[use.edge]) ? use.uv : placeUse(surface, use, curves, known);
    placed[at] = { edge: use.edge, forward: use.forward, uv };
    // The end in the loop's direction, which is the curve's beginning for an edge used backwards.
    // The next edge starts here, and so stays in the same turn.
    known = pointOn(uv, use.forward ? uv.to : uv.from);
  }
  return placed;
}

function isInPlace(surface: Surface, { uv }: CoEdge, curve: Curve | null): boolean {
  // A cone's tip moves in v when its radius or angle changes, so a tip there is never taken as
  // still in place.
  if (!curve) return surface.kind !== 'cone';
  // The ranges have to agree first, because gapAt evaluates both curves at the same t.
  const isSameRange = Math.abs(uv.from - curve.from) + Math.abs(uv.to - curve.to) <= 1e-9;
  return isSameRange && gapAt(surface, uv, curve) <= TOLERANCE / 10;
}

/**
 * Shares of an edge's range at which gaps are measured, both ends included. The result is the
 * largest of these samples, not a strict bound.
 */
const PLACES = [0, 0.2, 0.45, 0.7, 1];

function gapAt(surface: Surface, uv: Curve, curve: Curve): number {
  return Math.max(
    ...PLACES.map((share) => {
      const t = curve.from + share * (curve.to - curve.from);
      const [u, v] = pointOn(uv, t);
      return distance(pointOnSurface(surface, u, v), pointOn(curve, t));
    }),
  );
}

function placeUse(
  surface: Surface,
  { edge, forward, uv: old }: CoEdge,
  curves: readonly (Curve | null)[],
  known: Vector | undefined,
): Curve {
  const curve = curves[edge];
  const [before, after] = forward ? [old.from, old.to] : [old.to, old.from];
  const [u, v] = known ?? pointOn(old, before);
  if (!curve) {
    // A tip has no length, but all of the way round it in u.
    const height = tipHeight(surface, v);
    // Signed in the loop's direction: a backwards use whose old u ran from 0 to 6 gives -6.
    const turned = pointOn(old, after)[0] - pointOn(old, before)[0];
    const [one, other]: [Vector, Vector] = [
      [u, height, 0],
      [u + turned, height, 0],
    ];
    // The curve in u and v runs with the edge, not with the loop, so a backwards use swaps the two
    // ends.
    return forward
      ? lineInUv(one, other, old.from, old.to)
      : lineInUv(other, one, old.from, old.to);
  }
  return curveInUv(surface, curve, [u, v], !forward) ?? fail('apart');
}

/** How far each edge lies off its faces. */
export function gapsOf(
  faces: readonly {
    readonly surface: Surface;
    readonly loops: readonly (readonly CoEdgePlan[])[];
  }[],
  curves: readonly (Curve | null)[],
): number[] {
  const gaps = curves.map(() => 0);
  for (const { surface, loops } of faces) {
    for (const { edge, uv } of loops.flat()) {
      const curve = curves[edge];
      // Tips have no curve and keep a gap of zero.
      if (!curve) continue;
      const gap = uv ? gapAt(surface, uv, curve) : heightOver(surface, curve);
      gaps[edge] = Math.max(gaps[edge]!, gap);
    }
  }
  return gaps;
}

const heightOver = (surface: Surface, curve: Curve): number =>
  Math.max(
    ...PLACES.map(
      (share) =>
        closestOnSurface(surface, pointOn(curve, curve.from + share * (curve.to - curve.from)))
          .distance,
    ),
  );

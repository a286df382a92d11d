import type { OpenCascadeInstance } from '@zorlen/opencascade';
import { Body } from '../bodies/body.ts';
import { uvBoxOf } from '../bodies/boxes.ts';
import type { CoEdge, FaceData } from '../bodies/data.ts';
import { marksByPlace } from '../bodies/descent-by-place.ts';
import { type Side, sidesAlong } from '../bodies/face-sides.ts';
import { adjacencyOf } from '../bodies/items.ts';
import { withSurface } from '../bodies/new-surface.ts';
import { patchOf } from '../bodies/patch.ts';
import type { SheetEditCalls } from '../contract.ts';
import { closestOnCurve } from '../curves/closest.ts';
import { makeCompatible } from '../curves/compatible.ts';
import type { BsplineCurve, Curve } from '../curves/data.ts';
import { reversed, runningAlong } from '../curves/ends.ts';
import { pointOn } from '../curves/evaluate.ts';
import { grevillePlaces } from '../curves/interpolate.ts';
import { fromWeighted, toWeighted, type Weighted } from '../curves/refine.ts';
import type { Kernel } from '../objects.ts';
import { invalidInput, noResult } from '../runtime/failures.ts';
import { surfaceBreaks } from '../surfaces/breaks.ts';
import type { BsplineSurface, Range } from '../surfaces/data.ts';
import { evaluateSurface, normalOfSurface, pointOnSurface } from '../surfaces/evaluate.ts';
import { fitSurface } from '../surfaces/fit.ts';
import { isoCurveOf } from '../surfaces/iso-curve.ts';
import {
  elevatedAlong,
  mirroredAlong,
  refinedAlong,
  rowsAlong,
  splineOver,
  transposed,
  withRows,
} from '../surfaces/rows.ts';
import { distance, dot, norm, type Vector } from '../vectors.ts';

/** Edits of sheets whose faces cover their surfaces from side to side. */
export function sheetEditCalls({ oc, bodies, curves }: Kernel): SheetEditCalls {
  return {
    match_edge(id, edge, curve, extent) {
      if (edge.body !== id) throw invalidInput('the edge belongs to another body');
      return bodies.add(matchEdge(oc, bodies.get(id), edge.index, curves.get(curve), extent));
    },
    merge_faces(a, b) {
      if (a.body !== b.body) throw invalidInput('the faces belong to two bodies');
      return bodies.add(mergeFaces(oc, bodies.get(a.body), a.index, b.index));
    },
  };
}

/** How far a fitted surface may lie off what it stands for, and edges off their faces. */
const TOLERANCE = 1e-7;

/** The side of a face that an edge covers from end to end. */
function wholeSideOf(face: FaceData, edge: number): Side {
  const box = uvBoxOf(face);
  const uses = face.loops.flat().filter((use) => use.edge === edge);
  const [side] = uses.flatMap(({ uv }) => sidesAlong(box, uv));
  const isWhole =
    side &&
    uses.some(({ uv }) => {
      const along = side.axis === 'u' ? 1 : 0;
      const [low, high] = side.axis === 'u' ? box.v : box.u;
      const [start, end] = [uv.from, uv.to].map((t) => pointOn(uv, t)[along]!);
      return Math.abs(end! - start!) >= (1 - 1e-6) * (high - low);
    });
  if (isWhole && face.loops.length === 1) return side;
  throw invalidInput('the edge is no whole side of a face that covers its surface');
}

/** The surface turned so that a side is its first row, along u. Turning it twice gives the surface itself. */
function turnedTo(surface: BsplineSurface, { axis, end }: Side): BsplineSurface {
  const along = axis === 'u' ? transposed(surface) : surface;
  return end === 1 ? mirroredAlong(along, 'v') : along;
}

function turnedBack(surface: BsplineSurface, { axis, end }: Side): BsplineSurface {
  const along = end === 1 ? mirroredAlong(surface, 'v') : surface;
  return axis === 'u' ? transposed(along) : along;
}

// ---- an edge along a curve ----

function matchEdge(
  oc: OpenCascadeInstance,
  body: Body,
  edge: number,
  target: Curve,
  extent: number,
): Body {
  const { data } = body;
  const [index, ...others] = adjacencyOf(data).facesOfEdge[edge]!;
  if (index === undefined || others.length > 0) {
    throw invalidInput('the edge lies between two faces, which both would have to follow it');
  }
  const face = data.faces[index]!;
  const side = wholeSideOf(face, edge);
  const { u, v } = uvBoxOf(face);
  const surface = splineOver(face.surface, u, v);
  const reshaped = turnedBack(withFirstRow(turnedTo(surface, side), target, extent), side);
  return withSurface(oc, body, index, { surface: reshaped, ...rimOn(reshaped, body, index) });
}

const SPANS = 12; // across what is reshaped

/** The surface with its side at the start of v along a curve, and more of the old one the farther it lies from there. */
function withFirstRow(surface: BsplineSurface, target: Curve, extent: number): BsplineSurface {
  const rows = rowsAlong(surface, 'u');
  const matched = makeCompatible([...rows, runningAlong(rows[0]!, target)]);
  const goal = weightedPoles(matched.pop()!);
  const [from, to] = surface.u;
  const toOldRange = (row: BsplineCurve): BsplineCurve => ({
    ...row,
    knots: row.knots.map((knot) => from + knot * (to - from)),
    from,
    to,
  });
  const [start, end] = surface.v;
  const reach = extent * (end - start);
  const smooth = elevatedAlong(withRows(surface, 'u', matched.map(toOldRange)), 'v', 3);
  const added = Array.from({ length: SPANS }, (_, at) => start + ((at + 1) / SPANS) * reach).filter(
    (knot) => smooth.knotsV.every((other) => Math.abs(other - knot) > reach / SPANS / 4),
  );
  const fine = refinedAlong(smooth, 'v', added);
  const { degreeV, knotsV } = fine;
  const places = grevillePlaces(degreeV, knotsV);
  const firstFixed = places.findIndex(
    (_, at) => knotsV[at + degreeV + 1]! > start + reach * 1.0001,
  );
  const across = rowsAlong(fine, 'u');
  const first = weightedPoles(across[0]!);
  const moved = across.map((row, at) => {
    const share = (places[at]! - start) / (places[firstFixed]! - start);
    if (at >= firstFixed) return row;
    const follows = 1 - share ** 3 * (10 - 15 * share + 6 * share * share);
    const poles = weightedPoles(row).map(
      (pole, i) =>
        pole.map(
          (part, k) => part + follows * (goal[i]![k]! - first[i]![k]!),
        ) as unknown as Weighted,
    );
    return { ...row, ...fromWeighted(poles) };
  });
  return withRows(fine, 'u', moved);
}

const weightedPoles = ({ poles, weights }: BsplineCurve) => toWeighted(poles, weights);

/** The edges of a face where its new surface has them. Those that other faces have too must not have moved. */
function rimOn(surface: BsplineSurface, { data }: Body, index: number) {
  const face = data.faces[index]!;
  const box = uvBoxOf(face);
  const { facesOfEdge } = adjacencyOf(data);
  const curves = new Map<number, Curve>();
  const points = new Map<number, Vector>();
  const loops = face.loops.map((loop) =>
    loop.map((use): CoEdge => {
      const { curve, start, end } = data.edges[use.edge]!;
      if (!curve || isOnSurface(surface, curve, use.uv)) return use;
      if (facesOfEdge[use.edge]!.length > 1) {
        throw noResult('the curve leads the edge away from a neighbouring face');
      }
      const [side] = sidesAlong(box, use.uv);
      if (!side) throw invalidInput('the face has an edge within its surface');
      const moved = sideCurve(surface, side, use.uv);
      curves.set(use.edge, moved.curve);
      points.set(start, pointOn(moved.curve, moved.curve.from));
      points.set(end, pointOn(moved.curve, moved.curve.to));
      return { ...use, uv: moved.uv };
    }),
  );
  return { loops, curves, points };
}

function isOnSurface(surface: BsplineSurface, curve: Curve, uv: Curve): boolean {
  return [0, 0.1, 0.3, 0.5, 0.7, 0.9, 1].every((share) => {
    const t = curve.from + share * (curve.to - curve.from);
    const [u, v] = pointOn(uv, t);
    return distance(pointOnSurface(surface, u, v), pointOn(curve, t)) <= TOLERANCE;
  });
}

/** A side of a surface in space and in its u and v, over the same parameter and in the direction of an old edge. */
function sideCurve(
  surface: BsplineSurface,
  { axis, end }: Side,
  old: Curve,
): { readonly curve: Curve; readonly uv: Curve } {
  const along = axis === 'u' ? 1 : 0;
  const [first, last] = [old.from, old.to].map((t) => pointOn(old, t)[along]!) as [number, number];
  const [from, to] = [Math.min(first, last), Math.max(first, last)];
  const at = surface[axis][end];
  const curve = isoCurveOf(surface, axis === 'u', at, [from, to]);
  const place = (value: number): Vector => (axis === 'u' ? [at, value, 0] : [value, at, 0]);
  const direction = (sign: number): Vector => (axis === 'u' ? [0, sign, 0] : [sign, 0, 0]);
  return first < last
    ? { curve, uv: { kind: 'line', origin: place(0), direction: direction(1), from, to } }
    : {
        curve: reversed(curve),
        uv: { kind: 'line', origin: place(from + to), direction: direction(-1), from, to },
      };
}

// ---- two faces as one ----

function mergeFaces(oc: OpenCascadeInstance, body: Body, a: number, b: number): Body {
  const { data } = body.prototype;
  const shared = adjacencyOf(data).facesOfEdge.findIndex(
    (faces) => faces.includes(a) && faces.includes(b),
  );
  if (shared < 0) throw invalidInput('the faces share no edge');
  const [one, other] = [a, b].map((index) => {
    const face = data.faces[index]!;
    const { u, v } = uvBoxOf(face);
    return turnedTo(splineOver(face.surface, u, v), wholeSideOf(face, shared));
  }) as [BsplineSurface, BsplineSurface];
  const joined = joinedAlong(mirroredAlong(one, 'v'), runningLike(one, other));
  // The front is that of the first face.
  const face = data.faces[a]!;
  const { u, v } = uvBoxOf(face);
  const old = normalOfSurface(face.surface, meanOf(u), meanOf(v));
  const now = normalOfSurface(joined, meanOf(joined.u), joined.v[0] + 0.5);
  const isFront = dot(old, now) > 0 === face.natural;
  const surface = isFront ? joined : transposed(joined);
  const merged = patchOf(oc, surface, surface.u, surface.v);
  return new Body(merged.prototype, body.placement, marksByPlace(body, merged, true));
}

const meanOf = ([from, to]: Range) => (from + to) / 2;

/** The other surface with its first side over the same parameter as that of the first one, on which it lies. */
function runningLike(one: BsplineSurface, other: BsplineSurface): BsplineSurface {
  const [side] = rowsAlong(one, 'u') as [BsplineCurve];
  const [given] = rowsAlong(other, 'u') as [BsplineCurve];
  const turned = runningAlong(side, given) === given ? other : mirroredAlong(other, 'u');
  const [first] = rowsAlong(turned, 'u') as [BsplineCurve];
  const placeOn = ({ from, to }: Curve, share: number) => from + share * (to - from);
  const isSame = Array.from({ length: 33 }, (_, at) => at / 32).every(
    (share) =>
      distance(pointOn(side, placeOn(side, share)), pointOn(first, placeOn(first, share))) <=
      10 * TOLERANCE,
  );
  if (isSame) return turned;
  const breaks = [
    ...surfaceBreaks(one, 'u', one.u),
    ...surfaceBreaks(turned, 'u', turned.u).map((u) => closestOnCurve(side, pointOn(first, u)).t),
  ]
    .toSorted((a, b) => a - b)
    .filter((place, at, all) => at === 0 || place - all[at - 1]! > 1e-9 * (side.to - side.from));
  const fitted = fitSurface(
    (u, v) => pointOnSurface(turned, closestOnCurve(first, pointOn(side, u)).t, v),
    breaks,
    surfaceBreaks(turned, 'v', turned.v),
    TOLERANCE / 2,
  );
  if (fitted) return fitted;
  throw noResult('the faces run too unevenly along their common edge');
}

/** One surface for two, of which the first ends along v where the second begins. */
function joinedAlong(first: BsplineSurface, second: BsplineSurface): BsplineSurface {
  const degree = Math.max(first.degreeV, second.degreeV);
  const [a, b] = [first, second].map((surface) => elevatedAlong(surface, 'v', degree)) as [
    BsplineSurface,
    BsplineSurface,
  ];
  const rowsOfA = rowsAlong(a, 'u');
  const rows = makeCompatible([...rowsOfA, ...rowsAlong(b, 'u')]);
  const speedOf = (surface: BsplineSurface, v: number) =>
    norm(evaluateSurface(surface, meanOf(surface.u), v, 1).v) * (surface.v[1] - surface.v[0]);
  const length = speedOf(b, b.v[0]) / speedOf(a, a.v[1]) || 1; // so that both run equally fast where they meet
  const place =
    ({ v: [from, to] }: BsplineSurface, start: number, size: number) =>
    (knot: number) =>
      start + ((knot - from) / (to - from)) * size;
  const knots = [
    ...a.knotsV.slice(0, -1).map(place(a, 0, 1)),
    ...b.knotsV.slice(degree + 1).map(place(b, 1, length)),
  ];
  const nets = rows.map(weightedPoles);
  const net = [...nets.slice(0, rowsOfA.length), ...nets.slice(rowsOfA.length + 1)];
  const smooth = withoutKnot(degree, knots, net, rowsOfA.length - 1);
  const surface: BsplineSurface = {
    ...a,
    degreeV: degree,
    knotsV: smooth.knots,
    v: [0, 1 + length],
  };
  return withRows(
    { ...surface, degreeU: rows[0]!.degree },
    'u',
    smooth.net.map((poles) => ({
      ...rows[0]!,
      ...fromWeighted(poles),
    })),
  );
}

/** Takes the row where two surfaces meet out again, with one of its knots, where they run smoothly into each other. */
function withoutKnot(
  degree: number,
  knots: readonly number[],
  net: readonly (readonly Weighted[])[],
  at: number,
): { readonly knots: readonly number[]; readonly net: readonly (readonly Weighted[])[] } {
  const meeting = knots.indexOf(1);
  const before = 1 - knots[meeting - 1]!;
  const after = knots[meeting + degree]! - 1;
  const isSmooth = net[at]!.every((pole, i) =>
    pole.every((part, k) => {
      const between =
        (after * net[at - 1]![i]![k]! + before * net[at + 1]![i]![k]!) / (before + after);
      return Math.abs(between - part) <= TOLERANCE;
    }),
  );
  return isSmooth
    ? { knots: knots.toSpliced(meeting, 1), net: net.toSpliced(at, 1) }
    : { knots, net };
}

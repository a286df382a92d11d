/*
 * Replaces two faces that share a whole side with a single spline surface, returned as a sheet of
 * its own. Both surfaces are turned so that the shared edge is their side at the start of v; the
 * first is then mirrored, so that it ends where the second begins. `runningLike` gives the second
 * the parameter of the first along the edge, which `joinedAlong` needs to chain their rows of
 * poles into one net. Where the two meet smoothly, `withoutKnot` removes the row at the joint.
 */
import type { OpenCascadeInstance } from '@zorlen/opencascade';
import { Body } from '../bodies/body.ts';
import { uvBoxOf } from '../bodies/boxes.ts';
import { marksByPlace } from '../bodies/descent-by-place.ts';
import { turnedTo, wholeSideOf } from '../bodies/face-sides.ts';
import { adjacencyOf } from '../bodies/items.ts';
import { patchOf } from '../bodies/patch.ts';
import { closestOnCurve } from '../curves/closest.ts';
import { makeCompatible } from '../curves/compatible.ts';
import type { BsplineCurve, Curve } from '../curves/data.ts';
import { runningAlong } from '../curves/ends.ts';
import { pointOn } from '../curves/evaluate.ts';
import { fromWeighted, toWeighted, type Weighted } from '../curves/refine.ts';
import { invalidInput, noResult } from '../runtime/failures.ts';
import { surfaceBreaks } from '../surfaces/breaks.ts';
import type { BsplineSurface, Range } from '../surfaces/data.ts';
import { evaluateSurface, normalOfSurface, pointOnSurface } from '../surfaces/evaluate.ts';
import { fitSurface } from '../surfaces/fit.ts';
import {
  elevatedAlong,
  mirroredAlong,
  rowsAlong,
  splineOver,
  transposed,
  withRows,
} from '../surfaces/rows.ts';
import { distance, dot, norm } from '../vectors.ts';

/** How far the merged face may lie off the two. */
const TOLERANCE = 1e-7;

/** A sheet of one face for two of a body that have one whole side in common. */
export function mergeFaces(oc: OpenCascadeInstance, body: Body, a: number, b: number): Body {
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
  // Mirroring along v leaves u alone, so the second surface can still be matched to the unmirrored
  // first one.
  const joined = joinedAlong(mirroredAlong(one, 'v'), runningLike(one, other));
  // The front is that of the first face.
  const face = data.faces[a]!;
  const { u, v } = uvBoxOf(face);
  const old = normalOfSurface(face.surface, meanOf(u), meanOf(v));
  // The first face takes up v from 0 to 1 in the joined surface, so 0.5 is its middle, the same
  // spot where the old normal was taken.
  const now = normalOfSurface(joined, meanOf(joined.u), joined.v[0] + 0.5);
  // If the normals oppose each other and the face's front was against its natural normal, both
  // sides are false and the surface stays. Otherwise a mismatch is mended by swapping u and v,
  // which reverses the normal.
  const isFront = dot(old, now) > 0 === face.natural;
  const surface = isFront ? joined : transposed(joined);
  const merged = patchOf(oc, surface, surface.u, surface.v);
  // All the work was done in the prototype's own coordinates, so the body's placement applies to
  // the result unchanged.
  return new Body(merged.prototype, body.placement, marksByPlace(body, merged, true));
}

const meanOf = ([from, to]: Range) => (from + to) / 2;

/** The other surface with its first side over the same parameter as that of the first one, on which it lies. */
function runningLike(one: BsplineSurface, other: BsplineSurface): BsplineSurface {
  const [side] = rowsAlong(one, 'u') as [BsplineCurve];
  const [given] = rowsAlong(other, 'u') as [BsplineCurve];
  // `runningAlong` hands back the same object when the direction already fits, so comparing
  // identity tells whether to mirror.
  const turned = runningAlong(side, given) === given ? other : mirroredAlong(other, 'u');
  const [first] = rowsAlong(turned, 'u') as [BsplineCurve];
  const placeOn = ({ from, to }: Curve, share: number) => from + share * (to - from);
  // When equal shares of both sides give the same points, the second surface is used as it is and
  // no fit is needed.
  const isSame = Array.from({ length: 33 }, (_, at) => at / 32).every(
    (share) =>
      distance(pointOn(side, placeOn(side, share)), pointOn(first, placeOn(first, share))) <=
      10 * TOLERANCE,
  );
  if (isSame) return turned;
  // The fit needs the breaks of both surfaces in the parameter of the first side; those of the
  // second are carried over by way of the closest point. Breaks that nearly coincide would leave
  // empty spans, so one of them goes.
  const breaks = [
    ...surfaceBreaks(one, 'u', one.u),
    ...surfaceBreaks(turned, 'u', turned.u).map((u) => closestOnCurve(side, pointOn(first, u)).t),
  ]
    .toSorted((a, b) => a - b)
    .filter((place, at, all) => at === 0 || place - all[at - 1]! > 1e-9 * (side.to - side.from));
  // For each u, finds the point on the first side, then the second surface's own parameter at that
  // point, and reads the second surface there.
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
  // Speed as if v ran over a range of 1, taken halfway along u. If the first has 2 and the second
  // 6, the second gets a length of 3, which slows it to 2 as well. A ratio of 0 or NaN falls back
  // to 1.
  const speedOf = (surface: BsplineSurface, v: number) =>
    norm(evaluateSurface(surface, meanOf(surface.u), v, 1).v) * (surface.v[1] - surface.v[0]);
  const length = speedOf(b, b.v[0]) / speedOf(a, a.v[1]) || 1; // so that both run equally fast where they meet
  const place =
    ({ v: [from, to] }: BsplineSurface, start: number, size: number) =>
    (knot: number) =>
      start + ((knot - from) / (to - from)) * size;
  // Leaves `degree` knots at the joint. Two cubic patches of one span give 7 + 4 = 11 knots, which
  // fits the 4 + 4 - 1 = 7 rows left once the shared one is counted once.
  const knots = [
    ...a.knotsV.slice(0, -1).map(place(a, 0, 1)),
    ...b.knotsV.slice(degree + 1).map(place(b, 1, length)),
  ];
  const nets = rows.map(({ poles, weights }) => toWeighted(poles, weights));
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
  // An exact search works because the end of the first range is divided by itself and gives
  // precisely 1.
  const meeting = knots.indexOf(1);
  const before = 1 - knots[meeting - 1]!;
  const after = knots[meeting + degree]! - 1;
  // The joint is smooth if its row divides the line between its neighbours in the ratio of the
  // adjoining spans. With 0.5 before and 1 after, that is two thirds of the previous pole and one
  // third of the next. Such a row is just what inserting a knot there would make, so taking out
  // both keeps the shape. One pole that is off keeps the crease.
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

import { add, distance, dot, norm, scaled, subtract, type Vector } from '../vectors.ts';
import { breaksBetween } from './breaks.ts';
import { closestOnCurve } from './closest.ts';
import type { Curve } from './data.ts';
import { derivativesOn, pointOn } from './evaluate.ts';

/** Where two curves meet: the parameters on both. Of an overlapping stretch, `end` is where the first curve leaves it. */
export interface Meeting {
  readonly t: readonly [number, number];
  readonly end?: readonly [number, number];
  readonly point: Vector;
}

/** The meetings of two curves within their ranges, in order along the first. */
export function intersectCurves(a: Curve, b: Curve, tolerance: number): Meeting[] {
  const stretches = overlaps(a, b, tolerance);
  const touches = [...endsOn(a, b, tolerance), ...endsOn(b, a, tolerance).map(turned)];
  const crossings = pairsOf(piecesOf(a), piecesOf(b), tolerance).flatMap(([first, second]) =>
    crossingOf(a, first, b, second, tolerance),
  );
  const points = merged([...touches, ...crossings], tolerance).filter(({ t: [t], point }) =>
    stretches.every(
      ({ t: [from], end: [to] }) =>
        (t < from || t > to) &&
        distance(point, pointOn(a, from)) > tolerance &&
        distance(point, pointOn(a, to)) > tolerance,
    ),
  );
  return [...stretches, ...points].toSorted((one, other) => one.t[0] - other.t[0]);
}

/** Where a curve crosses itself, the smaller parameter first. The point where it closes is one of them. */
export function selfIntersections(curve: Curve, tolerance: number): Meeting[] {
  if (curve.kind === 'line' || curve.kind === 'hyperbola') return [];
  const pieces = piecesOf(curve);
  // Neighbours share an end, and bend too little to meet again.
  const apart = pairsOf(pieces, pieces, tolerance).filter(
    ([first, second]) => second.from > first.to,
  );
  const found = apart.flatMap(([first, second]) =>
    crossingOf(curve, first, curve, second, tolerance),
  );
  return merged(found, tolerance).toSorted((one, other) => one.t[0] - other.t[0]);
}

const turned = ({ t, point }: Meeting): Meeting => ({ t: [t[1], t[0]], point });

/** Ends of the first curve that lie on the second. */
function endsOn(a: Curve, b: Curve, tolerance: number): Meeting[] {
  return [a.from, a.to].flatMap((t) => {
    const point = pointOn(a, t);
    const nearest = closestOnCurve(b, point);
    return nearest.distance <= tolerance ? [{ t: [t, nearest.t] as const, point }] : [];
  });
}

type Overlap = Meeting & { readonly end: readonly [number, number] };

/** Stretches that both curves run along. Two smooth curves part only where one of them ends or has a knot. */
function overlaps(a: Curve, b: Curve, tolerance: number): Overlap[] {
  const knotsOfB = breaksBetween(b, b.from, b.to).flatMap((t) => {
    const nearest = closestOnCurve(a, pointOn(b, t));
    return nearest.distance <= tolerance ? [nearest.t] : [];
  });
  const places = [...breaksBetween(a, a.from, a.to), ...knotsOfB].toSorted((s, t) => s - t);
  const found: Overlap[] = [];
  for (const [i, to] of places.slice(1).entries()) {
    const from = places[i]!;
    if (distance(pointOn(a, from), pointOn(a, (from + to) / 2)) <= tolerance) continue;
    const runsAlong = [0, 0.13, 0.29, 0.5, 0.71, 0.87, 1].every(
      (share) => closestOnCurve(b, pointOn(a, from + share * (to - from))).distance <= tolerance,
    );
    if (!runsAlong) continue;
    // On a closed curve the ends have two parameters: those beside the stretch's own inside count.
    const near = (t: number, inside: number) =>
      parameterBeside(b, pointOn(a, t), pointOn(a, inside));
    const last = found.at(-1);
    const end = [to, near(to, to - 1e-3 * (to - from))] as const;
    if (last && last.end[0] === from) found[found.length - 1] = { ...last, end };
    else {
      const start = [from, near(from, from + 1e-3 * (to - from))] as const;
      found.push({ t: start, end, point: pointOn(a, from) });
    }
  }
  return found;
}

function parameterBeside(curve: Curve, point: Vector, neighbour: Vector): number {
  const { t } = closestOnCurve(curve, point);
  const isEnd = Math.min(t - curve.from, curve.to - t) <= 1e-6 * (curve.to - curve.from);
  if (!isEnd || distance(pointOn(curve, curve.from), pointOn(curve, curve.to)) > 1e-6) return t;
  const beside = closestOnCurve(curve, neighbour).t;
  return beside - curve.from < curve.to - beside ? curve.from : curve.to;
}

/** A stretch that bends little, within a box. */
interface Piece {
  readonly from: number;
  readonly to: number;
  readonly low: Vector;
  readonly high: Vector;
}

function piecesOf(curve: Curve): Piece[] {
  const pieces: Piece[] = [];
  const add = (from: number, start: Vector, to: number, end: Vector, halvings: number): void => {
    const middle = (from + to) / 2;
    const between = [0.25, 0.5, 0.75].map((share) => pointOn(curve, from + share * (to - from)));
    const chord = distance(start, end);
    const sag = Math.max(
      ...between.map((point, i) => distance(point, addShare(start, end, [0.25, 0.5, 0.75][i]!))),
    );
    if (sag > 0.1 * chord && halvings > 0) {
      add(from, start, middle, between[1]!, halvings - 1);
      add(middle, between[1]!, to, end, halvings - 1);
      return;
    }
    const extent = (pick: typeof Math.min, margin: number): Vector => [
      pick(start[0], end[0]) + margin,
      pick(start[1], end[1]) + margin,
      pick(start[2], end[2]) + margin,
    ];
    pieces.push({ from, to, low: extent(Math.min, -2 * sag), high: extent(Math.max, 2 * sag) });
  };
  const breaks = breaksBetween(curve, curve.from, curve.to);
  for (const [i, to] of breaks.slice(1).entries()) {
    const from = breaks[i]!;
    add(from, pointOn(curve, from), to, pointOn(curve, to), 16);
  }
  return pieces;
}

const addShare = (a: Vector, b: Vector, share: number): Vector =>
  add(scaled(a, 1 - share), scaled(b, share));

/** The pairs whose boxes come within the tolerance of each other, by a sweep along x. */
function pairsOf(
  first: readonly Piece[],
  second: readonly Piece[],
  tolerance: number,
): [Piece, Piece][] {
  const others = second.toSorted((a, b) => a.low[0] - b.low[0]);
  return first.flatMap((piece) => {
    const pairs: [Piece, Piece][] = [];
    for (const other of others) {
      if (other.low[0] > piece.high[0] + tolerance) break;
      const apart = [0, 1, 2].some(
        (axis) =>
          other.low[axis]! > piece.high[axis]! + tolerance ||
          piece.low[axis]! > other.high[axis]! + tolerance,
      );
      if (!apart) pairs.push([piece, other]);
    }
    return pairs;
  });
}

/** Follows both curves to where they come nearest, by Newton's steps within the two pieces. */
function crossingOf(
  a: Curve,
  pieceOfA: Piece,
  b: Curve,
  pieceOfB: Piece,
  tolerance: number,
): Meeting[] {
  const withinA = (t: number) => Math.min(Math.max(t, pieceOfA.from), pieceOfA.to);
  const withinB = (t: number) => Math.min(Math.max(t, pieceOfB.from), pieceOfB.to);
  let s = (pieceOfA.from + pieceOfA.to) / 2;
  let t = (pieceOfB.from + pieceOfB.to) / 2;
  for (let round = 0; round < 60; round += 1) {
    const [pointA, firstA, secondA] = derivativesOn(a, s, 2) as [Vector, Vector, Vector];
    const [pointB, firstB, secondB] = derivativesOn(b, t, 2) as [Vector, Vector, Vector];
    const away = subtract(pointA, pointB);
    const slopes = [dot(away, firstA), -dot(away, firstB)] as const;
    const mixed = -dot(firstA, firstB);
    let growthA = dot(firstA, firstA) + dot(away, secondA);
    let growthB = dot(firstB, firstB) - dot(away, secondB);
    let determinant = growthA * growthB - mixed * mixed;
    if (!(determinant > 1e-14 * growthA * growthB && growthA > 0)) {
      // Far from the meeting, or along a common tangent: shorter steps that still lead down.
      growthA = 1.001 * dot(firstA, firstA);
      growthB = 1.001 * dot(firstB, firstB);
      determinant = growthA * growthB - mixed * mixed;
    }
    const nextS = withinA(s - (slopes[0] * growthB - slopes[1] * mixed) / determinant);
    const nextT = withinB(t - (slopes[1] * growthA - slopes[0] * mixed) / determinant);
    const step = Math.abs(nextS - s) * norm(firstA) + Math.abs(nextT - t) * norm(firstB);
    s = nextS;
    t = nextT;
    if (step <= 1e-14 * (1 + norm(pointA))) break;
  }
  const point = pointOn(a, s);
  return distance(point, pointOn(b, t)) <= tolerance ? [{ t: [s, t], point }] : [];
}

/** Meetings at one place of both curves count once. */
function merged(found: readonly Meeting[], tolerance: number): Meeting[] {
  const kept: Meeting[] = [];
  for (const meeting of found) {
    if (kept.every(({ point }) => distance(point, meeting.point) > tolerance)) kept.push(meeting);
  }
  return kept;
}

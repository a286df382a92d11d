import { breaksBetween } from '../curves/breaks.ts';
import { closestOnCurve } from '../curves/closest.ts';
import { evaluateBasis } from '../curves/basis.ts';
import type { BsplineCurve, Curve } from '../curves/data.ts';
import { reversed, trimmed } from '../curves/ends.ts';
import { derivativesOn, pointOn, wrapInto } from '../curves/evaluate.ts';
import { grevillePlaces, interpolate } from '../curves/interpolate.ts';
import { joinCurves } from '../curves/join.ts';
import { lengthBetween, parameterAtLength } from '../curves/length.ts';
import { nurbsFormOf } from '../curves/nurbs-form.ts';
import { fromWeighted, polesOver, toWeighted, type Weighted } from '../curves/refine.ts';
import { moveVector, turnAround } from '../placements.ts';
import { invalidInput } from '../runtime/failures.ts';
import {
  add,
  cross,
  distance,
  dot,
  norm,
  perpendicular,
  scaled,
  subtract,
  unit,
  type Vector,
} from '../vectors.ts';
import { longestAxisFirst, windingOf } from './planar-faces.ts';

const MAX_GAP = 1e-5; // between curves that run end to end

/** A section with what tells how it lies. */
interface Outline {
  readonly curves: readonly Curve[];
  readonly isClosed: boolean;
  readonly middle: Vector;
  /** The direction around which the section runs counterclockwise; zero for a straight one. */
  readonly normal: Vector;
}

/**
 * The sections as rows of as many curves each, which run the same way and start where the skin twists least. Of sections
 * with several outlines each must have its curves in the same order already.
 */
export function matchSections(given: readonly (readonly Curve[])[]): (readonly Curve[])[] {
  if (given.length < 2) throw invalidInput('a skin needs two sections');
  const sections = given.map((section) => section.map(longestAxisFirst).flatMap(splitAtCorners));
  if (!sections.every(isChain)) {
    if (sections.some(({ length }) => length !== sections[0]!.length)) {
      throw invalidInput('sections of several outlines need as many curves each');
    }
    return sections;
  }
  const outlines = sections.map(describe);
  if (outlines.some(({ isClosed }) => isClosed !== outlines[0]!.isClosed)) {
    throw invalidInput('the sections must be all closed or all open');
  }
  const aligned: Outline[] = [];
  // The outline with most corners tells the others where to start.
  const lead = outlines.reduce(
    (best, { curves }, i) => (curves.length > outlines[best]!.curves.length ? i : best),
    0,
  );
  aligned[lead] = outlines[lead]!;
  for (let i = lead + 1; i < outlines.length; i += 1)
    aligned[i] = follow(outlines[i]!, aligned[i - 1]!, 1);
  for (let i = lead - 1; i >= 0; i -= 1) aligned[i] = follow(outlines[i]!, aligned[i + 1]!, -1);
  return divideAlike(aligned);
}

/** A spline may hold corners, which want faces of their own. */
function splitAtCorners(curve: Curve): Curve[] {
  if (curve.kind !== 'bspline') return [curve];
  const step = 1e-9 * (curve.to - curve.from);
  const directionAt = (t: number) => unit(derivativesOn(curve, t, 1)[1]!);
  const corners = breaksBetween(curve, curve.from, curve.to)
    .slice(1, -1)
    .filter((t) => dot(directionAt(t - step), directionAt(t + step)) < 1 - 1e-6);
  const ends = [curve.from, ...corners, curve.to];
  return ends.slice(1).map((to, i) => (corners.length > 0 ? trimmed(curve, ends[i]!, to) : curve));
}

const startOf = (curve: Curve) => pointOn(curve, curve.from);
const endOf = (curve: Curve) => pointOn(curve, curve.to);

const isChain = (curves: readonly Curve[]) =>
  curves.slice(1).every((curve, i) => distance(endOf(curves[i]!), startOf(curve)) <= MAX_GAP);

function describe(curves: readonly Curve[]): Outline {
  const points = curves.flatMap((curve) =>
    Array.from({ length: 16 }, (_, i) =>
      pointOn(curve, curve.from + ((curve.to - curve.from) * i) / 16),
    ),
  );
  const lengths = curves.map((curve) => lengthBetween(curve, curve.from, curve.to));
  const total = lengths.reduce((sum, length) => sum + length, 0);
  const middle = points.reduce<Vector>(
    (sum, point, i) => add(sum, scaled(point, lengths[Math.floor(i / 16)]! / total / 16)),
    [0, 0, 0],
  );
  const isClosed = distance(startOf(curves[0]!), endOf(curves.at(-1)!)) <= MAX_GAP;
  return { curves, isClosed, middle, normal: isClosed ? unit(windingOf(points)) : [0, 0, 0] };
}

const turnedRound = ({ curves, ...rest }: Outline): Outline => ({
  ...rest,
  curves: curves.toReversed().map(reversed),
  normal: scaled(rest.normal, -1),
});

/** The outline running as its neighbour does, and starting where that one starts. */
function follow(outline: Outline, neighbour: Outline, step: 1 | -1): Outline {
  if (!outline.isClosed) {
    const [start, end] = [startOf(neighbour.curves[0]!), endOf(neighbour.curves.at(-1)!)];
    const [first, last] = [startOf(outline.curves[0]!), endOf(outline.curves.at(-1)!)];
    const along = distance(start, first) + distance(end, last);
    const against = distance(start, last) + distance(end, first);
    return against < along * (1 - 1e-6) ? turnedRound(outline) : outline;
  }
  // Both outlines look the same way along the skin. Where it leaves them sideways, nobody can tell.
  const chord = scaled(subtract(outline.middle, neighbour.middle), step);
  const [here, there] = [outline, neighbour].map(({ normal }) => dot(normal, unit(chord)));
  const isAgainst = Math.min(Math.abs(here!), Math.abs(there!)) > 1e-6 && here! * there! < 0;
  const running = isAgainst ? turnedRound(outline) : outline;
  const wanted = targetsFrom(neighbour, running);
  const { curves } = running;
  if (curves.length === 1) return { ...running, curves: [startingNear(curves[0]!, wanted[0]!)] };
  return { ...running, curves: rotated(curves, wanted) };
}

/** Where the corners of an outline come to lie when it is moved and turned onto another one. */
function targetsFrom(from: Outline, to: Outline): Vector[] {
  const across = cross(from.normal, to.normal);
  const angle = Math.atan2(norm(across), dot(from.normal, to.normal));
  // Half a turn leads around the corner between the two.
  const corner = cross(from.normal, subtract(to.middle, from.middle));
  const axis = [across, corner].find((one) => norm(one) > 1e-9) ?? perpendicular(from.normal);
  const turn = turnAround([0, 0, 0], unit(axis), angle);
  return from.curves.map((curve) =>
    add(to.middle, moveVector(turn, subtract(startOf(curve), from.middle))),
  );
}

/** A closed curve may start anywhere. */
function startingNear(curve: Curve, target: Vector): Curve {
  const { t, point } = closestOnCurve(curve, target);
  const isThere = distance(point, startOf(curve)) <= 1e-3 * distance(target, point) + 1e-6;
  return isThere ? curve : startingAt(curve, t);
}

function startingAt(curve: Curve, t: number): Curve {
  const margin = 1e-9 * (curve.to - curve.from);
  if (t < curve.from + margin || t > curve.to - margin) return curve;
  if (curve.kind === 'circle' || curve.kind === 'ellipse') {
    const from = wrapInto(t, 0, 2 * Math.PI);
    return { ...curve, from, to: from + 2 * Math.PI };
  }
  const pieces = [trimmed(curve, t, curve.to), trimmed(curve, curve.from, t)];
  return smoothlyJoined(pieces.map(nurbsFormOf)) ?? joinCurves(pieces);
}

/**
 * Both pieces of a closed spline as one that keeps its speed, with as few knots where they meet as that takes. It is null
 * where the speed jumps there.
 */
function smoothlyJoined([late, early]: readonly BsplineCurve[]): BsplineCurve | null {
  const { degree, from, to: seam } = late!;
  const to = seam + early!.to - early!.from;
  const [before, after] = [late!, early!].map(({ poles, weights }) => toWeighted(poles, weights));
  const factor = before!.at(-1)![3] / after![0]![3];
  const poles = [...before!, ...after!.slice(1).map((pole) => pole.map((value) => value * factor))];
  const knotsWith = (times: number) => [
    ...late!.knots.slice(0, -degree - 1),
    ...Array.from({ length: times }, () => seam),
    ...early!.knots.slice(degree + 1).map((knot) => knot - early!.from + seam),
  ];
  const broken = knotsWith(degree);
  const basis = new Float64Array(degree + 1);
  const valueAt = (place: number) => {
    const first = evaluateBasis(degree, broken, place, 0, basis);
    return [0, 1, 2, 3].map((axis) =>
      basis.reduce((sum, share, i) => sum + share * poles[first + i]![axis]!, 0),
    );
  };
  const size = Math.max(...poles.map((pole) => Math.hypot(...subtractRows(pole, poles[0]!))));
  for (let times = 1; times < degree; times += 1) {
    const knots = knotsWith(times);
    const places = grevillePlaces(degree, knots);
    const joined = interpolate(degree, knots, places, places.map(valueAt)) as unknown as Weighted[];
    const isSame = polesOver(degree, knots, joined, broken).every(
      (pole, i) => Math.hypot(...subtractRows(pole, poles[i]!)) <= 1e-9 * size,
    );
    if (!isSame) continue;
    return { kind: 'bspline', degree, knots, ...fromWeighted(joined), periodic: false, from, to };
  }
  return null;
}

const subtractRows = (one: readonly number[], other: readonly number[]) =>
  one.map((value, i) => value - other[i]!);

/** Starts at the corner with which all lie nearest to their targets: at the given one, where another isn't better. */
function rotated(curves: readonly Curve[], targets: readonly Vector[]): readonly Curve[] {
  const corners = curves.map(startOf);
  const costOf = (shift: number) => {
    if (corners.length !== targets.length) return distance(corners[shift]!, targets[0]!);
    return targets.reduce((sum, target, i) => {
      const gap = distance(target, corners[(i + shift) % corners.length]!);
      return sum + gap * gap;
    }, 0);
  };
  const costs = corners.map((_, shift) => costOf(shift));
  const least = Math.min(...costs);
  const shift = costs[0]! <= least * (1 + 1e-6) + 1e-12 ? 0 : costs.indexOf(least);
  return [...curves.slice(shift), ...curves.slice(0, shift)];
}

/** Cuts curves until all outlines have as many, at places that lie opposite each other. */
function divideAlike(outlines: readonly Outline[]): (readonly Curve[])[] {
  const counts = outlines.map(({ curves }) => curves.length);
  const most = Math.max(...counts);
  if (counts.every((count) => count === most)) return outlines.map(({ curves }) => curves);
  const isSmooth = ({ curves, isClosed }: Outline) => isClosed && curves.length === 1;
  const cornered = outlines.filter((outline) => !isSmooth(outline));
  const shares = sharedCuts(cornered.map(({ curves }) => cornersOf(curves)));
  const divided = outlines.map((outline) =>
    isSmooth(outline) ? null : { ...outline, curves: cutAt(outline.curves, shares) },
  );
  return outlines.map((outline, i) => {
    if (divided[i]) return divided[i].curves;
    // A round section is cut opposite the corners of the nearest one that has some.
    const nearest = [...outlines.keys()]
      .filter((other) => divided[other])
      .toSorted((a, b) => Math.abs(a - i) - Math.abs(b - i))[0]!;
    return cutOpposite(outline, divided[nearest]!) ?? cutAt(outline.curves, shares);
  });
}

/** The fractions of the length at which the curves start. */
function cornersOf(curves: readonly Curve[]): number[] {
  const lengths = curves.map((curve) => lengthBetween(curve, curve.from, curve.to));
  const total = lengths.reduce((sum, length) => sum + length, 0);
  let before = 0;
  return lengths.map((length) => {
    const share = before / total;
    before += length;
    return share;
  });
}

/** The corners of all sections. Those of different ones that lie near each other count as one. */
function sharedCuts(corners: readonly (readonly number[])[]): number[] {
  const most = corners.reduce((best, own) => (own.length > best.length ? own : best));
  if (corners.every(({ length }) => length === most.length)) return [...most];
  const cuts = [...most];
  for (const share of corners.flat()) {
    if (cuts.every((cut) => Math.abs(cut - share) > 1e-3)) cuts.push(share);
  }
  return cuts.toSorted((a, b) => a - b);
}

/** A chain cut at fractions of its length, besides where its own curves meet. */
function cutAt(curves: readonly Curve[], shares: readonly number[]): readonly Curve[] {
  if (curves.length === shares.length) return curves;
  const own = [...cornersOf(curves), 1];
  return curves.flatMap((curve, i) => {
    const [from, to] = [own[i]!, own[i + 1]!];
    const length = lengthBetween(curve, curve.from, curve.to);
    const inner = shares.filter((share) => share > from + 1e-3 && share < to - 1e-3);
    const ends = [
      curve.from,
      ...inner.map((share) =>
        parameterAtLength(curve, curve.from, ((share - from) / (to - from)) * length),
      ),
      curve.to,
    ];
    return ends.slice(1).map((end, k) => trimmed(curve, ends[k]!, end));
  });
}

/** A closed curve cut where the corners of another section point to, or null where they don't follow each other there. */
function cutOpposite(outline: Outline, other: Outline): readonly Curve[] | null {
  const targets = targetsFrom(other, outline);
  const [given] = outline.curves;
  const curve = startingAt(given!, closestOnCurve(given!, targets[0]!).t);
  const inner = targets.slice(1).map((target) => closestOnCurve(curve, target).t);
  const ends = [curve.from, ...inner, curve.to];
  const least = 1e-3 * (curve.to - curve.from);
  if (!ends.slice(1).every((end, i) => end > ends[i]! + least)) return null;
  return ends.slice(1).map((end, i) => trimmed(curve, ends[i]!, end));
}

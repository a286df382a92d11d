import type { OpenCascadeInstance } from '@zorlen/opencascade';
import type { Curve2D, Point2D } from 'replicad';
import type { ReplicadLibrary } from '../replicad-library.ts';
import { directionAt, parameterAt } from './parallel-lines.ts';
import { cross, directionOf, dot, lengthOf, minus, plus, times } from './vectors.ts';

export type CornerMode = 'fillet' | 'chamfer' | 'dogbone';

/** Where the sides of a corner end, by their parameters, and what the new line between these places leads through. */
export interface CornerCut {
  readonly places: readonly [before: number, after: number];
  readonly ends: readonly [before: Point2D, after: Point2D];
  readonly middle: Point2D;
}

/** How far beyond a side's end a corner may reach, in mm: sizes that fit exactly are a little off as numbers. */
const EXACTNESS = 1e-7;

/** In mm. A circle around a corner also crosses its sides there. */
const SHORTEST_CUT = 1e-9;

/** A search ends with a step that is shorter than this: the next one would be shorter than numbers are exact. */
const LAST_STEP = 1e-9;
const MOST_STEPS = 30; // of a search that finds something; it takes five

/**
 * How far along a side that bends a circle may move at once, as a part of the side: it could jump to another place where
 * it would fit.
 */
const LONGEST_WAY = 0.1;
const SLOWEST_GROWTH = 1e-5; // at once, as a part of the radius

/** Finds how to cut a corner. Gives nothing where its sides are too short for that. */
export function cutCorner(
  library: ReplicadLibrary,
  sides: readonly [before: Curve2D, after: Curve2D],
  { radius, mode }: { readonly radius: number; readonly mode: CornerMode },
): CornerCut | undefined {
  const oc = library.getOC() as OpenCascadeInstance;
  const [before, after] = sides;
  const [arriving, leaving] = [directionAt(before, 1), directionAt(after, 0)];
  const isStraight = sides.every(({ geomType }) => geomType === 'LINE');
  const cutByInnerCircle = isStraight ? cutBetweenLines : cutBetweenCurves;
  const cut = mode === 'dogbone' ? cutAroundCorner() : cutByInnerCircle();
  return cut && isWithin(before, cut.places[0], true) && isWithin(after, cut.places[1], false)
    ? cut
    : undefined;

  /** The circle goes through the corner, so that a round tool reaches all of it. */
  function cutAroundCorner(): CornerCut | undefined {
    const inwards = directionOf(minus(leaving, arriving));
    const corner = before.lastPoint;
    const center = plus(corner, times(inwards, radius));
    const chord = 2 * radius * dot(leaving, inwards);
    /** Where the circle leaves the side, beginning from where it would leave a straight one. */
    const findExit = (side: Curve2D, part: 0 | 1) => {
      const way = (part === 0 ? chord : -chord) / lengthOf(side.tangentAt(part));
      return search([parameterAt(side, part) + way], ([place]) => {
        const { point, velocity } = move(side, place!);
        const reach = minus(point, center);
        return [(radius ** 2 - dot(reach, reach)) / (2 * dot(reach, velocity))];
      });
    };
    const [exit] = findExit(before, 1) ?? [];
    const [entry] = findExit(after, 0) ?? [];
    if (exit === undefined || entry === undefined) return undefined;
    const ends = [before.value(exit), after.value(entry)] as const;
    return { places: [exit, entry], ends, middle: corner };
  }

  /** Nearly all corners are such, and calls to OpenCascade take their time. */
  function cutBetweenLines(): CornerCut {
    const halfTurn = Math.atan2(Math.abs(cross(arriving, leaving)), dot(arriving, leaving)) / 2;
    const reach = radius * Math.tan(halfTurn);
    const corner = before.lastPoint;
    const ends = [
      minus(corner, times(arriving, reach)),
      plus(corner, times(leaving, reach)),
    ] as const;
    const inwards = directionOf(minus(leaving, arriving));
    const depth =
      mode === 'chamfer' ? reach * Math.sin(halfTurn) : radius / Math.cos(halfTurn) - radius;
    return {
      places: [before.lastParameter - reach, after.firstParameter + reach],
      ends,
      middle: plus(corner, times(inwards, depth)),
    };
  }

  /** The circle grows in the corner and touches both sides all the time. */
  function cutBetweenCurves(): CornerCut | undefined {
    const turn = Math.sign(isCusp() ? cross(...chordsAtCusp()) : cross(arriving, leaving));
    // Curves of letters may stand still at their very ends.
    let places: readonly number[] = [parameterAt(before, 0.999), parameterAt(after, 0.001)];
    const isBeforeCorner = ([place, other]: readonly number[]) =>
      place! < before.lastParameter && other! > after.firstParameter;
    let [grown, growth] = [0, 1 / 4]; // as parts of the radius
    while (grown < 1) {
      const next = Math.min(grown + growth, 1);
      const distance = turn * radius * next;
      const found = search(places, ([place, other]) => {
        const [one, two] = [move(before, place!, distance), move(after, other!, distance)];
        const gap = minus(two.point, one.point);
        const bend = cross(one.velocity, two.velocity);
        return [cross(gap, two.velocity) / bend, cross(gap, one.velocity) / bend];
      });
      const isNext = (place: number, index: number) =>
        Math.abs(place - places[index]!) < LONGEST_WAY * extentOf(sides[index]!);
      if (found && isBeforeCorner(found) && found.every(isNext)) {
        [places, grown, growth] = [found, next, 2 * growth];
      } else {
        growth /= 2;
        if (growth < SLOWEST_GROWTH) return undefined;
      }
    }
    const [place, next] = places as [number, number];
    const [start, end] = [move(before, place), move(after, next)];
    const ends = [start.point, end.point] as const;
    if (mode === 'chamfer') {
      return { places: [place, next], ends, middle: times(plus(...ends), 0.5) };
    }
    const outwards = directionOf(minus(directionOf(start.velocity), directionOf(end.velocity)));
    const center = move(before, place, turn * radius).point;
    return { places: [place, next], ends, middle: plus(center, times(outwards, radius)) };
  }

  function isCusp(): boolean {
    return dot(arriving, leaving) < 0 && Math.abs(cross(arriving, leaving)) < 1e-6;
  }

  /** The sides of a cusp have one direction at its tip. Which of them lies to the left is seen a little before it. */
  function chordsAtCusp(): [arriving: Point2D, leaving: Point2D] {
    const tip = before.lastPoint;
    const arriving = minus(tip, before.value(parameterAt(before, 0.99)));
    const speed = lengthOf(after.tangentAt(0.01));
    const way = Math.min(lengthOf(arriving) / speed, extentOf(after));
    return [arriving, minus(after.value(after.firstParameter + way), tip)];
  }

  /** Where a line to the left of the curve is, and how it goes on as the parameter grows. */
  function move(curve: Curve2D, place: number, distance = 0) {
    using point = new oc.gp_Pnt2d();
    using first = new oc.gp_Vec2d();
    using second = new oc.gp_Vec2d();
    curve.innerCurve.D2(place, point, first, second);
    const velocity: Point2D = [first.X(), first.Y()];
    const speed = lengthOf(velocity);
    const bend = cross(velocity, [second.X(), second.Y()]) / speed ** 3;
    const [x, y] = velocity;
    return {
      point: plus([point.X(), point.Y()], times([-y, x], distance / speed)),
      velocity: times(velocity, 1 - bend * distance),
    };
  }
}

/** Corrects parameters until they hardly change. */
function search(
  start: readonly number[],
  correctionsOf: (places: readonly number[]) => readonly number[],
): readonly number[] | undefined {
  let places = start;
  for (let step = 0; step < MOST_STEPS; step += 1) {
    const corrections = correctionsOf(places);
    places = places.map((place, index) => place + corrections[index]!);
    if (corrections.every((correction) => Math.abs(correction) < LAST_STEP)) return places;
  }
  return undefined;
}

const extentOf = ({ firstParameter, lastParameter }: Curve2D) => lastParameter - firstParameter;

/** Whether a place lies on the side, which may end there, but not at the corner itself. */
function isWithin(side: Curve2D, place: number, isBefore: boolean): boolean {
  const { firstParameter: first, lastParameter: last } = side;
  const ways = [place - first, last - place].map((way) => way * lengthOf(side.tangentAt(0.5)));
  const [left, cut] = isBefore ? ways : ways.toReversed();
  return left! > -EXACTNESS && cut! > SHORTEST_CUT;
}

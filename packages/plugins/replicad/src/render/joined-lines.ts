import type { Blueprint, Curve2D, Point2D } from 'replicad';
import { isWithin } from '../library/drawings/outlines.ts';
import { parameterAt } from '../library/drawings/parallel-lines.ts';
import {
  areNear,
  CORNER,
  divideAt,
  isBeside,
  measure,
  type Line,
} from '../library/drawings/repeated-lines.ts';
import { cross, directionOf, dot, lengthOf, minus } from '../library/drawings/vectors.ts';
import type { ReplicadLibrary } from '../library/replicad-library.ts';

/**
 * Gives the outlines of a drawing, with open lines joined wherever their ends meet: routers offset and pocket only what is
 * closed. Lines that hang together get one outline around all of them, along which a board is cut out. Of those within,
 * the ones that run on straightest are joined. Models go on with the lines as they are, since closed outlines would
 * swallow others in a "fuse".
 */
export function joinLines(
  library: ReplicadLibrary,
  outlines: readonly Blueprint[],
): readonly Blueprint[] {
  const open = outlines.filter((outline) => !outline.isClosed());
  const ends = measureAll(open).flatMap((line) => line.ends);
  const isMet = (outline: Blueprint) =>
    measureAll([outline]).some((line) => ends.some((end) => isBeside(end, line, CORNER)));
  const apart = outlines.filter((outline) => !open.includes(outline) && !isMet(outline));
  const others = outlines.filter((outline) => !apart.includes(outline));
  const places = measureAll(others).flatMap((line) => line.ends);
  // The shoulder of a board is one line, in the middle of which the tenon's begin.
  const parts = new Set<Line>();
  const partsOf = new Map(
    others.map((outline) => [
      outline,
      measureAll([outline])
        .flatMap((line) => divideAt(library, line, places))
        .map((line) => addOnce(parts, line)),
    ]),
  );
  const drawAll = (chains: readonly (readonly Way[])[]) =>
    chains.map((chain) => [new library.Blueprint(chain.map(draw)), chain] as const);
  const rims = drawAll(findRims([...parts]));
  const around = [...apart, ...rims.map(([rim]) => rim)].filter((outline) => outline.isClosed());
  // Within a board, it would go around a hole and the groove that ends there, and the hole wouldn't be drilled.
  const outermost = rims.filter(([rim]) => !around.some((outline) => isWithin(rim, outline)));
  const drawn = new Set(outermost.flatMap(([, chain]) => chain.map(({ line }) => line)));
  const whole = others.filter(
    (outline) => outline.isClosed() && partsOf.get(outline)!.every((line) => !drawn.has(line)),
  );
  for (const line of whole.flatMap((outline) => partsOf.get(outline)!)) drawn.add(line);
  const left = [...parts].filter((line) => !drawn.has(line));
  const joined = [...outermost, ...drawAll(chainStraightest(left))].map(([outline]) => outline);
  return [...apart, ...whole, ...joined];
}

/** Edges behind one another can cover each other in part, as those of a plate that is turned a little. */
function addOnce(lines: Set<Line>, line: Line): Line {
  const liesOn = (other: Line) => line.places.every((place) => isBeside(place, other, CORNER));
  const same = lines.values().find(liesOn) ?? line;
  lines.add(same);
  return same;
}

const measureAll = (outlines: readonly Blueprint[]) =>
  outlines.flatMap(({ curves }) => curves.map(measure));

/** A line as a pen follows it from one corner to another. */
interface Way {
  readonly line: Line;
  readonly isReversed: boolean;
  readonly from: number;
  readonly to: number;
}

/** The ways that lead away from each corner: two for each line. */
function findWays(lines: readonly Line[]): Way[][] {
  const corners: Point2D[] = [];
  const ways: Way[][] = [];
  const numberOf = (end: Point2D) => {
    const known = corners.findIndex((corner) => areNear(corner, end, CORNER));
    return known < 0 ? corners.push(end) - 1 : known;
  };
  for (const line of lines) {
    const [start, end] = line.ends.map(numberOf) as [number, number];
    (ways[start] ??= []).push({ line, isReversed: false, from: start, to: end });
    (ways[end] ??= []).push({ line, isReversed: true, from: end, to: start });
  }
  return ways;
}

const turnBack = (ways: readonly (readonly Way[])[], { line, isReversed, to }: Way) =>
  ways[to]!.find((way) => way.line === line && way.isReversed !== isReversed)!;

/** Finds the outline around each group of lines that hang together. */
function findRims(lines: readonly Line[]): Way[][] {
  // What a pen follows there and back goes around nothing.
  const sides = goAround(lines).flatMap((loop) => {
    const counts = Map.groupBy(loop, ({ line }) => line);
    return loop.filter(({ line }) => counts.get(line)!.length === 1).map(({ line }) => line);
  });
  return goAround([...new Set(sides)])
    .filter((loop) => turnsLeft(loop))
    .map(beginAtNearest);
}

/** Follows each line in both directions, and goes on to the right at each corner. Only around the whole, this leads to the left. */
function goAround(lines: readonly Line[]): Way[][] {
  const ways = findWays(lines).map(sortByAngle);
  const left = new Set(ways.flat());
  return [...left].flatMap((first) => {
    const loop: Way[] = [];
    for (let way = first; left.delete(way);) {
      loop.push(way);
      const leaving = ways[way.to]!;
      way = leaving[(leaving.indexOf(turnBack(ways, way)) + 1) % leaving.length]!;
    }
    return loop.length > 0 ? [loop] : [];
  });
}

/** Sorts ways as a clock's hand meets them that runs backwards, a little beside their corner: some leave it in one direction. */
function sortByAngle(ways: readonly Way[]): Way[] {
  const reach = Math.min(...ways.map(({ line }) => line.length)) / 4;
  const angleOf = ({ line, isReversed }: Way) => {
    const part = reach / line.length;
    const place = line.curve.value(parameterAt(line.curve, isReversed ? 1 - part : part));
    const [x, y] = minus(place, line.ends[isReversed ? 1 : 0]);
    return Math.atan2(y, x);
  };
  const angles = new Map(ways.map((way) => [way, angleOf(way)]));
  return ways.toSorted((one, other) => angles.get(one)! - angles.get(other)!);
}

function turnsLeft(loop: readonly Way[]): boolean {
  const places = loop.flatMap(({ line, isReversed }) =>
    isReversed ? line.places.toReversed() : line.places,
  );
  return places.reduce((sum, place, at) => sum + cross(places.at(at - 1)!, place), 0) > 0;
}

/** OpenCascade ends outlines of round parts up to 0.0001 mm apart. Only where a drawing begins, they have to meet. */
function beginAtNearest(loop: readonly Way[]): Way[] {
  const gaps = loop.map((way, at) => lengthOf(minus(startOf(way), endOf(loop.at(at - 1)!))));
  const nearest = gaps.indexOf(Math.min(...gaps));
  return [...loop.slice(nearest), ...loop.slice(0, nearest)];
}
const startOf = ({ line, isReversed }: Way) => line.ends[isReversed ? 1 : 0];
const endOf = ({ line, isReversed }: Way) => line.ends[isReversed ? 0 : 1];

function chainStraightest(lines: readonly Line[]): Way[][] {
  const ways = findWays(lines);
  const joined = joinWays(ways);
  const left = new Set(ways.flat());
  const loose = [...left].filter((way) => !joined.has(way));
  return [...loose, ...left].flatMap((first) => {
    const chain: Way[] = [];
    for (let way: Way | undefined = first; way && left.delete(way);) {
      chain.push(way);
      const back = turnBack(ways, way);
      left.delete(back);
      way = joined.get(back);
    }
    return chain.length > 0 ? [chain] : [];
  });
}

function joinWays(ways: readonly (readonly Way[])[]): ReadonlyMap<Way, Way> {
  const joined = new Map<Way, Way>();
  const directionAtStart = ({ line, isReversed }: Way) => {
    const [x, y] = directionOf(line.curve.tangentAt(isReversed ? 1 : 0));
    return (isReversed ? [-x, -y] : [x, y]) as Point2D;
  };
  for (const leaving of ways) {
    const ends = leaving.map((way) => ({ way, direction: directionAtStart(way) }));
    const pairs = ends
      .flatMap((one, at) => ends.slice(at + 1).map((other) => [one, other] as const))
      .toSorted(([a, b], [c, d]) => dot(a.direction, b.direction) - dot(c.direction, d.direction));
    for (const [{ way: one }, { way: other }] of pairs) {
      if (!joined.has(one) && !joined.has(other)) joined.set(one, other).set(other, one);
    }
  }
  return joined;
}

function draw({ line: { curve }, isReversed }: Way): Curve2D {
  if (!isReversed) return curve;
  const turned = curve.clone();
  turned.reverse();
  return turned;
}

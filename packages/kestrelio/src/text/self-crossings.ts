import { overlappingBoxes, type Point2, pointInPolygon } from '../sketches/polygons.ts';
import { _isDrawn, _isSame, type Contour, type Point, type Segment } from './outline.ts';
import { _polygon, _samples, _segmentArea, type Sample, pointOn } from './segments.ts';

/*
 * Contours of variable fonts often run across themselves, where a stroke meets itself. What they surround in any way is
 * ink, but faces need outlines that don't cross. So such a contour is cut where it crosses itself, and at each crossing
 * the two ways in are led out by each other's way on. The loops that this gives don't cross any more.
 */

/** The loops that bound what a contour surrounds: itself, if it doesn't cross itself. */
export function _withoutCrossings(contour: Contour): Contour[] {
  const crossings = findCrossings(contour);
  if (crossings.length === 0) return [contour];
  const loops = relinked(contour, crossings);
  const polygons = loops.map(_polygon);
  const areas = loops.map((loop) => loop.reduce((sum, segment) => sum + _segmentArea(segment), 0));
  const largest = Math.max(...areas.map(Math.abs));
  return loops.filter((loop, index) => {
    const own = Math.sign(areas[index]!);
    if (Math.abs(areas[index]!) < SPECK * largest) return false;
    // Loops touch at the crossings, so that a point between them tells which ones lie around it.
    const point = pointOn(loop[0]!, 0.5);
    const around = polygons.reduce((sum, polygon, other) => {
      const isInside = other !== index && pointInPolygon([point], polygon)[0];
      return isInside ? sum + Math.sign(areas[other]!) : sum;
    }, 0);
    return around === 0 || around + own === 0;
  });
}

const SPECK = 1e-6; // of the area: what a curve that trips over itself by a hair encloses

/** A place on a contour: a segment and how far along it. */
interface Place {
  readonly segment: number;
  readonly t: number;
}

interface Crossing {
  readonly places: readonly [Place, Place];
  readonly point: Point;
}

const LEAST_SIDES = 16; // for each curve: those that turn back sharply cross the one before near its end

function findCrossings(contour: Contour): Crossing[] {
  const samples = contour.flatMap((segment, index) => _samples(segment, index, LEAST_SIDES));
  const sides = samples.map((from, at) => sideBetween(from, samples[(at + 1) % samples.length]!));
  const corners = (pick: typeof Math.min) =>
    sides.map(({ a, b }) => [pick(a[0], b[0]), pick(a[1], b[1])] as const);
  return overlappingBoxes(corners(Math.min), corners(Math.max)).flatMap(([one, other]) => {
    // Each side touches the next one, and the last one the first.
    if (other - one === 1 || other - one === sides.length - 1) return [];
    const [side, later] = [sides[one]!, sides[other]!];
    if (!doCross(side, later)) return [];
    return refined(contour, placeOn(side, later), placeOn(later, side)) ?? [];
  });
}

interface Side {
  readonly from: Sample;
  readonly a: Point;
  readonly b: Point;
  /** How far along its segment it ends. */
  readonly end: number;
}

const sideBetween = (from: Sample, to: Sample): Side => ({
  from,
  a: from.point,
  b: to.point,
  end: to.segment === from.segment && to.t > from.t ? to.t : 1,
});

const turn = ([ax, ay]: Point, [bx, by]: Point, [px, py]: Point) =>
  (bx - ax) * (py - ay) - (by - ay) * (px - ax);

/** A point that lies on the other side's line counts as right of it, so that each crossing is found once. */
function doCross({ a, b }: Side, { a: c, b: d }: Side): boolean {
  return turn(a, b, c) > 0 !== turn(a, b, d) > 0 && turn(c, d, a) > 0 !== turn(c, d, b) > 0;
}

function placeOn({ from, a, b, end }: Side, other: Side): Place {
  const [before, after] = [turn(other.a, other.b, a), turn(other.a, other.b, b)];
  return { segment: from.segment, t: from.t + ((end - from.t) * before) / (before - after) };
}

/** The exact crossing near places on the polygon (Newton's method). */
function refined(contour: Contour, first: Place, second: Place): Crossing | null {
  const [a, b] = [contour[first.segment]!, contour[second.segment]!];
  const clamp = (t: number) => Math.min(Math.max(t, 0), 1);
  let [s, t] = [first.t, second.t];
  for (let step = 0; step < 20; step += 1) {
    const [p, q] = [pointOn(a, s), pointOn(b, t)];
    if (_isSame(p, q)) break;
    const [da, db] = [slopeOn(a, s), slopeOn(b, t)];
    const [x, y] = [q[0] - p[0], q[1] - p[1]];
    const determinant = da[1] * db[0] - da[0] * db[1];
    if (determinant === 0) return null;
    s = clamp(s + (y * db[0] - x * db[1]) / determinant);
    t = clamp(t + (y * da[0] - x * da[1]) / determinant);
  }
  const point = pointOn(a, s);
  const places = [
    { segment: first.segment, t: s },
    { segment: second.segment, t },
  ] as const;
  return _isSame(point, pointOn(b, t)) ? { places, point } : null;
}

function slopeOn(segment: Segment, t: number): Point {
  const degree = segment.length - 1;
  const steps = segment.slice(1).map(([x, y], at): Point => {
    const [fromX, fromY] = segment[at]!;
    return [degree * (x - fromX), degree * (y - fromY)];
  });
  return pointOn(steps, t);
}

function relinked(contour: Contour, crossings: readonly Crossing[]): Contour[] {
  const cuts = crossings
    .flatMap(({ places, point }, crossing) =>
      places.map((place) => ({ ...place, point, crossing })),
    )
    .toSorted((a, b) => a.segment - b.segment || a.t - b.t);
  const pieces: Segment[] = [];
  /** The two pieces that end at each crossing. */
  const endings = crossings.map((): number[] => []);
  for (const [index, segment] of contour.entries()) {
    let [rest, from] = [segment, 0];
    for (const { t, point, crossing } of cuts.filter((cut) => cut.segment === index)) {
      const [before, after] = cutAt(rest, from < 1 ? (t - from) / (1 - from) : 1, point);
      endings[crossing]!.push(pieces.push(before) - 1);
      [rest, from] = [after, t];
    }
    pieces.push(rest);
  }
  const next = pieces.map((_, at) => (at + 1) % pieces.length);
  for (const [a, b] of endings as [number, number][]) [next[a], next[b]] = [next[b]!, next[a]!];

  const loops: Contour[] = [];
  const isTaken = pieces.map(() => false);
  for (const start of pieces.keys()) {
    const loop: Segment[] = [];
    for (let at = start; !isTaken[at]; at = next[at]!) {
      isTaken[at] = true;
      if (_isDrawn(pieces[at]!)) loop.push(pieces[at]!);
    }
    if (loop.length > 0) loops.push(loop);
  }
  return loops;
}

/** Both parts of a segment, which meet in `point`. */
function cutAt(segment: Segment, t: number, point: Point2): [before: Segment, after: Segment] {
  const [before, after]: [Point[], Point[]] = [[], []];
  for (let row = segment; row.length > 0;) {
    before.push(row[0]!);
    after.unshift(row.at(-1)!);
    row = row.slice(1).map(([x, y], at): Point => {
      const [fromX, fromY] = row[at]!;
      return [fromX + t * (x - fromX), fromY + t * (y - fromY)];
    });
  }
  return [before.with(segment.length - 1, point), after.with(0, point)];
}

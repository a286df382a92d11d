import type { Blueprint, Curve2D, Drawing, Point2D } from 'replicad';
import { outlinesOf } from '../library/drawing-state.ts';
import { areasOf } from '../library/drawings/areas.ts';
import { directionOf, dot, times } from '../library/drawings/vectors.ts';
import type { ReplicadLibrary } from '../library/replicad-library.ts';

/** An end of a line, which leads from there to its other end. */
interface End {
  readonly line: Curve2D;
  readonly isStart: boolean;
  readonly place: Point2D;
  readonly direction: Point2D;
}

/**
 * Gives the outlines of a drawing, with open lines joined wherever their ends meet: routers offset and pocket only what is
 * closed. Where more than two meet, those that run on straightest go first, so that a board's outline runs past the end of
 * a groove. Models go on with the lines as they are, since closed outlines would swallow others in a "fuse".
 */
export function joinLines(library: ReplicadLibrary, drawing: Drawing): Blueprint[] {
  const { closed = [], open = [] } = Object.groupBy(
    areasOf(library, outlinesOf(drawing)).flat(),
    (outline) => (outline.isClosed() ? 'closed' : 'open'),
  );
  const chains = chainLines(open.flatMap(({ curves }) => curves));
  return [...closed, ...chains.map((chain) => new library.Blueprint(chain))];
}

function chainLines(lines: readonly Curve2D[]): Curve2D[][] {
  const endsOf = new Map(lines.map((line) => [line, findEnds(line)]));
  const ends = [...endsOf.values()].flat();
  const joined = joinEnds(ends);
  const left = new Set(ends);
  const loose = ends.filter((end) => !joined.has(end));
  return [...loose, ...ends].flatMap((first) => {
    const chain: Curve2D[] = [];
    for (let end: End | undefined = first; end && left.delete(end);) {
      const { line, isStart }: End = end;
      chain.push(isStart ? line : turnRound(line));
      const farEnd: End = endsOf.get(line)![isStart ? 1 : 0];
      left.delete(farEnd);
      end = joined.get(farEnd);
    }
    return chain.length > 0 ? [chain] : [];
  });
}

function findEnds(line: Curve2D): readonly [start: End, end: End] {
  const [ahead, back] = [line.tangentAt(0), times(line.tangentAt(1), -1)].map(directionOf);
  return [
    { line, isStart: true, place: line.firstPoint, direction: ahead! },
    { line, isStart: false, place: line.lastPoint, direction: back! },
  ];
}

function joinEnds(ends: readonly End[]): ReadonlyMap<End, End> {
  const joined = new Map<End, End>();
  for (const meeting of Map.groupBy(ends, cornerOf).values()) {
    const pairs = meeting
      .flatMap((one, at) => meeting.slice(at + 1).map((other) => [one, other] as const))
      .toSorted(([a, b], [c, d]) => dot(a.direction, b.direction) - dot(c.direction, d.direction));
    for (const [one, other] of pairs) {
      if (!joined.has(one) && !joined.has(other)) joined.set(one, other).set(other, one);
    }
  }
  return joined;
}

/** Names a square of 0.00001 mm. Its sides lie where no size in millimetres or inches ends, or rounding would part ends. */
function cornerOf({ place }: End): string {
  return place.map((value) => Math.round(value * 1e5 + 0.123)).join();
}

function turnRound(line: Curve2D): Curve2D {
  const turned = line.clone();
  turned.reverse();
  return turned;
}

/*
 * Compares the flat images of view lines pair by pair, with a sweep over boxes sorted by their low
 * x to skip pairs that are far apart. Two straight images are solved directly, and other pairs go
 * to the general intersection. Each meeting is noted for both lines, in the parameters of their
 * own images.
 */
import { boxOfCurve } from '../curves/box.ts';
import type { Line } from '../curves/data.ts';
import { intersectCurves } from '../curves/intersect.ts';
import { cross, dot, subtract } from '../vectors.ts';
import type { ViewLine } from './view-lines.ts';

/** For each line the parameters of its image where others cross it, touch it, or begin to run along it. */
export function crossingsOf(lines: readonly ViewLine[], tolerance: number): number[][] {
  const found: number[][] = lines.map(() => []);
  const boxes = lines.map(({ image }) => boxOfCurve(image));
  const order = [...lines.keys()].toSorted((a, b) => boxes[a]![0][0] - boxes[b]![0][0]);
  for (const [place, a] of order.entries()) {
    const [, highA] = boxes[a]!;
    for (let next = place + 1; next < order.length; next += 1) {
      const b = order[next]!;
      const [lowB, highB] = boxes[b]!;
      // Later boxes start no further left, so none of them can reach this one either.
      if (lowB[0] > highA[0] + tolerance) break;
      if (lowB[1] > highA[1] + tolerance || boxes[a]![0][1] > highB[1] + tolerance) continue;
      const [one, other] = [lines[a]!.image, lines[b]!.image];
      const meetings =
        one.kind === 'line' && other.kind === 'line'
          ? meetingsOfLines(one, other, tolerance)
          : intersectCurves(one, other, tolerance).flatMap(({ t, end }) => (end ? [t, end] : [t]));
      for (const [onOne, onOther] of meetings) {
        found[a]!.push(onOne);
        found[b]!.push(onOther);
      }
    }
  }
  return found.map((places, at) => {
    const { from, to } = lines[at]!.image;
    // Drops ends and places beyond them, which the parallel case and the tolerance let through;
    // the rest stays unsorted and may repeat.
    return places.filter((place) => place > from && place < to);
  });
}

/** Views are full of lines, and the general search takes a hundred times as long. */
function meetingsOfLines(a: Line, b: Line, tolerance: number): (readonly [number, number])[] {
  const turn = cross(a.direction, b.direction)[2];
  const away = subtract(b.origin, a.origin);
  if (Math.abs(turn) < 1e-9) {
    const gap = cross(a.direction, away)[2];
    if (Math.abs(gap) > tolerance) return [];
    const sense = dot(a.direction, b.direction) > 0 ? 1 : -1;
    const shift = dot(away, a.direction);
    // With shift 4 and sense -1, b from 0 to 6 has its ends at 4 and -2 on a.
    const ends = [b.from, b.to].map((t) => [shift + sense * t, t] as const);
    return [...ends, ...[a.from, a.to].map((t) => [t, sense * (t - shift)] as const)];
  }
  const onA = cross(away, b.direction)[2] / turn;
  const onB = cross(away, a.direction)[2] / turn;
  // A line that stops just short of another still divides it.
  const isWithin = (t: number, { from, to }: Line) => t >= from - tolerance && t <= to + tolerance;
  return isWithin(onA, a) && isWithin(onB, b) ? [[onA, onB]] : [];
}

import { areApart, boxOf, firstCrossing, overlap, segmentIntersections } from './crossings.ts';
import type { Loop, Region } from './pieces.ts';
import { insideOf } from './winding.ts';

/*
 * How the loops of a region lie to each other.
 */

/** Whether any loop of a region crosses or touches itself or another one. */
export function _loopsCross(faces: Region, tol: number): boolean {
  const loops = faces.flatMap(([outer, holes]) => [outer, ...holes]);
  if (loops.some((loop) => firstCrossing(loop, true, tol))) return true;
  const sides = loops
    .flatMap((loop) => loop.map((s) => ({ loop, s, box: boxOf(s) })))
    .toSorted((a, b) => a.box[0] - b.box[0]);
  return sides.some((a, i) => {
    for (let next = i + 1; next < sides.length; next += 1) {
      const b = sides[next]!;
      if (b.box[0] > a.box[2] + tol) return false;
      if (a.loop === b.loop || areApart(a.box, b.box, tol)) continue;
      if (segmentIntersections(a.s, b.s, tol).length > 0 || overlap(a.s, b.s, tol) > tol)
        return true;
    }
    return false;
  });
}

/**
 * A region whose outlines were changed: without holes that lie outside of their outline now, and without faces that
 * another one covers. No loops may cross.
 */
export function withoutStrays(faces: Region): Region {
  const holed = faces.map(([outer, holes]) => {
    const contains = insideOf([[outer, []]]);
    return [outer, holes.filter((hole) => contains(middleOf(hole)))] as const;
  });
  const covers = holed.map((face) => insideOf([face]));
  return holed.filter(([outer], i) => {
    const place = middleOf(outer);
    return !covers.some((contains, other) => other !== i && contains(place));
  });
}

const middleOf = ([s]: Loop) => s!.at(s!.length / 2);

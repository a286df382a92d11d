import type { BodyData } from '../bodies/data.ts';
import { hitsOnFace } from '../bodies/ray-hits.ts';
import type { Curve } from '../curves/data.ts';
import { derivativesOn, pointOn } from '../curves/evaluate.ts';
import { checkTime } from '../runtime/deadline.ts';
import { add, combine, scaled, unit, type Vector } from '../vectors.ts';
import { crossingsOf } from './view-crossings.ts';
import type { View, ViewLine } from './view-lines.ts';
import { type Piece, joinedImages, withoutCovered } from './view-pieces.ts';

/**
 * The images of a view's lines, as far as they are seen, and as far as they are hidden. That changes only where one line
 * passes another, so a ray towards the viewer tells it for each piece between two such places. What lies on other lines
 * isn't drawn again.
 */
export function partVisible(
  data: BodyData,
  lines: readonly ViewLine[],
  view: View,
): { readonly seen: Curve[]; readonly behind: Curve[] } {
  const tolerance = 1e-6 * view.size;
  const crossings = crossingsOf(lines, tolerance);
  const pieces = lines.flatMap((line, at) => {
    checkTime();
    const { from, to } = line.image;
    const least = 1e-6 * (to - from);
    const places = [from, ...crossings[at]!, to].toSorted((a, b) => a - b);
    const borders = places.filter((place, i) => i === 0 || place - places[i - 1]! > least);
    const isSeen = (t: number) => isVisible(data, line, t, view);
    return borders.slice(1).flatMap((end, i) => piecesBetween(isSeen, at, line, borders[i]!, end));
  });
  const drawn = withoutCovered(pieces, lines, 10 * tolerance);
  const curvesOf = (isSeen: boolean) =>
    joinedImages(
      drawn.filter((piece) => piece.isSeen === isSeen),
      lines,
    );
  return { seen: curvesOf(true), behind: curvesOf(false) };
}

/**
 * The pieces of an image between two places where others pass it: mostly one. Only a curve may also hide itself without
 * passing another line.
 */
function piecesBetween(
  isSeen: (t: number) => boolean,
  line: number,
  { image }: ViewLine,
  from: number,
  to: number,
): Piece[] {
  // Places off the middle, where symmetric parts have their next edge.
  const shares = image.kind === 'line' ? [0.4937] : [0.07, 0.4937, 0.94];
  const places = shares.map((share) => from + share * (to - from));
  const pieces: Piece[] = [];
  let start = from;
  let before = isSeen(places[0]!);
  for (const [at, place] of places.slice(1).entries()) {
    if (isSeen(place) === before) continue;
    let [low, high] = [places[at]!, place];
    for (let round = 0; round < 30; round += 1) {
      const middle = (low + high) / 2;
      if (isSeen(middle) === before) low = middle;
      else high = middle;
    }
    pieces.push({ line, from: start, to: high, isSeen: before });
    start = high;
    before = !before;
  }
  return [...pieces, { line, from: start, to, isSeen: before }];
}

function isVisible(
  data: BodyData,
  { source, image, toSource, isContour }: ViewLine,
  t: number,
  { towardsViewer, flatten, size }: View,
): boolean {
  const point = pointOn(source, toSource(t));
  const tolerance = 1e-7 * size;
  const view = (from: Vector): 'free' | 'blocked' | 'touching' => {
    const ray = { origin: from, direction: towardsViewer };
    let touches = false;
    for (const index of data.faces.keys()) {
      for (const hit of hitsOnFace(data, index, ray, [10 * tolerance, Infinity], tolerance)) {
        if (!hit.isOnRim) return 'blocked';
        touches = true;
      }
    }
    return touches ? 'touching' : 'free';
  };
  if (!isContour) {
    const straight = view(point);
    if (straight !== 'touching') return straight === 'free';
  }
  // The places beside it count: a contour's own face ends the view on one side, and so may an edge that stands exactly
  // before this one.
  const [, [dx, dy]] = derivativesOn(image, t, 1) as [Vector, Vector];
  const [x, y] = [flatten.slice(0, 3), flatten.slice(4, 7)] as unknown as [Vector, Vector];
  const aside = unit(combine([0, 0, 0], -dy, x, dx, y));
  const lift = isContour ? 0 : 1e-3 * size; // above faces that rise from the edge
  return [1, -1].some((side) => {
    const beside = add(point, scaled(aside, side * 1e-5 * size));
    return view(add(beside, scaled(towardsViewer, lift))) === 'free';
  });
}

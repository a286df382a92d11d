import type { Contour, Point, Region } from './region.ts';

/**
 * The way from one point to another that stays inside the region: straight, and along the contours that stand in
 * between. Gives nothing where the points lie in different islands.
 */
export function findInnerWay(region: Region, from: Point, to: Point): Point[] | undefined {
  let crossings = crossingsOf(region, from, to);
  // Between two points of one island, the line leaves it as often as it comes back.
  const byContour = Map.groupBy(crossings, ({ contour }) => contour);
  if (byContour.values().some(({ length }) => length % 2 === 1)) return undefined;
  crossings.sort((one, other) => one.share - other.share);
  const way: Point[] = [];
  while (crossings.length > 0) {
    const enter = crossings[0]!;
    const leave = crossings.findLast(({ contour }) => contour === enter.contour)!;
    way.push(...walkAlong(enter.contour, enter, leave));
    crossings = crossings.slice(crossings.indexOf(leave) + 1);
  }
  return [...way, to];
}

interface Crossing {
  readonly contour: Contour;
  /** The side of the contour that begins at this corner. */
  readonly side: number;
  /** How far along the line it is, from 0 to 1. */
  readonly share: number;
  readonly point: Point;
}

function crossingsOf(region: Region, from: Point, to: Point): Crossing[] {
  const crossings: Crossing[] = [];
  const dx = to.x - from.x;
  const dy = to.y - from.y;
  for (const contour of region) {
    let start = contour.at(-1)!;
    let startSide = dx * (start.y - from.y) - dy * (start.x - from.x);
    for (let corner = 0; corner < contour.length; corner += 1) {
      const end = contour[corner]!;
      const endSide = dx * (end.y - from.y) - dy * (end.x - from.x);
      if (startSide > 0 !== endSide > 0) {
        const along = startSide / (startSide - endSide);
        const x = start.x + along * (end.x - start.x);
        const y = start.y + along * (end.y - start.y);
        const share = Math.abs(dx) > Math.abs(dy) ? (x - from.x) / dx : (y - from.y) / dy;
        if (share > 0 && share < 1) {
          const side = corner === 0 ? contour.length - 1 : corner - 1;
          crossings.push({ contour, side, share, point: { x, y } });
        }
      }
      start = end;
      startSide = endSide;
    }
  }
  return crossings;
}

/** The shorter way around. */
function walkAlong(contour: Contour, enter: Crossing, leave: Crossing): Point[] {
  const cornersFrom = (one: Crossing, other: Crossing): Point[] => {
    const count = (other.side - one.side + contour.length) % contour.length;
    const corners = Array.from(
      { length: count },
      (_, index) => contour[(one.side + 1 + index) % contour.length]!,
    );
    return [one.point, ...corners, other.point];
  };
  const onward = cornersFrom(enter, leave);
  const back = cornersFrom(leave, enter).toReversed();
  return lengthOf(onward) <= lengthOf(back) ? onward : back;
}

export function lengthOf(way: readonly Point[]): number {
  let length = 0;
  for (let index = 1; index < way.length; index += 1) {
    const [one, other] = [way[index - 1]!, way[index]!];
    length += Math.hypot(other.x - one.x, other.y - one.y);
  }
  return length;
}

/*
 * Polygons in a plane. The last point joins the first.
 */

export type Point2 = readonly [x: number, y: number];

/** Which of the points lie inside. A point on the polygon itself may count as either. */
export function pointInPolygon(points: readonly Point2[], polygon: readonly Point2[]): boolean[] {
  return points.map(([px, py]) => {
    let inside = false;
    let [ax, ay] = polygon.at(-1)!;
    for (const [bx, by] of polygon) {
      if (ay > py !== by > py && px < ax + ((py - ay) * (bx - ax)) / (by - ay)) inside = !inside;
      [ax, ay] = [bx, by];
    }
    return inside;
  });
}

type Side = readonly [from: Point2, to: Point2];

/** Whether a side of one polygon crosses or touches one of the other. */
export function polygonsCross(a: readonly Point2[], b: readonly Point2[]): boolean {
  const lo: number[] = [];
  const hi: number[] = [];
  for (const axis of [0, 1] as const) {
    lo.push(Math.max(...[a, b].map((polygon) => extreme(polygon, axis, Math.min))));
    hi.push(Math.min(...[a, b].map((polygon) => extreme(polygon, axis, Math.max))));
  }
  if (lo[0]! > hi[0]! || lo[1]! > hi[1]!) return false;
  const [ofA, ofB] = [a, b].map((polygon) => sidesWithin(polygon, lo, hi));
  return ofA!.some((side) => ofB!.some((other) => sidesMeet(side, other)));
}

function extreme(polygon: readonly Point2[], axis: 0 | 1, pick: typeof Math.min): number {
  return polygon.reduce((value, point) => pick(value, point[axis]), polygon[0]![axis]);
}

function sidesWithin(
  polygon: readonly Point2[],
  lo: readonly number[],
  hi: readonly number[],
): Side[] {
  const sides: Side[] = [];
  let from = polygon.at(-1)!;
  for (const to of polygon) {
    const reaches = [0, 1].every(
      (axis) =>
        Math.min(from[axis]!, to[axis]!) <= hi[axis]! &&
        Math.max(from[axis]!, to[axis]!) >= lo[axis]!,
    );
    if (reaches) sides.push([from, to]);
    from = to;
  }
  return sides;
}

function sidesMeet([p, q]: Side, [r, s]: Side): boolean {
  const [d1, d2] = [sideOf(p, q, r), sideOf(p, q, s)];
  if (d1 === 0 && d2 === 0) {
    return [0, 1].every(
      (axis) =>
        Math.max(Math.min(p[axis]!, q[axis]!), Math.min(r[axis]!, s[axis]!)) <=
        Math.min(Math.max(p[axis]!, q[axis]!), Math.max(r[axis]!, s[axis]!)),
    );
  }
  return d1 * d2 <= 0 && sideOf(r, s, p) * sideOf(r, s, q) <= 0;
}

/** 1 left of the line from `p` to `q`, -1 right of it. */
function sideOf(p: Point2, q: Point2, point: Point2): number {
  return Math.sign((q[0] - p[0]) * (point[1] - p[1]) - (q[1] - p[1]) * (point[0] - p[0]));
}

/** The pairs of boxes that overlap or touch, each with the smaller number first. Boxes may have any number of axes. */
export function overlappingBoxes(
  lo: readonly (readonly number[])[],
  hi: readonly (readonly number[])[],
): [number, number][] {
  const pairs: [number, number][] = [];
  const order = [...lo.keys()].toSorted((a, b) => lo[a]![0]! - lo[b]![0]!);
  for (const [place, i] of order.entries()) {
    for (let next = place + 1; next < order.length; next += 1) {
      const j = order[next]!;
      if (lo[j]![0]! > hi[i]![0]!) break;
      const overlap = lo[i]!.every(
        (low, axis) => low <= hi[j]![axis]! && lo[j]![axis]! <= hi[i]![axis]!,
      );
      if (overlap) pairs.push([Math.min(i, j), Math.max(i, j)]);
    }
  }
  return pairs;
}

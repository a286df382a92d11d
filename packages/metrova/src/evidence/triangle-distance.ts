/*
 * Measures the gap between two triangles in space. An edge of one that passes through the other
 * settles it as 0. Otherwise the nearest points lie on two edges, or on a corner and the other
 * triangle, so the smallest of these candidates is the answer.
 */
import { cross, dot, lengthOf, minus, plus, times, type Vector } from './vectors.ts';

export type Triangle = readonly [Vector, Vector, Vector];

/** The distance between two triangles: 0 where they touch or cross. */
export function triangleDistance(one: Triangle, other: Triangle): number {
  let nearest = Infinity;
  for (const [from, to] of edgesOf(one)) {
    if (crosses(from, to, other)) return 0;
    for (const [start, end] of edgesOf(other)) {
      nearest = Math.min(nearest, segmentDistance(from, to, start, end));
    }
  }
  // An edge of the other triangle may pierce this one while none of this one's edges reaches the
  // other.
  for (const [from, to] of edgesOf(other)) if (crosses(from, to, one)) return 0;
  for (const corner of one) nearest = Math.min(nearest, distanceToTriangle(corner, other));
  for (const corner of other) nearest = Math.min(nearest, distanceToTriangle(corner, one));
  return nearest;
}

function distanceToTriangle(point: Vector, triangle: Triangle): number {
  const [a, b, c] = triangle;
  const normal = cross(minus(b, a), minus(c, a));
  // True when the point's projection along the normal falls inside the triangle or on its border.
  const isAbove = edgesOf(triangle).every(
    ([from, to]) => dot(cross(minus(to, from), minus(point, from)), normal) >= 0,
  );
  const area = lengthOf(normal);
  if (isAbove && area > 0) return Math.abs(dot(minus(point, a), normal)) / area;
  return Math.min(
    ...edgesOf(triangle).map(([from, to]) => segmentDistance(point, point, from, to)),
  );
}

function edgesOf([a, b, c]: Triangle): readonly (readonly [Vector, Vector])[] {
  return [
    [a, b],
    [b, c],
    [c, a],
  ];
}

function crosses(from: Vector, to: Vector, [a, b, c]: Triangle): boolean {
  const normal = cross(minus(b, a), minus(c, a));
  const [before, after] = [dot(minus(from, a), normal), dot(minus(to, a), normal)];
  // Both ends lie on one side, or the segment runs parallel to the plane; overlaps within the
  // plane come out as 0 from the other candidates.
  if (before * after > 0 || before === after) return false;
  // With 2 before and -6 after, the hit lies 2 / 8 = 0.25 along the segment.
  const hit = plus(from, times(minus(to, from), before / (before - after)));
  return edgesOf([a, b, c]).every(
    ([start, end]) => dot(cross(minus(end, start), minus(hit, start)), normal) >= 0,
  );
}

/** The smallest distance between two segments, either of which may be a point. */
function segmentDistance(from: Vector, to: Vector, start: Vector, end: Vector): number {
  const [own, other, between] = [minus(to, from), minus(end, start), minus(from, start)];
  const [a, b, e, c, f] = [
    dot(own, own),
    dot(own, other),
    dot(other, other),
    dot(own, between),
    dot(other, between),
  ];
  const within = (value: number) => Math.min(1, Math.max(0, value));
  const divisor = a * e - b * b;
  // For parallel segments the divisor is close to 0, so s starts at 0 and t follows from it.
  let s = a > 0 && divisor > 1e-12 * a * e ? within((b * f - c * e) / divisor) : 0;
  let t = e > 0 ? (b * s + f) / e : 0;
  if (t < 0 || t > 1) {
    t = within(t);
    // Clamping t moves the point on the other segment, so the nearest s has to be found again.
    s = a > 0 ? within((b * t - c) / a) : 0;
  } else if (e === 0 && a > 0) {
    s = within(-c / a);
  }
  return lengthOf(minus(plus(from, times(own, s)), plus(start, times(other, t))));
}

import { Vector3 } from 'three';

/** What a person can point at, in the frame of the model. */
export type Feature = Shape & {
  /** Where it was clicked, if that is what people mean: on facets of round things, and on hatched faces and curves of a cut. */
  readonly place?: Vector3;
};

type Shape =
  | { readonly kind: 'corner'; readonly at: Vector3 }
  | { readonly kind: 'straight'; readonly from: Vector3; readonly to: Vector3 }
  | ({ readonly kind: 'arc' } & Circle)
  | { readonly kind: 'curve'; readonly length: number; readonly at: Vector3 }
  | {
      readonly kind: 'plane';
      readonly at: Vector3;
      readonly normal: Vector3;
      /** Of a facet of something round: three for each of its triangles. Of other sides, the whole plane counts. */
      readonly corners?: readonly Vector3[];
    }
  | {
      readonly kind: 'cylinder';
      readonly at: Vector3;
      readonly axis: Vector3;
      readonly radius: number;
      /** Whether it goes all the way round, as a hole does and a fillet doesn't. */
      readonly isWhole: boolean;
    }
  | { readonly kind: 'surface'; readonly at: Vector3 };

const STRAIGHT = 1e-4; // of its length: how far a straight edge may bend
const ROUND = 0.003; // of an arc's height: intersections that look like arcs are farther off
export const UNEVEN = 2e-6; // metres: JSCAD moves points by as much
const ROUNDING = 5e-7; // metres: what single precision loses in large models
const SAME_DIRECTION = 1e-3;
const MOST_GAP = (75 * Math.PI) / 180; // the coarsest circles have five corners

/** An edge as a row of points, each joined to the next. */
export function describeEdge(points: readonly Vector3[]): Feature {
  const [from, to] = [points[0]!, points.at(-1)!];
  const length = from.distanceTo(to);
  const mostBend = Math.max(length * STRAIGHT, UNEVEN);
  const isStraight =
    length > UNEVEN && points.every((point) => distanceToLine(point, from, to) <= mostBend);
  if (isStraight) return { kind: 'straight', from, to };
  const circle = length > UNEVEN ? circleAlong(points) : circleAround(points);
  if (circle) return { kind: 'arc', ...circle };
  const whole = points.reduce(
    (sum, point, index) => (index === 0 ? 0 : sum + point.distanceTo(points[index - 1]!)),
    0,
  );
  return { kind: 'curve', length: whole, at: points[points.length >> 1]! };
}

function circleAlong(points: readonly Vector3[]): Circle | undefined {
  const corners = [points[0]!, ...cornersOf(points), points.at(-1)!];
  // Where a flat cuts a round off, its last line is shorter, and ends beside the circle.
  if (corners.length > 6) return circleThrough(corners.slice(1, -1));
  const lengths = corners.slice(1).map((corner, index) => corner.distanceTo(corners[index]!));
  // A long line between two equal ones always has a circle, whatever they belong to.
  const isEven = Math.min(...lengths) > 0.9 * Math.max(...lengths);
  return corners.length > 4 || isEven ? circleThrough(corners) : undefined;
}

function circleAround(ring: readonly Vector3[]): Circle | undefined {
  return circleThrough(cornersOf([...ring, ring[1]!])); // the ring may begin in the middle of a line
}

/** The inner points at which a row bends. Those in the middle of a line lie beside the circle that the others are on. */
function cornersOf(points: readonly Vector3[]): Vector3[] {
  let before = points[0]!;
  return points.slice(1, -1).filter((point, index) => {
    const isCorner = distanceToLine(point, before, points[index + 2]!) > UNEVEN;
    if (isCorner) before = point;
    return isCorner;
  });
}

/**
 * A face as triangles: three corners each. The surface's own normals at the corners tell a cylinder also where its rims
 * aren't level, as around a hole across it; those of the triangles lean there.
 */
export function describeFace(
  corners: readonly Vector3[],
  at: Vector3,
  ownNormals: readonly Vector3[] = [],
): Feature {
  const normals = ownNormals.length > 0 ? ownNormals : normalsOf(corners);
  const [first] = normals;
  if (!first) return { kind: 'surface', at };
  const other = farthestFromParallel(first, normals);
  if (other.clone().cross(first).length() <= SAME_DIRECTION) {
    return { kind: 'plane', at, normal: first };
  }
  // All normals of a cylinder stand across its axis.
  const axis = other.clone().cross(farthestFromParallel(other, normals)).normalize();
  if (normals.some((normal) => Math.abs(normal.dot(axis)) > SAME_DIRECTION))
    return { kind: 'surface', at };
  const flat = corners.map((corner) => corner.clone().addScaledVector(axis, -corner.dot(axis)));
  const circle = circleThrough(distinct(flat));
  if (!circle) return { kind: 'surface', at };
  const { radius, isWhole } = circle;
  const center = circle.center.addScaledVector(axis, at.dot(axis));
  return { kind: 'cylinder', at: center, axis, radius, isWhole };
}

function farthestFromParallel(direction: Vector3, normals: readonly Vector3[]): Vector3 {
  let [farthest, sine] = [direction, 0];
  for (const normal of normals) {
    const apart = normal.clone().cross(direction).length();
    if (apart > sine) [farthest, sine] = [normal, apart];
  }
  return farthest;
}

interface Circle {
  readonly center: Vector3;
  readonly normal: Vector3;
  readonly radius: number;
  /** Whether the points go all the way round. */
  readonly isWhole: boolean;
}

function circleThrough(points: readonly Vector3[]): Circle | undefined {
  if (points.length < 4) return undefined; // three points always have one
  const [a, b, c] = farApart(points);
  const [ab, ac] = [b.clone().sub(a), c.clone().sub(a)];
  const normal = ab.clone().cross(ac);
  const size = normal.lengthSq();
  if (size === 0) return undefined;
  const toCenter = normal
    .clone()
    .cross(ab)
    .multiplyScalar(ac.lengthSq())
    .add(ac.clone().cross(normal).multiplyScalar(ab.lengthSq()))
    .divideScalar(2 * size);
  const center = toCenter.clone().add(a);
  const radius = toCenter.length();
  normal.normalize();
  const reach = Math.max(distanceToLine(c, a, b) * ROUND, ROUNDING);
  const isRound = points.every((point) => {
    const arm = point.clone().sub(center);
    return Math.abs(arm.dot(normal)) <= reach && Math.abs(arm.length() - radius) <= reach;
  });
  if (!isRound) return undefined;
  return { center, normal, radius, isWhole: goRound(points, center, normal) };
}

/** Whether no stretch of the circle is without points. */
function goRound(points: readonly Vector3[], center: Vector3, normal: Vector3): boolean {
  const begin = points[0]!.clone().sub(center);
  const side = normal.clone().cross(begin);
  const angles = points
    .map((point) => point.clone().sub(center))
    .map((arm) => Math.atan2(arm.dot(side), arm.dot(begin)))
    .toSorted((a, b) => a - b);
  const gaps = angles.map(
    (angle, index) => (angles[index + 1] ?? angles[0]! + 2 * Math.PI) - angle,
  );
  return gaps.every((gap) => gap < MOST_GAP);
}

/** Three points by which a circle is told most exactly. */
function farApart(points: readonly Vector3[]): [Vector3, Vector3, Vector3] {
  const farthest = (measure: (point: Vector3) => number) =>
    points.reduce((best, point) => (measure(point) > measure(best) ? point : best));
  const a = points[0]!;
  const b = farthest((point) => point.distanceTo(a));
  return [a, b, farthest((point) => distanceToLine(point, a, b))];
}

function distanceToLine(point: Vector3, from: Vector3, to: Vector3): number {
  const along = to.clone().sub(from);
  return point.clone().sub(from).cross(along).length() / (along.length() || 1);
}

function normalsOf(corners: readonly Vector3[]): Vector3[] {
  const normals: Vector3[] = [];
  for (let start = 0; start + 2 < corners.length; start += 3) {
    const [a, b, c] = [corners[start]!, corners[start + 1]!, corners[start + 2]!];
    const normal = b.clone().sub(a).cross(c.clone().sub(a));
    if (normal.lengthSq() > 0) normals.push(normal.normalize());
  }
  return normals;
}

function distinct(points: readonly Vector3[]): Vector3[] {
  return Array.from(
    new Map(
      points.map((point) => [
        point
          .toArray()
          .map((x) => x.toFixed(7))
          .join(),
        point,
      ]),
    ).values(),
  );
}

import type { LineSegments, Vector3 } from 'three';
import { edgesThrough, isNear } from './edges.ts';
import { describeEdge, type Feature } from './features.ts';
import type { Outline } from './outlines.ts';

type Arc = Extract<Feature, { readonly kind: 'arc' }>;

/**
 * The points of an edge, and where it is round, of all that goes on along the same circle: holes often consist of two
 * halves, and the ends of slots of two quarters.
 */
export function followRound(shape: LineSegments, edge: Outline): readonly Vector3[] {
  const arc = describeEdge(edge.points);
  if (arc.kind !== 'arc') return edge.points;
  const ahead = goOn(shape, arc, edge.points);
  return isClosed(ahead) ? ahead : goOn(shape, arc, ahead.toReversed());
}

function goOn(shape: LineSegments, arc: Arc, start: readonly Vector3[]): readonly Vector3[] {
  let points = start;
  while (!isClosed(points)) {
    const [before, end] = points.slice(-2) as [Vector3, Vector3];
    const way = end.clone().sub(before);
    const gone = points.slice(1);
    const next = edgesThrough(shape, end)
      .map((edge) => (isNear(edge.points[0]!, end) ? edge.points : edge.points.toReversed()))
      .filter((row) => isNear(row[0]!, end) && row[1]!.clone().sub(end).dot(way) > 0)
      // A pin in its hole has a rim of its own there, around which this would go for ever.
      .filter((row) => !gone.some((point) => isNear(point, row.at(-1)!)))
      .find((row) => isAlong(row, arc));
    if (!next) break;
    points = [...points, ...next.slice(1)];
  }
  return points;
}

/** The edge that goes on along a circle where otherwise only seams of round faces end: nobody sees a corner there. */
export function rimAt(shape: LineSegments, place: Vector3): Outline | undefined {
  const edges = edgesThrough(shape, place);
  return edges.find((edge) => {
    const points = followRound(shape, edge);
    const rim = describeEdge(points);
    return (
      rim.kind === 'arc' &&
      !endsOf(points).some((end) => isNear(end, place)) &&
      edges.every((other) => isAlong(other.points, rim) || isSeam(other.points, place, rim))
    );
  });
}

const ACROSS = 0.01; // the cosine of what counts as a right angle

/** Seams leave a rim at a right angle, and its plane, too. */
function isSeam(points: readonly Vector3[], place: Vector3, { center, normal }: Arc): boolean {
  const [end, next] = isNear(points[0]!, place) ? points : points.toReversed();
  const way = next!.clone().sub(end!).normalize();
  const along = normal.clone().cross(place.clone().sub(center)).normalize();
  return Math.abs(way.dot(along)) < ACROSS && Math.abs(way.dot(normal)) > ACROSS;
}

/** The two ends of a row of points, unless it goes all the way round. */
export function endsOf(points: readonly Vector3[]): readonly Vector3[] {
  return isClosed(points) ? [] : [points[0]!, points.at(-1)!];
}

export function isClosed(points: readonly Vector3[]): boolean {
  return isNear(points[0]!, points.at(-1)!);
}

const SAME_CIRCLE = 0.003; // of the radius

function isAlong(points: readonly Vector3[], { center, normal, radius }: Arc): boolean {
  const other = describeEdge(points);
  if (other.kind !== 'arc') return false;
  const reach = radius * SAME_CIRCLE;
  return (
    other.center.distanceTo(center) < reach &&
    Math.abs(other.radius - radius) < reach &&
    other.normal.clone().cross(normal).length() < SAME_CIRCLE
  );
}

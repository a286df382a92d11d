/*
 * Replaces arcs of one circle by fewer, longer ones where they touch or overlap. Circular edges
 * are first gathered by circle; each group is then measured as angular spans in one shared plane,
 * the spans are merged, and new arcs are drawn from them. Edges of other kinds pass through
 * untouched, and so does a group in which nothing merges.
 */
import type { Edge } from '../topology/edge.ts';
import { Plane } from '../values/plane.ts';
import type { Vector } from '../values/vector.ts';
import { CenterArc } from './arcs.ts';

interface Ring {
  readonly center: Vector;
  readonly radius: number;
  readonly axis: Vector;
  readonly members: Edge[];
}

/** A stretch of a circle: where it starts, in degrees, and over how many it runs. */
type Span = readonly [start: number, size: number];

/** The edges with arcs of one circle made one where they meet or overlap. Other edges come first. */
export function _joinedArcs(edges: Iterable<Edge>, tolerance: number): Edge[] {
  const others: Edge[] = [];
  const rings: Ring[] = [];
  for (const edge of edges) {
    if (edge.geomType !== 'circle') {
      others.push(edge);
      continue;
    }
    const { arcCenter: center, radius, normal: axis } = edge;
    // Opposite axes match too, as their cross product is also zero, so arcs that run in opposite
    // directions can still join.
    const ring = rings.find(
      (known) =>
        known.center.distanceTo(center) <= tolerance &&
        Math.abs(known.radius - radius) <= tolerance &&
        known.axis.cross(axis).length <= 1e-9,
    );
    if (ring) ring.members.push(edge);
    else rings.push({ center, radius, axis, members: [edge] });
  }
  return [...others, ...rings.flatMap((ring) => joined(ring, tolerance))];
}

function joined({ center, radius, axis, members }: Ring, tolerance: number): Edge[] {
  if (members.length === 1) return members;
  const plane = new Plane(center, members[0]!.start.sub(center), axis);
  // The tolerance as an angle: 0.01 on a radius of 10 is about 0.057 degrees.
  const slack = ((tolerance / radius) * 180) / Math.PI;
  const spans = mergedSpans(
    members.map((member) => spanOf(member, plane)),
    slack,
  );
  if (spans.length === members.length) return members;
  return spans.map(([start, size]) =>
    size >= 360 - slack
      ? CenterArc([0, 0], radius, 0, 360, plane)
      : CenterArc([0, 0], radius, start, size, plane),
  );
}

function spanOf(arc: Edge, plane: Plane): Span {
  if (arc.isClosed) return [0, 360];
  const [start, middle, end] = [arc.start, arc.pointAt(0.5), arc.end].map((point) => {
    const { x, y } = plane.toLocal(point);
    return turned((Math.atan2(y, x) * 180) / Math.PI);
  }) as [number, number, number];
  const size = turned(end - start);
  // Two end points fit two arcs, and the middle tells which. From 90 over 45 to 0, size is 270 but
  // the middle lies at 315, so the arc runs backward and becomes [0, 90].
  const isForward = size === 0 || turned(middle - start) < size;
  return isForward ? [start, size] : [end, turned(start - end)];
}

/** The angle within [0, 360). */
const turned = (angle: number) => ((angle % 360) + 360) % 360;

function mergedSpans(spans: readonly Span[], slack: number): Span[] {
  const merged: Span[] = [];
  for (const [start, size] of spans.toSorted((a, b) => a[0] - b[0] || a[1] - b[1])) {
    const last = merged.at(-1);
    // The order by start makes it enough to look at the last span. [0, 90] and [80, 40] become [0,
    // 120]; the maximum keeps a span that already holds the next one.
    if (last && start <= last[0] + last[1] + slack) {
      merged[merged.length - 1] = [last[0], Math.max(last[1], start + size - last[0])];
    } else {
      merged.push([start, size]);
    }
  }
  const [first] = merged;
  const last = merged.at(-1);
  // Spans may also meet across 0 degrees: [300, 70] reaches 370, so with [0, 30] it becomes [300,
  // 90].
  if (merged.length < 2 || last![0] + last![1] < first![0] + 360 - slack) return merged;
  // The last span may reach past the first one's end.
  const size = Math.max(last![1], first![0] + 360 + first![1] - last![0]);
  return [...merged.slice(1, -1), [last![0], size]];
}

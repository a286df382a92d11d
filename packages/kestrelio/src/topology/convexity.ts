import type { _Body } from './body.ts';
import { ext } from '../kernel/module.ts';
import { Edge } from './edge.ts';
import { Vertex } from './vertex.ts';

/** How two faces meet: "convex" like the edges of a box, "concave" like an inner corner. */
export type Convexity = 'convex' | 'concave' | 'smooth';

// Degrees by which an edge may bend and still count as smooth.
export const SMOOTH = 0.5;

/** The convexity of each edge and of each corner of a sketch; null for anything else. */
export function _convexities(items: readonly unknown[]): (Convexity | null)[] {
  const edges = items.filter((item) => item instanceof Edge);
  const angles = new Map(_outerAngles(edges).map((angle, at) => [edges[at]!, angle]));
  const smooth = edges.filter((edge) => {
    const angle = angles.get(edge)!;
    return angle !== null && _angleKind(angle) === 'smooth';
  });
  // A round that runs out into a crease is smooth along a part of its edge only.
  for (const [at, along] of _outerAnglesAlong(smooth, 5).entries()) {
    const sharpest = along.reduce(
      (most, angle) => (Math.abs(angle - 180) > Math.abs(most - 180) ? angle : most),
      180,
    );
    if (_angleKind(sharpest) !== 'smooth') angles.set(smooth[at]!, sharpest);
  }
  return items.map((item) => {
    if (item instanceof Edge) {
      const angle = angles.get(item)!;
      return angle === null ? item._probedConvexity() : _angleKind(angle);
    }
    if (!(item instanceof Vertex) || !('convexity' in item)) return null;
    return item.convexity as Convexity | null;
  });
}

/** What an angle around the outside makes of an edge. */
export function _angleKind(outerAngle: number): Convexity {
  if (Math.abs(outerAngle - 180) < SMOOTH) return 'smooth';
  return outerAngle > 180 ? 'convex' : 'concave';
}

/** Degrees around the outside at each edge's middle; null where the kernel can't tell. */
export function _outerAngles(edges: readonly Edge[]): (number | null)[] {
  return perBody(edges, (body, items) => ext.edge_angles(body._brep, items), null);
}

/** Degrees around the outside at several places along each edge; none where the kernel can't tell. */
export function _outerAnglesAlong(edges: readonly Edge[], samples: number): (readonly number[])[] {
  return perBody(edges, (body, items) => ext.edge_outer_angles(body._brep, items, samples), []);
}

/** Asks once for all edges of a body. */
function perBody<Answer>(
  edges: readonly Edge[],
  ask: (body: _Body, items: NonNullable<Edge['_e']>[]) => readonly Answer[],
  otherwise: Answer,
): Answer[] {
  const answers = new Map<Edge, Answer>();
  const owned = edges.filter((edge) => edge._owner !== null);
  for (const ofBody of Map.groupBy(owned, (edge) => edge._owner!._h).values()) {
    const found = ask(
      ofBody[0]!._owner!,
      ofBody.map((edge) => edge._e!),
    );
    for (const [at, edge] of ofBody.entries()) answers.set(edge, found[at]!);
  }
  return edges.map((edge) => answers.get(edge) ?? otherwise);
}

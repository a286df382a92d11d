import type { BodyData } from '../bodies/data.ts';
import { adjacencyOf } from '../bodies/items.ts';
import { closestOnCurve } from '../curves/closest.ts';
import { closestOnSurface } from '../surfaces/closest.ts';
import type { Vector } from '../vectors.ts';

/**
 * The extractor gives single precision, which is a hundredth of a micrometre on a small part, but shows in files and
 * measures. So corners take the place of their vertices, and others that of the nearest point of their edge or face,
 * where a formula gives it. `owners` tells for each point the face that it lies on, and another one that it shares, or −1.
 */
export function makeExact(
  points: Float64Array,
  owners: Int32Array,
  vertexPoints: Uint32Array,
  data: BodyData,
): void {
  const corners = new Set(vertexPoints);
  for (const [vertex, { point }] of data.vertices.entries()) {
    if (3 * vertexPoints[vertex]! < points.length) points.set(point, 3 * vertexPoints[vertex]!);
  }
  const { facesOfEdge } = adjacencyOf(data);
  const curvesBetween = Map.groupBy(
    data.edges.flatMap(({ curve }, edge) =>
      curve && curve.kind !== 'bspline' ? [{ curve, faces: facesOfEdge[edge]! }] : [],
    ),
    ({ faces }) => pairKey(faces[0] ?? -1, faces[1] ?? -1),
  );
  for (let index = 0; index < points.length / 3; index += 1) {
    const face = owners[2 * index]!;
    const other = owners[2 * index + 1]!;
    if (face < 0 || corners.has(index)) continue;
    const point: Vector = [points[3 * index]!, points[3 * index + 1]!, points[3 * index + 2]!];
    const { surface } = data.faces[face]!;
    const exact =
      other < 0
        ? 'frame' in surface && closestOnSurface(surface, point).point
        : curvesBetween
            .get(pairKey(face, other))
            ?.map(({ curve }) => closestOnCurve(curve, point))
            .reduce((best, next) => (next.distance < best.distance ? next : best)).point;
    if (exact) points.set(exact, 3 * index);
  }
}

const pairKey = (a: number, b: number) => Math.min(a, b) * 2 ** 26 + Math.max(a, b);

import type { ExactBoundsExtras } from './cad-topology.ts';
import { computeMinMax, type Bounds } from './primitive-checks.ts';
import { createVertexTransform, type VertexTransformOptions } from './vertex-transforms.ts';

/** What the triangles of a part say of its true box, which is given Z up and in millimetres. */
export function exactBoundsExtras(
  bounds: Bounds | undefined,
  axes: VertexTransformOptions,
): Partial<ExactBoundsExtras> {
  if (!bounds) return {};
  const toFile = createVertexTransform(axes);
  const corners = [bounds.min, bounds.max].flatMap(([x = 0, y = 0, z = 0]) => toFile(x, y, z));
  return { qivExactBounds: computeMinMax(corners) };
}

import { Body, createBody } from '../bodies/body.ts';
import { marksByPlace } from '../bodies/descent-by-place.ts';
import type { BrepId, KernelEdge } from '../records.ts';
import type { Kernel } from '../objects.ts';

/** Making one of faces that continue each other. */
export interface SeamCalls {
  /** A new body without the edges, as far as the faces beside them continue each other: each two become one. */
  dissolve_edges(brep: BrepId, edges: readonly KernelEdge[]): BrepId;
}

export function seamCalls({ oc, bodies }: Kernel): SeamCalls {
  return {
    dissolve_edges(id, edges) {
      const body = bodies.get(id);
      const source = body.duplicate(); // joining writes into edges, and copies of a body have theirs in common
      try {
        const { prototype } = source;
        const dissolved = new Set(edges.map(({ index }) => index));
        using unifier = new oc.ShapeUpgrade_UnifySameDomain(prototype.shape, true, true, false);
        for (const [index, { nativeIndex }] of prototype.data.edges.entries()) {
          if (!dissolved.has(index)) {
            unifier.KeepShape(prototype.nativeEdges.FindKey(nativeIndex + 1));
          }
        }
        unifier.Build();
        const joined = createBody(oc, unifier.Shape());
        return bodies.add(new Body(joined.prototype, body.placement, marksByPlace(source, joined)));
      } finally {
        source.release();
      }
    },
  };
}

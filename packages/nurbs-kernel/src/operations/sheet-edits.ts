import type { BrepId, CurveId, KernelEdge, KernelFace } from '../records.ts';
import type { Kernel } from '../objects.ts';
import { invalidInput } from '../runtime/failures.ts';
import { matchEdge } from './match-edge.ts';
import { mergeFaces } from './merge-faces.ts';

/** Edits of sheets whose faces cover their surfaces from side to side. */
export interface SheetEditCalls {
  /**
   * A new body with a border edge, one whole side of its face, along a curve. What lies farther from it than a part of
   * the way across the face stays. The curve stays the caller's.
   */
  match_edge(brep: BrepId, edge: KernelEdge, curve: CurveId, extent: number): BrepId;
  /** A new sheet of one face for two that have one whole side in common. */
  merge_faces(a: KernelFace, b: KernelFace): BrepId;
}

export function sheetEditCalls({ oc, bodies, curves }: Kernel): SheetEditCalls {
  return {
    match_edge(id, edge, curve, extent) {
      if (edge.body !== id) throw invalidInput('the edge belongs to another body');
      return bodies.add(matchEdge(oc, bodies.get(id), edge.index, curves.get(curve), extent));
    },
    merge_faces(a, b) {
      if (a.body !== b.body) throw invalidInput('the faces belong to two bodies');
      return bodies.add(mergeFaces(oc, bodies.get(a.body), a.index, b.index));
    },
  };
}

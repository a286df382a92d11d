import type { EdgeGroup } from '@zorlen/gltf';
import type { TopoDS_Shape } from 'replicad-opencascadejs';
import type { Bindings } from './instance.ts';
import { readNumbers } from './native-memory.ts';
import type { MeshTolerances } from './tessellation.ts';

/** The edges of a shape, in its own frame and in millimetres. */
export interface ShapeEdges {
  /** Flat points, two for each segment. */
  readonly lines: Float32Array;
  /** Count the numbers in `lines`. An edge's id is its place in the list. */
  readonly edgeGroups: readonly EdgeGroup[];
}

/**
 * Gives the edges of a shape as lines. They lie on the mesh that `extractShapeFaces` has left on the shape, so call
 * it first, for the same tolerances. Edges without a face follow their curve.
 */
export function extractShapeEdges(
  oc: Bindings,
  shape: TopoDS_Shape,
  { linearTolerance, angularTolerance }: MeshTolerances,
): ShapeEdges {
  using origin = new oc.TopLoc_Location();
  using unplaced = shape.Located(origin);
  using mesh = oc.ReplicadEdgeMeshExtractor.extract(unplaced, linearTolerance, angularTolerance);
  const lines = readNumbers(oc, Float32Array, mesh.getLinesPtr(), mesh.getLinesSize());
  const groups = readNumbers(oc, Int32Array, mesh.getEdgeGroupsPtr(), mesh.getEdgeGroupsSize());
  const edgeGroups: EdgeGroup[] = [];
  for (let at = 0; at < groups.length; at += 3) {
    const start = groups[at]! * 3; // from points
    const count = groups[at + 1]! * 3;
    // A sphere's poles are edges without a length.
    if (hasLength(lines.subarray(start, start + count))) {
      edgeGroups.push({ start, count, edgeId: edgeGroups.length });
    }
  }
  return { lines, edgeGroups };
}

function hasLength(points: Float32Array): boolean {
  return points.some((value, index) => value !== points[index % 3]);
}

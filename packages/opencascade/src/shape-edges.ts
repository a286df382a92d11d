import type { EdgeGroup } from '@zorlen/gltf';
import type { TopoDS_Shape } from 'replicad-opencascadejs';
import { exploreShapes } from './explore-shapes.ts';
import { hashCodeOf } from './extensions/hash-code.ts';
import type { Bindings } from './instance.ts';
import { readNumbers } from './native-memory.ts';
import { setPerforatedApart } from './perforated-faces.ts';
import { withoutTraces } from './shape-faces.ts';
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
  tolerances: MeshTolerances,
): ShapeEdges {
  using origin = new oc.TopLoc_Location();
  using unplaced = shape.Located(origin);
  return extractPlacedEdges(oc, unplaced, tolerances);
}

/** The same where the shape stands, after `extractPlacedFaces`. */
export function extractPlacedEdges(
  oc: Bindings,
  shape: TopoDS_Shape,
  tolerances: MeshTolerances,
): ShapeEdges {
  // All edges of a face that has no mesh belong to another one, too. Asked for its own, OpenCascade would mesh it.
  const apart = setPerforatedApart(oc, shape);
  if (!apart) return extractFrom(oc, shape, tolerances);
  using others = apart.others;
  const order = new Map<number, number>();
  for (const edge of exploreShapes(oc, shape, 'TopAbs_EDGE')) {
    const id = hashCodeOf(oc, edge);
    if (!order.has(id)) order.set(id, order.size);
  }
  return extractFrom(oc, others, tolerances, order);
}

/** Puts the edges into the order that is given for their hash codes. */
function extractFrom(
  oc: Bindings,
  shape: TopoDS_Shape,
  { linearTolerance, angularTolerance }: MeshTolerances,
  order?: ReadonlyMap<number, number>,
): ShapeEdges {
  using mesh = oc.ReplicadEdgeMeshExtractor.extract(shape, linearTolerance, angularTolerance);
  const lines = withoutTraces(
    readNumbers(oc, Float32Array, mesh.getLinesPtr(), mesh.getLinesSize()),
  );
  const groups = readNumbers(oc, Int32Array, mesh.getEdgeGroupsPtr(), mesh.getEdgeGroupsSize());
  const edges = Array.from({ length: groups.length / 3 }, (_, at) => ({
    start: groups[at * 3]! * 3, // from points
    count: groups[at * 3 + 1]! * 3,
    place: order?.get(groups[at * 3 + 2]!) ?? at,
  }));
  if (order) edges.sort((a, b) => a.place - b.place);
  return {
    lines,
    // A sphere's poles are edges without a length.
    edgeGroups: edges
      .filter(({ start, count }) => hasLength(lines.subarray(start, start + count)))
      .map(({ start, count }, edgeId) => ({ start, count, edgeId })),
  };
}

function hasLength(points: Float32Array): boolean {
  return points.some((value, index) => value !== points[index % 3]);
}

import type { BrepId, KernelEdge, KernelNamespace } from '@zorlen/nurbs-kernel';
import type { Point } from './nurbs-curve.ts';

export interface EdgeTopology {
  readonly vertices: readonly Point[];
  /** The vertices at each edge's start and end. */
  readonly ends: readonly (readonly [start: number, end: number])[];
}

/** Tells between which vertices edges run: in two calls, however many there are. */
export function edgeTopology(
  kernel: Pick<KernelNamespace, 'brep_dump' | 'edge_indices'>,
  {
    brep,
    edges,
    scope,
  }: {
    readonly brep: BrepId;
    readonly edges: readonly KernelEdge[];
    /** "body" also lists the vertices that none of the edges has, and all of them in the body's order. */
    readonly scope: 'body' | 'edges';
  },
): EdgeTopology {
  const dump = kernel.brep_dump(brep, false);
  const numbers = new Map<number, number>();
  const numberOf = (vertex: number) => numbers.getOrInsertComputed(vertex, () => numbers.size);
  if (scope === 'body') for (const vertex of dump.vertices.keys()) numberOf(vertex);
  const ends = kernel.edge_indices(brep, edges).map((index) => {
    const { v0, v1 } = dump.edges[index]!;
    return [numberOf(v0), numberOf(v1)] as const;
  });
  const vertices = [...numbers.keys()].map((vertex): Point => {
    const [x, y, z] = dump.vertices[vertex]!;
    return [x, y, z];
  });
  return { vertices, ends };
}

export interface BoundaryPolylines {
  /** One for each edge of the body, in the kernel's order. Those without length have fewer than two points. */
  readonly polylines: readonly (readonly Point[])[];
  /** The edges where a closed surface meets itself. */
  readonly seams: ReadonlySet<number>;
}

/** Samples all edges of a body. */
export function boundaryPolylines(
  kernel: Pick<KernelNamespace, 'seam_edges' | 'tessellate_boundaries'>,
  brep: BrepId,
  angleToleranceDeg: number,
): BoundaryPolylines {
  const [points, counts] = kernel.tessellate_boundaries(brep, {
    angle_tolerance_deg: angleToleranceDeg,
  });
  let next = 0;
  const takePoint = (): Point => {
    next += 3;
    return [points[next - 3]!, points[next - 2]!, points[next - 1]!];
  };
  return {
    polylines: counts.map((count) => Array.from({ length: count }, takePoint)),
    seams: new Set(kernel.seam_edges(brep)),
  };
}

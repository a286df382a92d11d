import type { BrepId, KernelEdge, KernelNamespace } from '@zorlen/nurbs-kernel';
import type { EdgeLines } from '@zorlen/gltf/shape-scene';
import { boundaryPolylines, edgeTopology } from './edge-topology.ts';
import { fallbackTurn } from './fallback-turn.ts';
import type { Point } from './nurbs-curve.ts';
import type { Tolerances } from './sample-curve.ts';
import { vertexLocator } from './vertex-locator.ts';
import { boundaryAdjacency, weld, type BoundaryAdjacency, type Triangles } from './weld.ts';

/** The triangles of a body, and for each of them its face. */
export interface JoinedMesh extends Triangles {
  readonly vertices: Float64Array;
  readonly triangles: Uint32Array;
  readonly owners: Int32Array;
}

/**
 * The edges of a body as lines on its mesh, so that no line is hidden behind a triangle. Where the mesh doesn't tell
 * an edge's way, the kernel's own points for it are taken. Seams aren't drawn.
 */
export function drawEdges(
  kernel: KernelNamespace,
  brep: BrepId,
  mesh: JoinedMesh,
  tolerances: Tolerances,
): EdgeLines {
  const edges = kernel.brep_edges(brep);
  const seams = new Set(kernel.seam_edges(brep));
  const drawn = edges
    .keys()
    .filter((index) => !seams.has(index))
    .toArray();
  const onMesh = followMesh(
    kernel,
    brep,
    drawn.map((index) => edges[index]!),
    mesh,
  );
  let sampled: readonly (readonly Point[])[] | undefined;
  const sample = (index: number) => {
    sampled ??= boundaryPolylines(kernel, brep, fallbackTurn(tolerances, mesh)).polylines;
    return sampled[index]!;
  };

  const lines: number[] = [];
  const edgeGroups = drawn.flatMap((index, place) => {
    const points = onMesh[place] ?? sample(index);
    if (points.length < 2) return [];
    const start = lines.length;
    for (const [at, point] of points.slice(1).entries()) lines.push(...points[at]!, ...point);
    return [{ start, count: lines.length - start, edgeId: place }];
  });
  return { lines: Float32Array.from(lines), edgeGroups };
}

/** For each edge its points on the mesh, or nothing where the mesh doesn't tell. */
function followMesh(
  kernel: KernelNamespace,
  brep: BrepId,
  edges: readonly KernelEdge[],
  { vertices, triangles, owners }: JoinedMesh,
): (readonly Point[] | undefined)[] {
  const { points, corners } = weld({ vertices, triangles });
  const adjacency = boundaryAdjacency(corners, owners, points.length / 3);
  const topology = edgeTopology(kernel, { brep, edges, scope: 'body' });
  const locate = vertexLocator(topology.vertices, reachOf(kernel, brep));
  const pointAt = (index: number): Point => [
    points[index * 3]!,
    points[index * 3 + 1]!,
    points[index * 3 + 2]!,
  ];
  const vertexAt = new Map(
    adjacency.keys().map((point) => [point, locate(...pointAt(point))] as const),
  );
  const paths = traceBorders(adjacency, (point) => vertexAt.get(point)! >= 0).map((path) => ({
    ends: endsKey(vertexAt.get(path[0]!)!, vertexAt.get(path.at(-1)!)!),
    points: path.map(pointAt),
  }));
  const pathsBetween = Map.groupBy(paths, ({ ends }) => ends);
  const edgesBetween = Map.groupBy(edges.keys(), (index) => endsKey(...topology.ends[index]!));
  return edges.map((edge, index) => {
    const ends = endsKey(...topology.ends[index]!);
    const candidates = pathsBetween.get(ends) ?? [];
    if (candidates.length !== edgesBetween.get(ends)!.length) return undefined;
    if (candidates.length === 1) return candidates[0]!.points;
    const middle = middleOf(kernel, edge); // two arcs can have the same ends
    const distances = candidates.map(({ points }) => distanceTo(points, middle));
    return candidates[distances.indexOf(Math.min(...distances))]!.points;
  });
}

function endsKey(one: number, other: number): string {
  return `${Math.min(one, other)} ${Math.max(one, other)}`;
}

const RELATIVE_REACH = 1e-6; // meshes may hold single precision

function reachOf(kernel: KernelNamespace, brep: BrepId): number {
  const [x0, y0, z0, x1, y1, z1] = kernel.brep_bounding_box(brep, false);
  const farthest = Math.max(...[x0, y0, z0, x1, y1, z1].map(Math.abs));
  return Math.max(farthest, 1e-3) * RELATIVE_REACH;
}

/** The ways along the borders from one vertex to the next, each once. Ways that fork at no vertex are left out. */
function traceBorders(
  adjacency: BoundaryAdjacency,
  isVertex: (point: number) => boolean,
): readonly (readonly number[])[] {
  const isSeen = new Set<string>();
  const paths: number[][] = [];
  for (const start of adjacency.keys().filter(isVertex)) {
    for (const first of adjacency.get(start)!) {
      if (isSeen.has(`${start} ${first}`)) continue;
      const path = [start, first];
      let isForked = false;
      while (!isVertex(path.at(-1)!) && !isForked) {
        const [before, point] = path.slice(-2) as [number, number];
        const next = adjacency.get(point)!.filter((neighbour) => neighbour !== before);
        isForked = next.length !== 1;
        if (!isForked) path.push(next[0]!);
      }
      isSeen.add(`${path.at(-1)} ${path.at(-2)}`); // the same way back
      if (!isForked) paths.push(path);
    }
  }
  return paths;
}

function middleOf(kernel: KernelNamespace, edge: KernelEdge): Point {
  const [from, to] = kernel.edge_parameter_range(edge);
  return kernel.curve_evaluate(kernel.edge_curve(edge), (from + to) / 2);
}

function distanceTo(points: readonly Point[], [x, y, z]: Point): number {
  return Math.min(
    ...points.slice(1).map(([bx, by, bz], at) => {
      const [ax, ay, az] = points[at]!;
      const [dx, dy, dz] = [bx - ax, by - ay, bz - az];
      const square = dx * dx + dy * dy + dz * dz;
      const along = ((x - ax) * dx + (y - ay) * dy + (z - az) * dz) / (square || 1);
      const share = Math.min(1, Math.max(0, along));
      return Math.hypot(ax + share * dx - x, ay + share * dy - y, az + share * dz - z);
    }),
  );
}

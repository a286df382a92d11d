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
    return sampled[index]!.flat();
  };

  const lines: number[] = [];
  const edgeGroups = drawn.flatMap((index, place) => {
    const points = onMesh[place] ?? sample(index);
    if (points.length < 6) return [];
    const start = lines.length;
    for (let at = 3; at < points.length; at += 3) {
      for (let number = at - 3; number < at + 3; number += 1) lines.push(points[number]!);
    }
    return [{ start, count: lines.length - start, edgeId: place }];
  });
  return { lines: Float32Array.from(lines), edgeGroups };
}

/** x, y and z of each point. */
type Polyline = readonly number[];

/** The points of each edge on the mesh, or nothing where the mesh doesn't tell. */
function followMesh(
  kernel: KernelNamespace,
  brep: BrepId,
  edges: readonly KernelEdge[],
  { vertices, triangles, owners }: JoinedMesh,
): (Polyline | undefined)[] {
  const { points, corners } = weld({ vertices, triangles });
  const adjacency = boundaryAdjacency(corners, owners);
  const topology = edgeTopology(kernel, { brep, edges, scope: 'body' });
  const locate = vertexLocator(topology.vertices, reachOf(kernel, brep));
  const vertexAt = new Int32Array(points.length / 3).fill(-1);
  for (const point of adjacency.keys()) {
    vertexAt[point] = locate(points[point * 3]!, points[point * 3 + 1]!, points[point * 3 + 2]!);
  }
  const paths = traceBorders(adjacency, vertexAt).map((path) => ({
    ends: endsKey(vertexAt[path[0]!]!, vertexAt[path.at(-1)!]!),
    polyline: polylineThrough(path, points),
  }));
  const pathsBetween = Map.groupBy(paths, ({ ends }) => ends);
  const edgesBetween = Map.groupBy(edges.keys(), (index) => endsKey(...topology.ends[index]!));
  return edges.map((edge, index) => {
    const ends = endsKey(...topology.ends[index]!);
    const candidates = pathsBetween.get(ends) ?? [];
    if (candidates.length !== edgesBetween.get(ends)!.length) return undefined;
    if (candidates.length === 1) return candidates[0]!.polyline;
    const middle = middleOf(kernel, edge); // two arcs can have the same ends
    const distances = candidates.map(({ polyline }) => distanceTo(polyline, middle));
    return candidates[distances.indexOf(Math.min(...distances))]!.polyline;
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
  /** The vertex of each point, or -1. */
  vertexAt: Int32Array,
): readonly (readonly number[])[] {
  const isSeen = new Set<string>();
  const paths: number[][] = [];
  for (const [start, neighbours] of adjacency) {
    if (vertexAt[start]! < 0) continue;
    for (const first of neighbours) {
      if (isSeen.has(`${start} ${first}`)) continue;
      const path = [start];
      let [before, point, isForked] = [start, first, false];
      while (vertexAt[point]! < 0 && !isForked) {
        const [one, other, ...more] = adjacency.get(point)!;
        isForked = other === undefined || more.length > 0;
        path.push(point);
        [before, point] = [point, one === before ? other! : one!];
      }
      if (isForked) continue;
      path.push(point);
      isSeen.add(`${point} ${before}`); // the same way back
      paths.push(path);
    }
  }
  return paths;
}

function polylineThrough(path: readonly number[], points: readonly number[]): Polyline {
  const polyline: number[] = [];
  for (const point of path) {
    polyline.push(points[point * 3]!, points[point * 3 + 1]!, points[point * 3 + 2]!);
  }
  return polyline;
}

function middleOf(kernel: KernelNamespace, edge: KernelEdge): Point {
  const [from, to] = kernel.edge_parameter_range(edge);
  return kernel.curve_evaluate(kernel.edge_curve(edge), (from + to) / 2);
}

function distanceTo(polyline: Polyline, [x, y, z]: Point): number {
  let least = Infinity;
  for (let at = 3; at < polyline.length; at += 3) {
    const [ax, ay, az, bx, by, bz] = polyline.slice(at - 3, at + 3) as [
      ...[number, number, number],
      ...[number, number, number],
    ];
    const [dx, dy, dz] = [bx - ax, by - ay, bz - az];
    const square = dx * dx + dy * dy + dz * dz;
    const along = ((x - ax) * dx + (y - ay) * dy + (z - az) * dz) / (square || 1);
    const share = Math.min(1, Math.max(0, along));
    const distance = Math.hypot(ax + share * dx - x, ay + share * dy - y, az + share * dz - z);
    least = Math.min(least, distance);
  }
  return least;
}

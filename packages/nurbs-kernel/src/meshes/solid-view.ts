import { extractShapeEdges, type ShapeFaces, toMeshTolerances } from '@zorlen/opencascade';
import { adjacencyOf } from '../bodies/items.ts';
import type { Prototype } from '../bodies/prototype.ts';
import { meshFaces } from './mesh-faces.ts';
import { missedPlaces } from './missed-places.ts';
import type { Fineness } from './tessellate.ts';
import { tipsOf } from './tips.ts';
import { bitsOf, numberPlaces } from './weld.ts';

type ViewFineness = Omit<Fineness, 'maxEdge'>;

const known = new WeakMap<Prototype, ViewFineness & { readonly view: SolidView | null }>();

export interface SolidView {
  /** Faces share no vertices. Groups count corners of triangles. */
  readonly faces: {
    readonly vertices: Float32Array;
    readonly normals: Float32Array;
    readonly triangles: Uint32Array;
    readonly faceGroups: readonly { start: number; count: number; faceId: number }[];
  };
  /** All edges but seams, along the sides of triangles: two points for each line. Groups count numbers in `lines`. */
  readonly edges: {
    readonly lines: Float32Array;
    readonly edgeGroups: readonly { start: number; count: number; edgeId: number }[];
  };
}

/**
 * The solid's faces and edges as OpenCascade meshes them, or null where that isn't good enough to be shown. The last
 * view is kept, since a model is mostly shown again as finely as before.
 */
export function viewSolid(prototype: Prototype, fineness: ViewFineness): SolidView | null {
  const last = known.get(prototype);
  if (last?.chordHeight === fineness.chordHeight && last.angle === fineness.angle) return last.view;
  const view = extractView(prototype, fineness);
  known.set(prototype, { ...fineness, view });
  return view;
}

function extractView(prototype: Prototype, { chordHeight, angle }: ViewFineness): SolidView | null {
  const { oc, shape, data } = prototype;
  if (data.faces.length === 0 || data.faces.some((face) => tipsOf(face, data).length > 0)) {
    return null;
  }
  const tolerances = toMeshTolerances({ linearTolerance: chordHeight, angularTolerance: angle });
  const extracted = meshFaces(prototype, tolerances);
  if (extracted.faceGroups.some(({ count }) => count === 0)) return null;
  if (missedPlaces(data, extracted, chordHeight).size > 0) return null;
  const faces = mergeWithinFaces(extracted);
  const edges = extractShapeEdges(oc, shape, tolerances);
  // Both lists are in the order of the shape's edges, and leave out those without length.
  const isComplete = edges.edgeGroups.length === data.edges.filter(({ curve }) => curve).length;
  if (!isComplete) return null;
  return { faces, edges: withoutSeams(edges, adjacencyOf(data).seams) };
}

function withoutSeams(
  { lines, edgeGroups }: ReturnType<typeof extractShapeEdges>,
  seams: readonly number[],
): SolidView['edges'] {
  const isSeam = new Set(seams);
  const drawn = edgeGroups.filter((_, edge) => !isSeam.has(edge));
  const kept = new Float32Array(drawn.reduce((sum, { count }) => sum + count, 0));
  let next = 0;
  const groups = drawn.map(({ start, count }, edgeId) => {
    kept.set(lines.subarray(start, start + count), next);
    next += count;
    return { start: next - count, count, edgeId };
  });
  return { lines: kept, edgeGroups: groups };
}

/** Faces have several vertices in one place where they meet themselves. They become one, with the mean normal. */
function mergeWithinFaces({
  vertices,
  normals,
  triangles,
  faceGroups,
}: ShapeFaces): SolidView['faces'] {
  const points = new Float32Array(vertices.length);
  const sums = new Float64Array(vertices.length);
  const corners = new Uint32Array(triangles.length);
  let [pointCount, cornerCount] = [0, 0];
  const merged = faceGroups.map(({ start, count }, faceId) => {
    const own = triangles.subarray(start, start + count);
    const first = own.reduce((least, vertex) => Math.min(least, vertex), Infinity);
    const last = own.reduce((most, vertex) => Math.max(most, vertex), -1);
    const places = vertices.subarray(3 * first, 3 * last + 3);
    const { numbers, firsts } = numberPlaces(bitsOf(places));
    for (const [number, place] of firsts.entries()) {
      for (let axis = 0; axis < 3; axis += 1) {
        points[3 * (pointCount + number) + axis] = places[3 * place + axis]!;
      }
    }
    const from = cornerCount;
    for (let at = 0; at < count; at += 3) {
      const [a, b, c] = [0, 1, 2].map((corner) => numbers[own[at + corner]! - first]!);
      if (a === b || b === c || c === a) continue; // as at the poles of a sphere
      for (let corner = 0; corner < 3; corner += 1) {
        const vertex = own[at + corner]!;
        const point = pointCount + numbers[vertex - first]!;
        corners[cornerCount] = point;
        cornerCount += 1;
        for (let axis = 0; axis < 3; axis += 1) {
          sums[3 * point + axis]! += normals[3 * vertex + axis]!;
        }
      }
    }
    pointCount += firsts.length;
    return { start: from, count: cornerCount - from, faceId };
  });
  return {
    vertices: points.slice(0, 3 * pointCount),
    normals: unitsOf(sums.subarray(0, 3 * pointCount)),
    triangles: corners.slice(0, cornerCount),
    faceGroups: merged,
  };
}

function unitsOf(vectors: Float64Array): Float32Array {
  const units = new Float32Array(vectors.length);
  for (let at = 0; at < vectors.length; at += 3) {
    const [x, y, z] = [vectors[at]!, vectors[at + 1]!, vectors[at + 2]!];
    const length = Math.sqrt(x * x + y * y + z * z);
    units[at] = length === 0 ? 0 : x / length;
    units[at + 1] = length === 0 ? 0 : y / length;
    units[at + 2] = length === 0 ? 1 : z / length;
  }
  return units;
}

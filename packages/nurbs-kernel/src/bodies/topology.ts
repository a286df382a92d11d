import type {
  BoxNumbers,
  BrepId,
  CurveId,
  KernelEdge,
  KernelFace,
  KernelItem,
  KernelVertex,
  Point,
  SurfaceId,
  UVDomain,
} from '../records.ts';
import { recordOf } from '../curves/calls.ts';
import type { Kernel } from '../objects.ts';
import { rememberUse } from '../surfaces/nurbs-form.ts';
import type { Range, Surface } from '../surfaces/data.ts';
import { surfaceRecordOf } from '../surfaces/record.ts';
import { smoothAtSeams, splineOver } from '../surfaces/rows.ts';
import { boxOfBody, boxOfFace, toBoxNumbers, uvBoxOf } from './boxes.ts';
import type { BodyData, FaceData, LoopData } from './data.ts';
import type { BrepDump, DumpLoop } from './dump.ts';
import { adjacencyOf, edgeOf, faceOf, vertexOf } from './items.ts';
import { lend } from './lending.ts';
import { tightBoxOfBody, tightBoxOfFace } from './tight-boxes.ts';
import { regionsOf, type Side } from './regions.ts';

/** What a body consists of, and how its items meet. */
export interface TopologyCalls {
  brep_faces(brep: BrepId): readonly KernelFace[];
  brep_edges(brep: BrepId): readonly KernelEdge[];
  brep_vertices(brep: BrepId): readonly KernelVertex[];
  brep_face_count(brep: BrepId): number;
  brep_edge_count(brep: BrepId): number;
  brep_vertex_count(brep: BrepId): number;
  /** The faces' numbers in the body, −1 for faces of other bodies. */
  face_indices(brep: BrepId, faces: readonly KernelFace[]): readonly number[];
  edge_indices(brep: BrepId, edges: readonly KernelEdge[]): readonly number[];
  vertex_indices(brep: BrepId, vertices: readonly KernelVertex[]): readonly number[];
  /** Indices of the edges where a closed surface meets itself, those without length included. */
  seam_edges(brep: BrepId): readonly number[];
  brep_dump(brep: BrepId, geometry: boolean): BrepDump;
  brep_shells(brep: BrepId): readonly ShellRecord[];
  brep_is_manifold_solid(brep: BrepId): boolean;
  /** Loose boxes hold what they stand for, but may reach beyond it. */
  brep_bounding_box(brep: BrepId, tight: boolean): BoxNumbers;
  face_bounding_box(face: KernelFace, tight: boolean): BoxNumbers;

  /** The surface is borrowed: it lives as long as the body. */
  face_surface(face: KernelFace): SurfaceId;
  face_uv_domain(face: KernelFace): UVDomain;
  /** Whether the surface's own normal points out of the body. */
  face_is_natural(face: KernelFace): boolean;
  /** The outer loop first, each with its edges in order and whether they run forward in it. */
  face_boundary_loops(
    face: KernelFace,
  ): readonly (readonly (readonly [edge: KernelEdge, forward: boolean])[])[];
  face_edges(face: KernelFace): readonly KernelEdge[];
  face_vertices(face: KernelFace): readonly KernelVertex[];

  /** The curve is borrowed. An edge of a body runs along it. */
  edge_curve(edge: KernelEdge): CurveId;
  edge_parameter_range(edge: KernelEdge): readonly [number, number];
  edge_vertices(edge: KernelEdge): readonly [start: KernelVertex, end: KernelVertex];
  /** The faces that meet in the edge, each once. */
  edge_faces(edge: KernelEdge): readonly KernelFace[];
  edge_tolerance(edge: KernelEdge): number;
  vertex_point(vertex: KernelVertex): Point;
  vertex_tolerance(vertex: KernelVertex): number;
  vertex_edges(vertex: KernelVertex): readonly KernelEdge[];
}

/** A shell as seen from the space that it bounds: the outside, a cavity, or a cell of material. */
export type ShellRecord =
  | { readonly kind: 'outside'; readonly faces: readonly number[] }
  | { readonly kind: 'void'; readonly faces: readonly number[]; readonly region: number }
  | { readonly kind: 'cell'; readonly faces: readonly number[]; readonly cell: number };

export function topologyCalls(kernel: Kernel): TopologyCalls {
  const { bodies, curves, surfaces } = kernel;
  const dataOf = (id: BrepId) => bodies.get(id).data;
  const itemsOf = (id: BrepId) => bodies.get(id).itemsOf(id);
  const indicesIn = (id: BrepId, items: readonly KernelItem<'face' | 'edge' | 'vertex'>[]) => {
    bodies.get(id);
    return items.map(({ body, index }) => (body === id ? index : -1));
  };
  return {
    brep_faces: (id) => itemsOf(id).faces,
    brep_edges: (id) => itemsOf(id).edges,
    brep_vertices: (id) => itemsOf(id).vertices,
    brep_face_count: (id) => itemsOf(id).faces.length,
    brep_edge_count: (id) => itemsOf(id).edges.length,
    brep_vertex_count: (id) => itemsOf(id).vertices.length,
    face_indices: indicesIn,
    edge_indices: indicesIn,
    vertex_indices: indicesIn,
    seam_edges: (id) => adjacencyOf(dataOf(id)).seams,
    brep_dump: (id, geometry) => dump(dataOf(id), geometry),
    brep_shells: (id) => shellsOf(dataOf(id)),
    brep_is_manifold_solid: (id) => isManifoldSolid(dataOf(id)),
    brep_bounding_box: (id, tight) =>
      toBoxNumbers(tight ? tightBoxOfBody(dataOf(id)) : boxOfBody(dataOf(id))),
    face_bounding_box: ({ body, index }, tight) =>
      toBoxNumbers((tight ? tightBoxOfFace : boxOfFace)(dataOf(body), index)),

    face_surface: ({ body, index }) =>
      lend(bodies.get(body).lentSurfaces, index, surfaces, () => {
        const face = dataOf(body).faces[index]!;
        return rememberUse(face.surface, uvBoxOf(face));
      }),
    face_uv_domain: (face) => domainOf(faceOf(kernel, face)),
    face_is_natural: (face) => faceOf(kernel, face).natural,
    face_boundary_loops({ body, index }) {
      const { edges } = itemsOf(body);
      const { loops } = faceOf(kernel, { kind: 'face', body, index });
      return loops
        .map((loop) => withLength(loop, dataOf(body)))
        .filter((loop) => loop.length > 0)
        .map((loop) => loop.map(({ edge, forward }) => [edges[edge]!, forward] as const));
    },
    face_edges({ body, index }) {
      const { edges } = itemsOf(body);
      const loops = faceOf(kernel, { kind: 'face', body, index }).loops.flat();
      const used = new Set(withLength(loops, dataOf(body)).map(({ edge }) => edge));
      return [...used].map((edge) => edges[edge]!);
    },
    face_vertices({ body, index }) {
      const { edges } = dataOf(body);
      const { vertices } = itemsOf(body);
      const loops = faceOf(kernel, { kind: 'face', body, index }).loops.flat();
      const used = new Set(loops.flatMap(({ edge }) => [edges[edge]!.start, edges[edge]!.end]));
      return [...used].flatMap((vertex) => vertices[vertex] ?? []);
    },

    edge_curve: (edge): CurveId =>
      lend(bodies.get(edge.body).lentCurves, edge.index, curves, () => edgeOf(kernel, edge).curve),
    edge_parameter_range(edge) {
      const { from, to } = edgeOf(kernel, edge).curve;
      return [from, to];
    },
    edge_vertices(edge) {
      const { start, end } = edgeOf(kernel, edge);
      const { vertices } = itemsOf(edge.body);
      return [vertices[start]!, vertices[end]!];
    },
    edge_faces({ body, index }: KernelEdge) {
      const { faces } = itemsOf(body);
      return adjacencyOf(dataOf(body)).facesOfEdge[index]!.map((face) => faces[face]!);
    },
    edge_tolerance: (edge) => edgeOf(kernel, edge).tolerance,
    vertex_point: (vertex) => vertexOf(kernel, vertex).point,
    vertex_tolerance: (vertex) => vertexOf(kernel, vertex).tolerance,
    vertex_edges({ body, index }) {
      const { edges } = itemsOf(body);
      return adjacencyOf(dataOf(body)).edgesOfVertex[index]!.map((edge) => edges[edge]!);
    },
  };
}

function domainOf(face: FaceData): UVDomain {
  const { u, v } = uvBoxOf(face);
  return [
    [u[0], v[0]],
    [u[1], v[1]],
  ];
}

const withLength = (loop: LoopData, { edges }: BodyData): LoopData =>
  loop.filter(({ edge }) => edges[edge]!.curve);

/** Whether each solid has faces of its own, which close up: every edge is used by two of them, or twice by one. */
function isManifoldSolid({ shells, faces, edges }: BodyData): boolean {
  if (shells.length === 0 || shells.some(({ solid }) => solid < 0)) return false;
  const sides = shells.flatMap((shell) => shell.faces.map(({ face }) => face));
  if (new Set(sides).size < sides.length) return false; // cells of a merged body share faces
  return shells.every((shell) => {
    const uses = new Map<number, number>();
    for (const { face } of shell.faces) {
      for (const { edge } of faces[face]!.loops.flat()) {
        if (edges[edge]!.curve) uses.set(edge, (uses.get(edge) ?? 0) + 1);
      }
    }
    return shell.faces.length > 0 && [...uses.values()].every((count) => count % 2 === 0);
  });
}

function shellsOf(data: BodyData): ShellRecord[] {
  const { shells, regions } = regionsOf(data);
  let cell = -1;
  return regions.flatMap((region, index) => {
    if (region.kind === 'cell') cell += 1;
    const number = cell;
    return region.shells.map((shell): ShellRecord => {
      const faces = [...new Set(shells[shell]!.sides.map(({ face }) => face))];
      if (region.kind === 'cell') return { kind: 'cell', faces, cell: number };
      return region.kind === 'void'
        ? { kind: 'void', faces, region: index }
        : { kind: 'outside', faces };
    });
  });
}

function dump(data: BodyData, geometry: boolean): BrepDump {
  const { shells, regions } = regionsOf(data);
  const shellOfSide = new Map<string, number>();
  const keyOf = ({ face, same }: Side) => `${face} ${same}`;
  for (const [shell, { sides }] of shells.entries()) {
    for (const side of sides) shellOfSide.set(keyOf(side), shell);
  }
  const edges = data.edges.flatMap(({ curve, start, end }) =>
    curve
      ? {
          v0: start,
          v1: end,
          interval: [curve.from, curve.to] as const,
          ...(geometry && { curve: recordOf(curve, false) }),
        }
      : [],
  );
  const faces = data.faces.map((face, index) => ({
    // The side that the solid turns to the outside comes first.
    uses: [face.natural, !face.natural].map((same) => ({
      shell: shellOfSide.get(keyOf({ face: index, same })) ?? null,
      same,
      loops: face.loops.map((loop, at) => dumpLoop(loop, data, { outer: at === 0, same })),
    })),
    uv_domain: domainOf(face),
    ...(geometry && { surface: surfaceRecordOf(withinReach(face)) }),
  }));
  return {
    vertices: data.vertices.map(({ point }) => point),
    edges,
    faces,
    shells: shells.map(({ closed }) => ({ closed })),
    regions: regions.map((region) => ({
      infinite: region.kind === 'outside',
      void: region.kind === 'void',
      shells: region.shells,
    })),
  };
}

/**
 * The surface of a face. That under an offset one reaches no further than the face: hollowing makes it longer, and out
 * there the sides of a round one don't quite meet, or meet at a slight angle, so that those of the offset one don't.
 * Other programs take it for open then.
 */
function withinReach(face: FaceData): Surface {
  const { surface } = face;
  if (surface.kind !== 'offset' || surface.basis.kind !== 'bspline') return surface;
  const { basis } = surface;
  const { u, v } = uvBoxOf(face);
  const within = ([from, to]: Range, [low, high]: Range): Range => [
    Math.max(from, low),
    Math.min(to, high),
  ];
  const reached = splineOver(basis, within(u, basis.u), within(v, basis.v));
  return { ...surface, basis: smoothAtSeams(reached) };
}

/** Seen from the other side, a loop runs the other way. */
function dumpLoop(
  loop: LoopData,
  data: BodyData,
  { outer, same }: { readonly outer: boolean; readonly same: boolean },
): DumpLoop {
  const edges = withLength(loop, data).map(
    ({ edge, forward }) => [edge, forward === same] as const,
  );
  const vertex = edges.length === 0 ? data.edges[loop[0]!.edge]!.start : null;
  return { outer, edges: same ? edges : edges.toReversed(), vertex };
}

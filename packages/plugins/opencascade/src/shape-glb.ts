/*
 * Turns the shapes of a model into one GLB file, with a report of its tessellation and warnings.
 * The tolerances are settled once for all entries, then each entry gets a mesh and a scene node
 * made from it. Entries, meshes and nodes have the same order, and the index ties them together. A
 * mesh is in the solid's own frame, so copies can share it while the matrix of each node holds the
 * placement.
 */
import {
  createLineMaterial,
  edgeGroupUnit,
  exactBoundsExtras,
  formatPrimitiveSelector,
  LINES,
  TRIANGLES,
  writeGlb,
  type EdgePrimitiveExtras,
  type GlbSceneNode,
} from '@zorlen/gltf';
import {
  findShapeIssue,
  placementMatrix,
  toMeshTolerances,
  type OpenCascadeInstance,
} from '@zorlen/opencascade';
import type { TessellationReport } from '@zorlen/runtime';
import type { KernelIssue } from '@zorlen/types';
import { kernelId } from './identity.ts';
import { meshShapes, type ShapeMesh, type ShapeMeshOptions } from './shape-meshes.ts';
import { surfaceMaterial } from './surface-material.ts';
import type { OpencascadeHandle, ShapeEntry } from './shapes.ts';
import { resolveOpencascadeTessellation, type ShapesTessellationRequest } from './tessellation.ts';

export interface ShapesGlbOptions extends ShapeMeshOptions {
  readonly request: ShapesTessellationRequest;
}

export interface ShapesGlb {
  readonly content: Uint8Array;
  readonly tessellation: TessellationReport;
  /** Warnings of shapes that show nothing or are broken. */
  readonly issues: readonly KernelIssue[];
}

/** Meshes the shapes as finely as requested, and writes them with their edges as lines that can be picked. */
export function renderShapesTessellated(
  oc: OpenCascadeInstance,
  entries: OpencascadeHandle,
  { request, ...options }: ShapesGlbOptions,
): ShapesGlb {
  // The time is taken after the file is written, so it covers tolerances, meshing and writing, but
  // not the search for issues.
  const start = performance.now();
  const tessellation = resolveOpencascadeTessellation(oc, entries, request);
  const meshes = meshShapes(oc, entries, toMeshTolerances(tessellation), options);
  const nodes = entries.map((entry, index) => shapeNode(entry, index, meshes[index]!, options));
  const content = writeGlb({ nodes });
  // Triangles and vertices count for each entry, also where copies share a mesh: three copies of a
  // box with 12 triangles count as 36.
  return {
    content,
    tessellation: {
      ...tessellation,
      triangles: meshes.reduce((sum, { indices }) => sum + indices.length / 3, 0),
      vertices: meshes.reduce((sum, { positions }) => sum + positions.length / 3, 0),
      elapsed: performance.now() - start,
    },
    issues: entries.flatMap(({ name, shape }, index) => {
      const isEmpty = nodes[index]!.primitives.length === 0;
      const { isClosed, faceCount } = meshes[index]!;
      return findShapeIssue(oc, { kernelId, name, shape }, { isEmpty, isClosed, faceCount }) ?? [];
    }),
  };
}

function shapeNode(
  { shape, name, ...presentation }: ShapeEntry,
  nodeIndex: number,
  { positions, normals, indices, isClosed, bounds, lines, edgeGroups }: ShapeMesh,
  { includeEdges, ...axes }: ShapeMeshOptions,
): GlbSceneNode {
  const surface = {
    mode: TRIANGLES,
    positions,
    normals,
    indices,
    material: surfaceMaterial(presentation, isClosed),
    ...(bounds && includeEdges && { extras: exactBoundsExtras(bounds, axes) }),
  } as const;
  // The selector holds the index of the node, so copies that share their lines can still be told
  // apart.
  const extras: EdgePrimitiveExtras = {
    qivComponentKind: 'line',
    qivComponentSelector: formatPrimitiveSelector(nodeIndex, 'edges'),
    edgeGroups,
    qivEdgeGroupUnit: edgeGroupUnit,
  };
  // A shape without triangles has lines even if no edges were requested. They are drawn then, but
  // carry no data for picking.
  const edges = {
    mode: LINES,
    positions: lines,
    material: createLineMaterial(),
    ...(includeEdges && { extras }),
  } as const;
  return {
    name,
    matrix: placementMatrix(shape, axes),
    primitives: [
      ...(indices.length > 0 ? [surface] : []),
      ...(edgeGroups.length > 0 ? [edges] : []),
    ],
  };
}

import { needsSurfaceCoordinates } from '@zorlen/gltf';
import {
  placeMesh,
  visibleTrianglesOf,
  type EdgeLines,
  type ShapeGeometry,
} from '@zorlen/gltf/shape-scene';
import { resolveOcctTessellation, type OcctTessellationRequest } from '@zorlen/opencascade';
import type { TessellationReport } from '@zorlen/runtime';
import { checkAbort } from '@zorlen/runtime/kernel-services';
import type { EdgeMesh, ShapeIdentity, ShapeMesh } from '../handle.ts';
import type { ReplicadMeshMemo } from '../reuse/mesh-memo.ts';
import type { SolidConfig } from '../shapes.ts';
import {
  detectInstancingGroups,
  type InstancingGroup,
  type MeshableInstance,
} from './instancing.ts';
import { meshPrototype, meshShape, withExactBounds, withSpan, type MeshRequest } from './meshes.ts';

export interface SolidsRequest extends Omit<MeshRequest, 'tessellation'> {
  readonly request: Omit<OcctTessellationRequest, 'measureDiagonal'>;
  readonly meshMemo: ReplicadMeshMemo;
}

interface MemoisedRequest extends MeshRequest {
  readonly meshMemo: ReplicadMeshMemo;
}

/** Gives one geometry for each shape, in their order. A solid is meshed once, however many copies of it there are. */
export function renderTessellated(
  configs: readonly SolidConfig[],
  { request, ...options }: SolidsRequest,
): { readonly geometries: readonly ShapeGeometry[]; readonly tessellation: TessellationReport } {
  const start = performance.now();
  const tessellation = resolveOcctTessellation({
    ...request,
    measureDiagonal: () => options.meshMemo.diagonal(configs.map(({ shape }) => shape)),
  });
  const meshRequest = { ...options, tessellation };
  // OpenCascade never ends meshing a solid that was extruded by 0.
  const solids = configs.filter(({ shape }) => options.meshMemo.boxOf(shape));
  const { groups, others } = detectInstancingGroups(solids, options.meshMemo, meshRequest);
  const meshes = new Map([
    ...groups.flatMap((group) => renderPrototypeGroup(group, meshRequest)),
    ...others.map((instance) => [instance.config, renderMesh(instance, meshRequest)] as const),
  ]);
  const geometries = configs.map((config) => toGeometry(config, meshes.get(config) ?? emptyMesh));
  const sumOf = (count: (mesh: ShapeMesh) => number) =>
    geometries.reduce((sum, geometry) => sum + count(geometry), 0);
  return {
    geometries,
    tessellation: {
      ...tessellation,
      triangles: sumOf(({ faces }) => faces.triangles.length / 3),
      vertices: sumOf(({ faces }) => faces.vertices.length / 3),
      elapsed: performance.now() - start,
    },
  };
}

const emptyMesh: ShapeMesh = {
  faces: {
    vertices: new Float32Array(),
    normals: new Float32Array(),
    triangles: new Uint32Array(),
    faceGroups: [],
  },
};

function toGeometry(
  { name, material, color, opacity, metalness, roughness }: SolidConfig,
  { faces, bounds, edges }: ShapeMesh,
): ShapeGeometry {
  return {
    name,
    ...(material && { material }),
    ...(color !== undefined && { color }),
    ...(opacity !== undefined && { opacity }),
    ...(metalness !== undefined && { metalness }),
    ...(roughness !== undefined && { roughness }),
    faces,
    ...(bounds && { bounds }),
    ...(edges && { edges: toEdgeLines(edges) }),
  };
}

/** Numbers the edges in their order, and counts the numbers of their lines instead of the points. */
function toEdgeLines({ lines, edgeGroups }: EdgeMesh): EdgeLines {
  return {
    lines,
    edgeGroups: edgeGroups.map(({ start, count }, edgeId) => ({
      start: start * 3,
      count: count * 3,
      edgeId,
    })),
  };
}

/** Meshes a shape by itself, unless its mesh is known. */
function renderMesh(instance: MeshableInstance, request: MemoisedRequest): ShapeMesh {
  const { info, config } = instance;
  const key = meshMemoKey('flat', [instance], request);
  return recall(info, key, request, () => [meshShape(config, request)])[0]!;
}

/**
 * Gives the mesh of each copy of a solid. Where only their places have changed, they are placed anew, but the solid is
 * not meshed again.
 */
function renderPrototypeGroup(
  group: InstancingGroup,
  request: MemoisedRequest,
): (readonly [SolidConfig, ShapeMesh])[] {
  const {
    prototype: { info },
    instances,
  } = group;
  const meshes = recall(info, meshMemoKey('group', instances, request), request, () => {
    const key = meshMemoKey('prototype', instances, request);
    const [prototype] = recall(info, key, request, () => [meshPrototype(group, request)]);
    return expandPrototypeGroup(group, prototype!, request);
  });
  return instances.map(({ config }, index) => [config, meshes[index]!]);
}

function expandPrototypeGroup(
  { prototype: { info }, instances }: InstancingGroup,
  prototype: ShapeMesh,
  { tracer, openCascade }: MeshRequest,
): ShapeMesh[] {
  const { faces, edges } = prototype;
  visibleTrianglesOf(faces); // finds out here what all copies share: far from the origin, small triangles vanish
  const attributes = {
    partnerKey: info.partnerKey,
    instanceCount: instances.length,
    vertexCount: faces.vertices.length / 3,
    triangleCount: faces.triangles.length / 3,
    linePointCount: (edges?.lines.length ?? 0) / 3,
  };
  return withSpan(tracer, 'replicad.tessellation-instancing.expand', attributes, () =>
    instances.map(({ info, config }) => {
      checkAbort();
      const { locationMatrix: placement, determinant } = info;
      const placed = placeMesh(prototype, { placement, determinant });
      // Turned copies have boxes of their own, which would take long for a thousand of them.
      const isAlone = instances.length === 1 && prototype.bounds && !placed.bounds;
      return isAlone ? withExactBounds(openCascade, config.shape.wrapped, placed) : placed;
    }),
  );
}

/** Gives the meshes of the last render that wanted the same, or makes them. */
function recall(
  info: ShapeIdentity,
  key: string,
  { meshMemo, collectBrepEdges }: MemoisedRequest,
  make: () => readonly ShapeMesh[],
): readonly ShapeMesh[] {
  const kept = meshMemo.lookup(info, key, ({ edges }) => !collectBrepEdges || edges !== undefined);
  if (kept) return kept;
  const meshes = make();
  meshMemo.store(info, key, meshes);
  return meshes;
}

/** Names all that the meshes of one solid depend on. */
function meshMemoKey(
  mode: 'flat' | 'group' | 'prototype',
  instances: readonly MeshableInstance[],
  { tessellation: { linearTolerance, angularTolerance } }: MeshRequest,
): string {
  const hasCoordinates = instances.some(({ config }) => needsSurfaceCoordinates(config.material));
  const { orientation } = instances[0]!.info;
  const places = mode === 'prototype' ? [] : instances.map(({ info }) => info.locationMatrix);
  return [mode, linearTolerance, angularTolerance, orientation, hasCoordinates, ...places].join(
    ';',
  );
}

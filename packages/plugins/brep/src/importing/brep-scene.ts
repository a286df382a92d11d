import {
  cadMaterialDefaults,
  createLineMaterial,
  createSurfaceMaterial,
  edgeGroupUnit,
  faceGroupUnit,
  formatComponentId,
  formatNamedComponentId,
  formatNodeSelector,
  formatPrimitiveSelector,
  formatShapeName,
  isClosedTriangleMesh,
  LINES,
  transformNormalArray,
  transformVertexArray,
  TRIANGLES,
  uniqueComponentId,
  uniqueShapeName,
  withCadTopology,
  type CadTopologyComponent,
  type GlbScene,
  type GlbSceneNode,
  type GlbScenePrimitive,
  type LinearColor,
  type UsedNames,
  type VertexTransformOptions,
} from '@zorlen/gltf';
import { usableNameOf } from '@zorlen/opencascade/step-text';
import { kernelId } from '../identity.ts';
import { findFaceBorders } from './face-borders.ts';
import type { OcctMesh, OcctModel, OcctNode } from './load-occt-backend.ts';

export interface BrepSceneOptions extends VertexTransformOptions {
  readonly includeEdges: boolean;
  /** Tells which parts, faces and edges the triangles and lines belong to. */
  readonly includeTopology: boolean;
}

/** The importer's meshes as nodes of a glTF scene. */
export function createBrepScene(
  { root, meshes }: Extract<OcctModel, { success: true }>,
  options: BrepSceneOptions,
): GlbScene {
  const usedNames: UsedNames = new Map();
  const usedIds: UsedNames = new Map();
  const parts = partsBelow(root).flatMap(({ title, mesh }, index) => {
    const shape = meshes[mesh];
    if (!shape || shape.index.array.length === 0) return [];
    const name = uniqueShapeName(
      usableNameOf(shape.name) ?? title ?? formatShapeName(index),
      usedNames,
    );
    return [{ name, shape }];
  });
  const described = parts.map((part, index) => describePart(part, index, usedIds, options));
  const scene = { nodes: described.map(({ node }) => node) };
  if (!options.includeTopology || described.length === 0) return scene;
  const components = described.map(({ component }) => component);
  return withCadTopology(scene, { schemaVersion: 1, components });
}

interface PlacedMesh {
  /** The name of the assembly's node that has the mesh. */
  readonly title: string | undefined;
  readonly mesh: number;
}

function partsBelow({ name, meshes, children }: OcctNode, titleAbove?: string): PlacedMesh[] {
  const title = usableNameOf(name) ?? titleAbove;
  return [
    ...meshes.map((mesh) => ({ title, mesh })),
    ...children.flatMap((child) => partsBelow(child, title)),
  ];
}

function describePart(
  { name, shape }: { readonly name: string; readonly shape: OcctMesh },
  nodeIndex: number,
  usedIds: UsedNames,
  { includeEdges, includeTopology, ...axes }: BrepSceneOptions,
): { readonly node: GlbSceneNode; readonly component: CadTopologyComponent } {
  const id = uniqueComponentId(
    formatNamedComponentId(name, nodeIndex) ?? formatComponentId(nodeIndex),
    usedIds,
  );
  const faceGroups = shape.brep_faces.map(({ first, last }, faceId) => ({
    start: first * 3,
    count: (last - first + 1) * 3,
    faceId,
  }));
  const surface = surfaceOf(shape, axes);
  const { lines, edgeGroups } = includeEdges
    ? findFaceBorders(surface.positions, surface.indices!, facesOfTriangles(shape))
    : { lines: new Float32Array(), edgeGroups: [] };
  const selector = formatNodeSelector(nodeIndex);
  const tag = includeTopology ? { qivComponentId: id } : {};
  const primitives: GlbScenePrimitive[] = [
    {
      ...surface,
      ...(includeTopology && {
        extras: {
          ...tag,
          qivComponentKind: 'body',
          qivComponentSelector: formatPrimitiveSelector(nodeIndex, 'surface'),
          faceGroups,
          qivFaceGroupUnit: faceGroupUnit,
        },
      }),
    },
  ];
  if (edgeGroups.length > 0) {
    const extras = {
      ...tag,
      qivComponentKind: 'line',
      qivComponentSelector: formatPrimitiveSelector(nodeIndex, 'edges'),
      edgeGroups,
      qivEdgeGroupUnit: edgeGroupUnit,
    };
    primitives.push({ mode: LINES, positions: lines, material: createLineMaterial(), extras });
  }
  return {
    node: {
      name,
      primitives,
      ...(includeTopology && {
        extras: { ...tag, qivComponentKind: 'part', qivComponentSelector: selector },
      }),
    },
    component: {
      id,
      name,
      kind: 'part',
      selector,
      nodeIndex,
      faceGroups,
      edgeGroups,
      sourceRefs: { kernelId, faceGroupUnit, edgeGroupUnit },
      capabilities: { hasPreciseTopology: true },
    },
  };
}

function surfaceOf(
  { attributes, index, color, brep_faces: faces }: OcctMesh,
  axes: VertexTransformOptions,
): GlbScenePrimitive {
  const positions = transformVertexArray(attributes.position.array, axes);
  const indices = Uint32Array.from(index.array);
  const isClosed = isClosedTriangleMesh([{ positions, indices }]);
  const hasColoredFaces = faces.some((face) => face.color);
  const own: LinearColor | undefined = color && [...color, 1];
  return {
    mode: TRIANGLES,
    positions,
    indices,
    ...(attributes.normal && { normals: transformNormalArray(attributes.normal.array, axes) }),
    ...(hasColoredFaces && { colors: colorsOfVertices(positions.length, indices, faces, own) }),
    material: createSurfaceMaterial({ color: hasColoredFaces ? [1, 1, 1, 1] : own, isClosed }),
  };
}

/** Faces share no vertices, so each vertex has its face's colour. */
function colorsOfVertices(
  length: number,
  indices: Uint32Array,
  faces: OcctMesh['brep_faces'],
  own: LinearColor = cadMaterialDefaults.baseColorFactor,
): Float32Array {
  const colors = new Float32Array(length);
  for (const { first, last, color } of faces) {
    const [red, green, blue] = color ?? own;
    for (const vertex of indices.subarray(first * 3, (last + 1) * 3)) {
      colors.set([red, green, blue], vertex * 3);
    }
  }
  return colors;
}

function facesOfTriangles({ index, brep_faces: faces }: OcctMesh): Uint32Array {
  const faceOf = new Uint32Array(index.array.length / 3);
  for (const [face, { first, last }] of faces.entries()) faceOf.fill(face, first, last + 1);
  return faceOf;
}

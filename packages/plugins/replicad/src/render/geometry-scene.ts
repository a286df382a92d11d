/*
 * Builds a glTF scene in which each geometry becomes one node, with a primitive for its surface
 * and one for its edges. Every part that has something to show also yields a component, which
 * describes its faces and edges. From the components come the names that the mechanism refers to,
 * and, if topology is wanted, the data attached to the scene. The index of a geometry ties its
 * node, its selectors and its component together.
 */
import {
  createLineMaterial,
  edgeGroupUnit,
  faceGroupUnit,
  formatComponentId,
  formatNamedComponentId,
  formatNodeSelector,
  formatPrimitiveSelector,
  LINES,
  transformVertexArray,
  uniqueComponentId,
  withCadTopology,
  type CadTopologyComponent,
  type EdgeGroup,
  type GlbScene,
  type GlbSceneNode,
  type GlbScenePrimitive,
  type UsedNames,
  type VertexTransformOptions,
} from '@zorlen/gltf';
import { checkAbort } from '@zorlen/runtime/kernel-services';
import type { KernelIssue } from '@zorlen/types';
import type { EdgeMesh, ReplicadGeometry } from '../handle.ts';
import { kernelId } from '../identity.ts';
import { convertMechanism } from '../interfaces/mechanism.ts';
import { createSurfacePrimitive } from './surface-primitive.ts';
import { visibleTrianglesOf } from './visible-triangles.ts';

export interface SceneOptions extends VertexTransformOptions {
  readonly includeEdges: boolean;
  /** Tells which parts and faces the triangles and lines belong to. */
  readonly includeTopology: boolean;
  /** How the shapes move, which is told with the parts. */
  readonly mechanism: unknown;
  /** Takes what is wrong with the mechanism. */
  onIssues(issues: readonly KernelIssue[]): void;
}

/** The shapes as nodes of a glTF scene, in their order. */
export function createGeometryScene(
  geometries: readonly ReplicadGeometry[],
  options: SceneOptions,
): GlbScene {
  // Shared by all parts, so that an id taken by one is known when the next asks for its own.
  const usedIds: UsedNames = new Map();
  const parts = geometries.map((geometry, index) => createPart(geometry, index, usedIds, options));
  const scene = { nodes: parts.map(({ node }) => node), checkpoint: checkAbort };
  const components = parts.flatMap(({ component }) => component ?? []);
  // Where no part has triangles or lines, the mechanism isn't converted either.
  if (components.length === 0) return scene;
  // Views that don't tell of the parts still tell what is wrong with the mechanism.
  const mechanism = convertMechanism({
    value: options.mechanism,
    componentIds: new Map(components.map(({ name, id }) => [name, id])),
    transformOptions: options,
    onIssues: options.onIssues,
  });
  if (!options.includeTopology) return scene;
  return withCadTopology(scene, { schemaVersion: 1, components, ...(mechanism && { mechanism }) });
}

function createPart(
  geometry: ReplicadGeometry,
  nodeIndex: number,
  usedIds: UsedNames,
  { includeEdges, includeTopology, ...axes }: SceneOptions,
): { readonly node: GlbSceneNode; readonly component?: CadTopologyComponent } {
  const { name, faces, edges } = geometry;
  const { indices, faceGroups } = visibleTrianglesOf(faces);
  const hasSurface = indices.length > 0;
  // Lines are also kept unasked where there are no triangles, since a shape made of edges alone
  // would otherwise vanish.
  const lines = edges && (includeEdges || !hasSurface) ? edges.lines : [];
  const edgeGroups = lines.length > 0 ? toScalarGroups(edges!) : [];
  // The empty node keeps its place in the list. Without it, the nodes after it would move up, and
  // their selectors and "nodeIndex" would point at the wrong ones.
  if (!hasSurface && edgeGroups.length === 0) return { node: { name, primitives: [] } };

  // A name that gives no id is replaced by one made from the number of the node.
  const id = uniqueComponentId(
    formatNamedComponentId(name, nodeIndex) ?? formatComponentId(nodeIndex),
    usedIds,
  );
  const tag = includeTopology ? { qivComponentId: id } : {};
  // This is false without triangles, as the overlay is without lines, and the filter below takes
  // such values out of the primitives.
  const surface = hasSurface && {
    ...createSurfacePrimitive(geometry, axes),
    ...(includeTopology && {
      extras: {
        ...tag,
        qivComponentKind: 'body',
        qivComponentSelector: formatPrimitiveSelector(nodeIndex, 'surface'),
        faceGroups,
        qivFaceGroupUnit: faceGroupUnit,
      },
    }),
  };
  // Lines that are there only for want of a surface, in a view without topology, go without
  // extras.
  const overlay = edgeGroups.length > 0 && {
    mode: LINES,
    positions: transformVertexArray(lines, axes),
    material: createLineMaterial(),
    ...((includeEdges || includeTopology) && {
      extras: {
        ...tag,
        qivComponentKind: 'line',
        qivComponentSelector: formatPrimitiveSelector(nodeIndex, 'edges'),
        edgeGroups,
        qivEdgeGroupUnit: edgeGroupUnit,
      },
    }),
  };
  const selector = formatNodeSelector(nodeIndex);
  return {
    node: {
      name,
      primitives: [surface, overlay].filter(
        (primitive) => primitive !== false,
      ) as GlbScenePrimitive[],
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

/** Numbers the edges in their order, and counts the numbers of their lines instead of the points. */
function toScalarGroups({ edgeGroups }: EdgeMesh): readonly EdgeGroup[] {
  // Each point has three numbers, x, y and z: a group that starts at point 2 and has 4 points
  // starts at number 6 and has 12.
  return edgeGroups.map(({ start, count }, edgeId) => ({
    start: start * 3,
    count: count * 3,
    edgeId,
  }));
}

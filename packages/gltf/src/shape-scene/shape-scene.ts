import type { KernelIssue } from '@zorlen/types';
import {
  edgeGroupUnit,
  faceGroupUnit,
  type CadComponentCapabilities,
  type CadTopologyComponent,
  type CircleExtras,
} from '../cad-topology.ts';
import {
  formatComponentId,
  formatNamedComponentId,
  formatNodeSelector,
  formatPrimitiveSelector,
  uniqueComponentId,
} from '../component-ids.ts';
import { exactBoundsExtras } from '../exact-bounds-extras.ts';
import { LINES, type GlbScene, type GlbSceneNode, type GlbScenePrimitive } from '../glb-scene.ts';
import { createLineMaterial, type LinearColor } from '../material-defaults.ts';
import { withCadTopology } from '../topology-extension.ts';
import type { UsedNames } from '../used-names.ts';
import {
  createVertexTransform,
  transformVertexArray,
  type VertexTransformOptions,
} from '../vertex-transforms.ts';
import { convertMechanism } from './mechanism.ts';
import type { ShapeAppearance, ShapeGeometry } from './shape-geometry.ts';
import { createSurfacePrimitive, linearColorOf } from './surface-primitive.ts';
import { visibleTrianglesOf } from './visible-triangles.ts';

export interface ShapeSceneOptions extends VertexTransformOptions {
  readonly kernelId: string;
  readonly includeEdges: boolean;
  /** Tells which parts and faces the triangles and lines belong to. */
  readonly includeTopology: boolean;
  /** What each part can be exported as, if the kernel tells it. */
  readonly partExports?: CadComponentCapabilities['exports'];
  /** How the shapes move, which is told with the parts. */
  readonly mechanism: unknown;
  /** Takes what is wrong with the mechanism. */
  onIssues(issues: readonly KernelIssue[]): void;
  /** Ends the work by a throw when nobody wants the scene any more. */
  checkpoint(): void;
}

/** The shapes as nodes of a glTF scene, in their order. The nodes of their groups come last. */
export function createShapeScene(
  geometries: readonly ShapeGeometry[],
  options: ShapeSceneOptions,
): GlbScene {
  const usedIds: UsedNames = new Map();
  const parts = geometries.map((geometry, index) => createPart(geometry, index, usedIds, options));
  const nodes = parts.map(({ node }) => node);
  const scene = { ...withGroups(nodes, geometries), checkpoint: options.checkpoint };
  const components = parts.flatMap(({ component }) => component ?? []);
  if (components.length === 0) return scene;
  // Views that don't tell of the parts still tell what is wrong with the mechanism.
  const mechanism = convertMechanism({
    kernelId: options.kernelId,
    value: options.mechanism,
    componentIds: new Map(components.map(({ name, id }) => [name, id])),
    transformOptions: options,
    onIssues: options.onIssues,
  });
  if (!options.includeTopology) return scene;
  return withCadTopology(scene, { schemaVersion: 1, components, ...(mechanism && { mechanism }) });
}

/** Puts the shapes of each group below a node, which stands where the first of them would. */
function withGroups(
  nodes: readonly GlbSceneNode[],
  geometries: readonly ShapeGeometry[],
): Pick<GlbScene, 'nodes' | 'roots'> {
  const members = Map.groupBy(geometries.keys(), (index) => geometries[index]!.group);
  const groups = [...members].flatMap(([name, children]) =>
    name === undefined ? [] : { name, children, primitives: [] },
  );
  if (groups.length === 0) return { nodes };
  const roots = geometries.flatMap(({ group }, index) => {
    if (group === undefined) return index;
    const place = groups.findIndex(({ children }) => children[0] === index);
    return place < 0 ? [] : nodes.length + place;
  });
  return { nodes: [...nodes, ...groups], roots };
}

function circleExtras(
  circles: readonly (readonly number[])[],
  axes: VertexTransformOptions,
): CircleExtras {
  const toFile = createVertexTransform(axes);
  return {
    qivCircles: circles.map(([x = 0, y = 0, z = 0, ...on]) => [
      ...toFile(x, y, z),
      ...toFile(on[0]!, on[1]!, on[2]!),
    ]),
  };
}

function createPart(
  geometry: ShapeGeometry,
  nodeIndex: number,
  usedIds: UsedNames,
  { kernelId, includeEdges, includeTopology, partExports, ...axes }: ShapeSceneOptions,
): { readonly node: GlbSceneNode; readonly component?: CadTopologyComponent } {
  const { name, faces, bounds, edges, circles = [] } = geometry;
  const { indices, faceGroups } = visibleTrianglesOf(faces);
  const hasSurface = indices.length > 0;
  const lines = edges && (includeEdges || !hasSurface) ? edges.lines : [];
  const edgeGroups = lines.length > 0 ? edges!.edgeGroups : [];
  if (!hasSurface && edgeGroups.length === 0) return { node: { name, primitives: [] } };

  const id = uniqueComponentId(
    formatNamedComponentId(name, nodeIndex) ?? formatComponentId(nodeIndex),
    usedIds,
  );
  const tag = includeTopology ? { qivComponentId: id } : {};
  const surfaceExtras = {
    ...(includeTopology && {
      ...tag,
      qivComponentKind: 'body',
      qivComponentSelector: formatPrimitiveSelector(nodeIndex, 'surface'),
      faceGroups,
      qivFaceGroupUnit: faceGroupUnit,
      ...exactBoundsExtras(bounds, axes),
    }),
    ...(circles.length > 0 && circleExtras(circles, axes)),
  };
  const surface = hasSurface && {
    ...createSurfacePrimitive(geometry, axes),
    ...(Object.keys(surfaceExtras).length > 0 && { extras: surfaceExtras }),
  };
  const overlay = edgeGroups.length > 0 && {
    mode: LINES,
    positions: transformVertexArray(lines, axes),
    material: createLineMaterial(hasSurface ? undefined : ownColorOf(geometry)),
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
      edgeGroups: edges?.edgeGroups ?? [],
      sourceRefs: { kernelId, faceGroupUnit, edgeGroupUnit },
      capabilities: {
        ...(partExports && { exports: partExports }),
        hasPreciseTopology: true,
      },
    },
  };
}

/** By its colour, a laser tells a line to engrave from one to cut. Without one, lines are black, as edges are. */
function ownColorOf({ material, ...appearance }: ShapeAppearance): LinearColor | undefined {
  if (material) return material.pbrMetallicRoughness?.baseColorFactor as LinearColor | undefined;
  return appearance.color ? linearColorOf(appearance) : undefined;
}

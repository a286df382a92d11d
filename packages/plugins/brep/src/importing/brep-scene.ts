/*
 * Builds a glTF scene from the meshes that OpenCascade's importer gives. The tree of the assembly
 * is flattened to a list of named parts, each distinct mesh is drawn once, and every copy is put
 * in its place and described as a node with a surface and, if asked for, lines. The same pass
 * yields the component of each part, so that nodes and topology agree in their order, ids and
 * selectors.
 */
import {
  cadMaterialDefaults,
  createLineMaterial,
  createSurfaceMaterial,
  edgeGroupUnit,
  exactBoundsExtras,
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
  type Bounds,
  type CadTopologyComponent,
  type GlbScene,
  type GlbSceneNode,
  type GlbScenePrimitive,
  type LinearColor,
  type UsedNames,
  type VertexTransformOptions,
} from '@zorlen/gltf';
import { placeMesh, type EdgeLines, type FaceMesh } from '@zorlen/gltf/shape-scene';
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
  // This index counts the parts before empty ones are dropped, so a part named by number may skip
  // some.
  const parts = partsBelow(root).flatMap(({ title, mesh }, index) => {
    const shape = meshes[mesh];
    // A mesh that doesn't exist or has no triangles makes no node.
    if (!shape || shape.index.array.length === 0) return [];
    const name = uniqueShapeName(
      usableNameOf(shape.name) ?? title ?? formatShapeName(index),
      usedNames,
    );
    return [{ name, shape }];
  });
  const known: KnownMeshes = new Map();
  // Here the index counts only the parts that are left. It equals the node's position in the
  // scene, which the selectors and `nodeIndex` rely on.
  const described = parts.map(({ name, shape }, index) => {
    // Copies of a part are recognised by sharing the very same `index` object, not by equal
    // contents. The drawn mesh therefore stays without placement, and each copy is placed
    // afterwards.
    const mesh = known.getOrInsertComputed(shape.index, () => drawMesh(shape, options));
    const { placement } = shape;
    const placed = placement ? placeMesh(mesh, { placement }) : mesh;
    return describePart({ name, shape, mesh: placed }, index, usedIds, options);
  });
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
  // A node without a usable name passes on the nearest one above it, so its meshes are still
  // called after their assembly.
  const title = usableNameOf(name) ?? titleAbove;
  return [
    ...meshes.map((mesh) => ({ title, mesh })),
    ...children.flatMap((child) => partsBelow(child, title)),
  ];
}

/** What the copies of a part have in common. */
interface DrawnMesh {
  readonly faces: FaceMesh;
  readonly bounds: Bounds | undefined;
  readonly edges: EdgeLines;
  readonly isClosed: boolean;
}

/**
 * Keyed by object identity, as a `Map` compares objects.
 */
type KnownMeshes = Map<OcctMesh['index'], DrawnMesh>;

function drawMesh(shape: OcctMesh, { includeEdges }: BrepSceneOptions): DrawnMesh {
  const { attributes, index, brep_faces: faces, bounds } = shape;
  const vertices = Float32Array.from(attributes.position.array);
  const triangles = Uint32Array.from(index.array);
  // Triangles become positions in the index array, three for each. A face with `first` 2 and
  // `last` 4 starts at 6 and counts 9; one without triangles counts 0 but keeps its group, so that
  // `faceId` stays its place in `brep_faces`.
  const faceGroups = faces.map(({ first, last }, faceId) => ({
    start: first * 3,
    count: (last - first + 1) * 3,
    faceId,
  }));
  return {
    faces: {
      vertices,
      normals: Float32Array.from(attributes.normal?.array ?? []),
      triangles,
      faceGroups,
    },
    bounds,
    edges: includeEdges
      ? findFaceBorders(vertices, triangles, facesOfTriangles(shape))
      : { lines: new Float32Array(), edgeGroups: [] },
    isClosed: isClosedTriangleMesh([{ positions: vertices, indices: triangles }]),
  };
}

interface DrawnPart {
  readonly name: string;
  readonly shape: OcctMesh;
  /** In the part's place. */
  readonly mesh: DrawnMesh;
}

function describePart(
  { name, shape, mesh }: DrawnPart,
  nodeIndex: number,
  usedIds: UsedNames,
  { includeTopology, ...axes }: BrepSceneOptions,
): { readonly node: GlbSceneNode; readonly component: CadTopologyComponent } {
  // Names may be unfit for an id, in which case the number of the node serves. `usedIds` is shared
  // by all parts, which keeps ids distinct.
  const id = uniqueComponentId(
    formatNamedComponentId(name, nodeIndex) ?? formatComponentId(nodeIndex),
    usedIds,
  );
  const {
    faces: { faceGroups },
    bounds,
    edges: { lines, edgeGroups },
  } = mesh;
  const selector = formatNodeSelector(nodeIndex);
  // Empty without topology, so that spreading it adds nothing.
  const tag = includeTopology ? { qivComponentId: id } : {};
  const primitives: GlbScenePrimitive[] = [
    {
      ...surfaceOf(shape, mesh, axes),
      ...(includeTopology && {
        extras: {
          ...tag,
          qivComponentKind: 'body',
          qivComponentSelector: formatPrimitiveSelector(nodeIndex, 'surface'),
          faceGroups,
          qivFaceGroupUnit: faceGroupUnit,
          ...exactBoundsExtras(bounds, axes),
        },
      }),
    },
  ];
  // Also skips the lines when edges weren't asked for, as `drawMesh` then gives no groups.
  if (edgeGroups.length > 0) {
    const extras = {
      ...tag,
      qivComponentKind: 'line',
      qivComponentSelector: formatPrimitiveSelector(nodeIndex, 'edges'),
      edgeGroups,
      qivEdgeGroupUnit: edgeGroupUnit,
    };
    primitives.push({
      mode: LINES,
      positions: transformVertexArray(lines, axes),
      material: createLineMaterial(),
      extras,
    });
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
  { color, opacity = 1, brep_faces: faces }: OcctMesh,
  { faces: { vertices, normals, triangles: indices }, isClosed }: DrawnMesh,
  axes: VertexTransformOptions,
): GlbScenePrimitive {
  const positions = transformVertexArray(vertices, axes);
  // Some programs and formats know the colours of materials alone, so the model has others only where it needs them.
  const [first, ...others] = faces.map((face) => face.color ?? color);
  // Colours are compared by their joined text, since equal ones may be different arrays. No colour
  // at all differs from any colour.
  const hasSeveralColors = others.some((other) => other?.join() !== first?.join());
  // If all faces agree, their colour wins over the part's own, which a face takes only when it has
  // none.
  const shared = hasSeveralColors ? color : first;
  // Stays undefined without a colour, and the defaults apply.
  const own: LinearColor | undefined = shared && [...shared, opacity];
  // glTF multiplies the colours of vertices with that of the material, so the material is white
  // where the vertices have their own. The opacity remains with the material in both cases.
  return {
    mode: TRIANGLES,
    positions,
    indices,
    ...(normals.length > 0 && { normals: transformNormalArray(normals, axes) }),
    ...(hasSeveralColors && { colors: colorsOfVertices(positions.length, indices, faces, own) }),
    material: createSurfaceMaterial({
      color: hasSeveralColors ? [1, 1, 1, opacity] : own,
      isClosed,
    }),
  };
}

/** Faces share no vertices, so each vertex has its face's colour. */
function colorsOfVertices(
  length: number,
  indices: Uint32Array,
  faces: OcctMesh['brep_faces'],
  own: LinearColor = cadMaterialDefaults.baseColorFactor,
): Float32Array {
  // Three numbers for each vertex, the same length as the positions; the opacity isn't among them.
  const colors = new Float32Array(length);
  for (const { first, last, color } of faces) {
    const [red, green, blue] = color ?? own;
    // `last` is inclusive and the end of `subarray` isn't, hence the 1. A face without triangles
    // gives an empty range.
    for (const vertex of indices.subarray(first * 3, (last + 1) * 3)) {
      colors.set([red, green, blue], vertex * 3);
    }
  }
  return colors;
}

function facesOfTriangles({ index, brep_faces: faces }: OcctMesh): Uint32Array {
  // One entry for each triangle, which `findFaceBorders` uses to tell whether two neighbours
  // belong to different faces.
  const faceOf = new Uint32Array(index.array.length / 3);
  for (const [face, { first, last }] of faces.entries()) faceOf.fill(face, first, last + 1);
  return faceOf;
}

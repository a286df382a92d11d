/*
 * Turns a worker's mesh file and its descriptor into a GLB, and counts what the model shows.
 * `createGlb` checks the file, views its arrays, and makes one node and one topology component for
 * each occurrence, tied together by id and node index. Occurrences of one prototype are given the
 * same arrays and differ in their placement, name and material. The arrays go in as they are, so
 * the change of frame is left to `toGltfPlacement`, which works on placements alone.
 */
import { createHash } from 'node:crypto';
import {
  createLineMaterial,
  createSurfaceMaterial,
  faceGroupUnit,
  formatComponentId,
  formatNamedComponentId,
  formatNodeSelector,
  formatPrimitiveSelector,
  LINES,
  resolveShapeName,
  TRIANGLES,
  uniqueComponentId,
  uniqueShapeName,
  withCadTopology,
  writeGlb,
  type CadTopologyComponent,
  type GlbScene,
  type GlbSceneNode,
  type GlbScenePrimitive,
} from '@zorlen/gltf';
import { convertMechanism } from '@zorlen/gltf/shape-scene';
import type { TessellationReport } from '@zorlen/runtime';
import { checkAbort } from '@zorlen/runtime/kernel-services';
import type { KernelIssue } from '@zorlen/types';
import { viewPrototypes, type PrototypeArrays } from './artifact-ranges.ts';
import { kernelId } from './identity.ts';
import type { MeshPrototype, MeshResult } from './worker-protocol.ts';

/** Writes the GLB of a build. Its arrays are copied once, from the worker's file to the GLB. */
export function createGlb(
  file: Uint8Array<ArrayBuffer>,
  result: MeshResult,
  onIssues: (issues: readonly KernelIssue[]) => void,
): Uint8Array<ArrayBuffer> {
  // Must come first: the descriptor's offsets mean nothing in a file that was cut short or
  // replaced.
  assertIntact(file, result);
  const { arrays, images } = viewPrototypes(file, result);
  const prototypes = new Map(result.prototypes.map((prototype) => [prototype.id, prototype]));
  // Both maps are shared by all occurrences and handed to the unique-name helpers in turn, so the
  // order of the occurrences matters for the names and ids that come out.
  const [usedNames, usedIds] = [new Map(), new Map()];
  // `nodeIndex` is the place in `occurrences` and, as `parts` keeps that order, also the place in
  // `scene.nodes`. Selectors and components refer to nodes by it, so parts must not be filtered or
  // sorted afterwards.
  const parts = result.occurrences.map((occurrence, nodeIndex) => {
    const { prototypeId } = occurrence;
    const prototype = prototypes.get(prototypeId);
    if (!prototype) throw new Error(`PicoGK component "${prototypeId}" is placed, but missing.`);
    const shown = resolveShapeName({
      index: nodeIndex,
      name: occurrence.name,
      source: 'generated',
    });
    const name = uniqueShapeName(shown, usedNames);
    // Where no id can be formed from the name, the index alone gives one.
    const named = formatNamedComponentId(name, nodeIndex) ?? formatComponentId(nodeIndex);
    const id = uniqueComponentId(named, usedIds);
    return createPart({
      ...occurrence,
      id,
      name,
      nodeIndex,
      prototype,
      arrays: arrays.get(prototypeId)!,
    });
  });
  const { textures, samplers } = result;
  const scene: GlbScene = {
    nodes: parts.map(({ node }) => node),
    images,
    ...(textures && { textures }),
    ...(samplers && { samplers }),
    checkpoint: checkAbort,
  };
  // A build that places nothing gets a plain GLB: no topology is added, and its mechanism is
  // neither converted nor reported on.
  if (parts.length === 0) return writeGlb(scene);
  const components = parts.map(({ component }) => component);
  // Links name their shapes, so the map leads from each part's final, unique name to its id. A
  // mechanism that can't be converted is left out below, and its faults go to `onIssues`.
  const mechanism = convertMechanism({
    kernelId,
    value: result.mechanism,
    componentIds: new Map(components.map(({ name, id }) => [name, id])),
    transformOptions: {},
    onIssues,
  });
  const payload = { schemaVersion: 1, components, ...(mechanism && { mechanism }) } as const;
  return writeGlb(withCadTopology(scene, payload));
}

function assertIntact(file: Uint8Array, { byteLength, sha256 }: MeshResult): void {
  if (file.length !== byteLength) {
    throw new Error('PicoGK worker mesh byte length does not match its descriptor.');
  }
  // Node writes hexadecimal digits in lower case, so the worker's are lowered before they are
  // compared.
  if (createHash('sha256').update(file).digest('hex') !== sha256.toLowerCase()) {
    throw new Error('PicoGK worker mesh failed its SHA-256 integrity check.');
  }
}

/**
 * An occurrence with all that `createGlb` has looked up for it. The optional name of the
 * descriptor gives way to the resolved one, which is required.
 */
type Occurrence = Omit<MeshResult['occurrences'][number], 'name'> & {
  readonly id: string;
  readonly name: string;
  readonly nodeIndex: number;
  readonly prototype: MeshPrototype;
  readonly arrays: PrototypeArrays;
};

/**
 * The node and the component carry the same id, name and selector, which is how a reader of the
 * GLB matches them.
 */
function createPart({ id, name, nodeIndex, placement, ...looks }: Occurrence): {
  readonly node: GlbSceneNode;
  readonly component: CadTopologyComponent;
} {
  const selector = formatNodeSelector(nodeIndex);
  const tag = { qivComponentId: id };
  const { prototype, arrays } = looks;
  const isSurface = prototype.kind === 'triangles';
  // The whole surface is one face: a mesh of 36 indices gives a single group from 0 with count 36.
  // Lines have no faces.
  const faceGroups = isSurface ? [{ start: 0, count: prototype.indexCount, faceId: 0 }] : [];
  const extras = {
    ...tag,
    qivComponentKind: isSurface ? 'body' : 'line',
    qivComponentSelector: formatPrimitiveSelector(nodeIndex, isSurface ? 'surface' : 'edges'),
    ...(isSurface && { faceGroups, qivFaceGroupUnit: faceGroupUnit }),
  };
  return {
    node: {
      name,
      matrix: toGltfPlacement(placement),
      primitives: arrays.positions.length === 0 ? [] : [{ ...createPrimitive(looks), extras }],
      extras: { ...tag, qivComponentKind: 'part', qivComponentSelector: selector },
    },
    component: {
      id,
      name,
      kind: 'part',
      selector,
      nodeIndex,
      faceGroups,
      sourceRefs: { kernelId, faceGroupUnit },
      capabilities: { hasPreciseTopology: false },
    },
  };
}

/**
 * The occurrence's own material wins over the default, so one mesh can look different in two
 * places. Empty texture coordinates and tangents are left out rather than written as empty
 * attributes.
 */
function createPrimitive({
  material,
  prototype: { kind, isClosed = false },
  arrays: { positions, normals, indices, texCoords, tangents },
}: Pick<Occurrence, 'material' | 'prototype' | 'arrays'>): GlbScenePrimitive {
  if (kind === 'lines') {
    return { mode: LINES, positions, indices, material: material ?? createLineMaterial() };
  }
  return {
    mode: TRIANGLES,
    positions,
    normals,
    indices,
    ...(texCoords.length > 0 && { texCoords: [texCoords] }),
    ...(tangents.length > 0 && { tangents }),
    material: material ?? createSurfaceMaterial({ isClosed }),
  };
}

/** The model's own axis for each axis of glTF, and its direction. */
const axes = [
  { source: 0, sign: 1 },
  { source: 2, sign: 1 },
  { source: 1, sign: -1 },
] as const;

/** Turns a placement between millimetres with Z up into one between metres with Y up. */
export function toGltfPlacement(placement: readonly number[]): number[] {
  // The copy keeps elements 3, 7, 11 and 15, the bottom row, which neither loop writes.
  const turned = [...placement];
  for (const [column, from] of axes.entries()) {
    for (const [row, to] of axes.entries()) {
      // Both the column and the row are looked up in the model's axes, since the turn has to take
      // and give vectors in the new frame. For a quarter turn about Z, element 1 is 1; it lands in
      // column 0, row 2 as 1 × 1 × -1 = -1, a quarter turn about Y.
      const element = placement[from.source * 4 + to.source]!;
      turned[column * 4 + row] = element * from.sign * to.sign + 0; // no negative zeros
    }
    // Lengths occur in the last column alone, so the scale applies just here: (10, 20, 30) becomes
    // (0.01, 0.03, -0.02).
    turned[12 + column] = placement[12 + from.source]! * from.sign * 0.001 + 0;
  }
  return turned;
}

/** Counts what is seen: a mesh in two places counts twice. */
export function reportTessellation({
  prototypes,
  occurrences,
  timings: { meshConstruction, meshExtraction, normalGeneration },
  voxelSize,
  meshing,
}: MeshResult): TessellationReport {
  const surfaces = new Map(
    prototypes.filter(({ kind }) => kind === 'triangles').map((mesh) => [mesh.id, mesh]),
  );
  // Occurrences of lines find no surface and add nothing.
  const shown = occurrences.flatMap(({ prototypeId }) => surfaces.get(prototypeId) ?? []);
  // Three indices make a triangle and three numbers a vertex, so both counts are divided by 3: a
  // mesh of 36 indices placed twice gives 24 triangles.
  const sumOf = (key: 'indexCount' | 'positionCount') =>
    shown.reduce((sum, mesh) => sum + mesh[key] / 3, 0);
  return {
    triangles: sumOf('indexCount'),
    vertices: sumOf('positionCount'),
    elapsed: meshConstruction + meshExtraction + normalGeneration,
    ...(voxelSize !== undefined && { voxelSize }),
    ...(meshing && { adaptivity: meshing.adaptivity }),
  };
}

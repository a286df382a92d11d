/*
 * Turns a scene into glTF JSON plus a deferred copy of its binary data. Resources are checked
 * first, then each node's primitives are checked, given a material and entered into one shared
 * `BinaryPlan`, which hands out the indices that the JSON refers to. Images and extra buffer views
 * are planned next, so that the extensions can name them. The JSON is put together last, since the
 * accessors, buffer views and byte length are complete only then.
 */
import type { GLTF } from '@gltf-transform/core';
import { BinaryPlan } from './binary-plan.ts';
import { validateComponentIds } from './component-ids.ts';
import type { AsideExtras, GlbScene, GlbScenePrimitive } from './glb-scene.ts';
import { collectGltfExtensions } from './gltf-extension-names.ts';
import { validateGlbResources } from './material-checks.ts';
import { MaterialList } from './material-list.ts';
import { PrimitiveChecks, validateMatrix } from './primitive-checks.ts';

export interface BuiltGltf {
  readonly json: GLTF.IGLTF;
  readonly byteLength: number;
  /** Copies the binary data into the target from the offset on; gaps keep what the target holds. */
  readonly writeBin: (target: Uint8Array, offset: number) => void;
}

/** Checks the scene, describes it as glTF JSON and plans its binary data, of which nothing is copied yet. */
export function buildGltf(scene: GlbScene): BuiltGltf {
  validateGlbResources(scene);
  const plan = new BinaryPlan();
  const checks = new PrimitiveChecks();
  const materials = new MaterialList(scene.textures?.length ?? 0);

  const meshes: GLTF.IMesh[] = [];
  const nodes = scene.nodes.map(({ name, matrix, children, extras, primitives }) => {
    if (matrix !== undefined) validateMatrix(matrix);
    const node: GLTF.INode = { name };
    if (children?.length) node.children = [...children];
    if (matrix !== undefined) node.matrix = [...matrix];
    if (extras !== undefined) node.extras = extras;
    if (primitives.length > 0) {
      const described = primitives.map((one) => describePrimitive(one, plan, checks, materials));
      // `push` gives the new length, so the first mesh gets index 0. A node without primitives
      // adds no mesh, which is why mesh and node indices can differ.
      node.mesh = meshes.push({ name, primitives: described }) - 1;
    }
    return node;
  });
  const images = scene.images?.map(({ data, ...image }) => ({
    ...image,
    bufferView: plan.addBytes(data),
  }));
  const extraBufferViews = (scene.extraBufferViews ?? []).map(
    ({ key, data }) => [key, plan.addBytes(data)] as const,
  );
  // Runs after the planning above because the callback gets an object from each key to the index
  // of its buffer view. Of two entries with the same key, the last index wins.
  const extensions = scene.extensions?.(Object.fromEntries(extraBufferViews));

  const shared = {
    materials: materials.records,
    textures: scene.textures,
    samplers: scene.samplers,
    extensions,
  };
  const { asideRoots = [] } = scene;
  // A set, so that an extension the scene lists and the description also uses is named once.
  const extensionsUsed = new Set(scene.extensionsUsed);
  collectGltfExtensions(shared, extensionsUsed);
  // Scene 0 is the one shown by default. Aside roots go into a second scene, which exists only if
  // there are some.
  const json = withoutEmptyLists({
    asset: { version: '2.0', generator: 'Qiv' },
    extensionsUsed: [...extensionsUsed],
    scene: 0,
    scenes: [
      withoutEmptyLists({ nodes: scene.roots ?? rootsOf(nodes, asideRoots) }),
      ...(asideRoots.length > 0
        ? [{ nodes: [...asideRoots], extras: { qivAside: true } satisfies AsideExtras }]
        : []),
    ],
    nodes,
    meshes,
    ...shared,
    images,
    accessors: plan.accessors,
    bufferViews: plan.bufferViews,
    buffers: plan.byteLength === 0 ? [] : [{ byteLength: plan.byteLength }],
  }) as GLTF.IGLTF;
  validateComponentIds(json);
  return {
    json,
    byteLength: plan.byteLength,
    // The plan holds the caller's arrays and not copies of them, so they must stay unchanged until
    // this has run.
    writeBin: (target, offset) => plan.writeBin(target, offset),
  };
}

/**
 * Roots are the nodes that are neither aside nor a child of another. With three nodes, where node
 * 0 has child 1 and node 2 is aside, the result is [0].
 */
function rootsOf(nodes: readonly GLTF.INode[], aside: readonly number[]): number[] {
  const below = new Set([...aside, ...nodes.flatMap(({ children = [] }) => children)]);
  return [...nodes.keys()].filter((index) => !below.has(index));
}

function describePrimitive(
  primitive: GlbScenePrimitive,
  plan: BinaryPlan,
  checks: PrimitiveChecks,
  materials: MaterialList,
): GLTF.IMeshPrimitive {
  const { mode, positions, normals, indices, texCoords = [], tangents, colors, extras } = primitive;
  // Comes before any planning, since the position accessor needs these bounds as its min and max.
  const bounds = checks.validatePrimitive(primitive);
  const described: GLTF.IMeshPrimitive = {
    mode,
    material: materials.indexOf(primitive),
    attributes: { POSITION: plan.addPositions(positions, bounds) },
  };
  const { attributes } = described;
  if (normals?.length) attributes['NORMAL'] = plan.addVectors(normals, 3);
  // The place in the list becomes the number in the attribute name, so the first set is
  // TEXCOORD_0.
  for (const [set, coordinates] of texCoords.entries()) {
    attributes[`TEXCOORD_${set}`] = plan.addVectors(coordinates, 2);
  }
  if (tangents !== undefined) attributes['TANGENT'] = plan.addVectors(tangents, 4);
  if (colors !== undefined) attributes['COLOR_0'] = plan.addVectors(colors, 3);
  // An empty index list counts as none, and the vertices are then drawn in their order.
  if (indices?.length) described.indices = plan.addIndices(indices);
  if (extras !== undefined) described.extras = extras;
  return described;
}

/** glTF allows no empty list where a list may be left out. */
function withoutEmptyLists<Described extends object>(described: Described): Partial<Described> {
  // Only a length of exactly 0 drops a member. Objects without a length and undefined members
  // stay, and `JSON.stringify` leaves the latter out.
  const kept = Object.entries(described).filter(
    ([, member]) => (member as unknown[])?.length !== 0,
  );
  return Object.fromEntries(kept) as Partial<Described>;
}

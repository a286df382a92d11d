import type { GLTF } from '@gltf-transform/core';
import { readGlbJson, writeGlbJson } from './glb-chunks.ts';
import { LINES } from './glb-scene.ts';
import { encodeGltfJson } from './gltf-resources.ts';
import { resolveMaterialName, resolveSceneName } from './resolved-names.ts';
import { formatShapeName, usableShapeName, type NameSource } from './shape-names.ts';

/** What happens to names: all stay, those that tell nothing are cleared, or all are. */
export type NamePolicy = 'preserve' | 'clear-generated' | 'clear-all';

export interface GeometryNameOptions {
  /** Whether shapes that have names of the form that kernels once generated count as unnamed. */
  readonly rewriteLegacyGeneratedShapeNames?: boolean;
  readonly materialNameSource?: NameSource;
  readonly sceneNameSource?: NameSource;
  readonly materialNamePolicy?: NamePolicy;
  readonly sceneNamePolicy?: NamePolicy;
}

/**
 * Gives every shape of a file one name for its node and its mesh, and keeps or clears material and scene
 * names by where they came from. Nothing else in the file changes.
 */
export function normalizeGltfGeometryNames(
  bytes: Uint8Array,
  { format, ...options }: GeometryNameOptions & { readonly format: 'glb' | 'gltf' },
): Uint8Array<ArrayBuffer> {
  if (format === 'glb') return writeGlbJson(bytes, normalizeNames(readGlbJson(bytes), options));
  const json = JSON.parse(new TextDecoder().decode(bytes)) as GLTF.IGLTF;
  requireInlineResources(json);
  return encodeGltfJson(normalizeNames(json, options));
}

/** Kernels deliver a glTF as one file: one that needs others would reach the user without them. */
function requireInlineResources({ buffers = [], images = [] }: GLTF.IGLTF): void {
  for (const { uri } of [...buffers, ...images]) {
    if (uri !== undefined && !uri.startsWith('data:')) {
      throw new Error(`glTF must hold its resources itself, but needs the file "${uri}"`);
    }
  }
}

function normalizeNames(json: GLTF.IGLTF, options: GeometryNameOptions): GLTF.IGLTF {
  normalizeShapeNames(json, options.rewriteLegacyGeneratedShapeNames ?? false);
  applyPolicy(json.materials, options.materialNamePolicy, (name) =>
    resolveMaterialName({ name, source: options.materialNameSource }),
  );
  applyPolicy(json.scenes, options.sceneNamePolicy, (name) =>
    resolveSceneName({ name, source: options.sceneNameSource }),
  );
  return json;
}

/** Names the nodes that show more than lines, and their meshes. Edge overlays keep their names. */
function normalizeShapeNames(
  { nodes = [], meshes = [] }: GLTF.IGLTF,
  rewriteLegacy: boolean,
): void {
  const useCounts = new Map<unknown, number>();
  for (const { mesh } of nodes) useCounts.set(mesh, (useCounts.get(mesh) ?? 0) + 1);

  let shapeIndex = 0;
  for (const node of nodes) {
    const mesh = meshes[node.mesh ?? -1];
    if (!mesh?.primitives.some(({ mode }) => mode !== LINES)) continue;
    const meshName = usableShapeName(mesh.name, rewriteLegacy);
    node.name =
      usableShapeName(node.name, rewriteLegacy) ?? meshName ?? formatShapeName(shapeIndex);
    if (meshName === undefined || useCounts.get(node.mesh) === 1) mesh.name = node.name;
    shapeIndex += 1;
  }
}

function applyPolicy(
  entries: readonly { name?: string }[] = [],
  policy: NamePolicy = 'preserve',
  resolve: (name: string | undefined) => string | undefined,
): void {
  if (policy === 'preserve') return;
  for (const entry of entries) {
    entry.name = policy === 'clear-all' ? '' : (resolve(entry.name) ?? '');
  }
}

import type { GLTF } from '@gltf-transform/core';
import { readGlbChunks } from '@zorlen/gltf';
import type { ConvertOptions, NamedFile } from './contract.ts';

/** A model of so many corners is written sooner than a thread for it has started. */
const MAX_CORNERS = 50_000;

/** Whether a GLB is exported that can't be large, even if each of its nodes shows all that is there. */
export function isSmallExport(files: readonly NamedFile[], { to }: ConvertOptions): boolean {
  const json = files.length === 1 ? readGlbChunks(files[0]!.bytes)?.json : undefined;
  if (!json || to === 'glb') return false;
  const { accessors = [], nodes = [], extensionsUsed = [] } = json as unknown as GLTF.IGLTF;
  if (extensionsUsed.includes('EXT_mesh_gpu_instancing')) return false; // such a node shows it many times
  const corners = accessors.reduce((sum, { count }) => sum + count, 0);
  return corners * nodes.length <= MAX_CORNERS;
}

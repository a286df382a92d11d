import { parseProjectManifestBytes, projectManifestPath } from '@zorlen/project';
import type { ImmutableRevisionTree } from '../contract/tree.ts';

/** The manifest, and the main model that it names. */
export function entryPathsOf(tree: ImmutableRevisionTree): string[] {
  const bytes = tree.get(projectManifestPath);
  const manifest = bytes && parseProjectManifestBytes(bytes);
  const main = manifest?.success ? manifest.data.assets?.main.entryPath : undefined;
  return main ? [projectManifestPath, main] : [projectManifestPath];
}

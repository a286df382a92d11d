/*
 * Loads the Manifold kernel once and shares it.
 */
import type { ManifoldToplevel } from 'manifold-3d';

let starting: Promise<ManifoldToplevel> | undefined;

export function startManifold(): Promise<ManifoldToplevel> {
  // Keeping the promise lets calls that overlap share one start.
  return (starting ??= start());
}

async function start(): Promise<ManifoldToplevel> {
  const { default: load } = await import('manifold-3d');
  const manifold = await load();
  manifold.setup();
  return manifold;
}

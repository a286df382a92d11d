import type { SourceCaches } from './source-caches.ts';

/** A file as it was just seen. */
export interface ObservedRevision {
  /** Lower-case hexadecimal SHA-256, or "missing". */
  readonly hash: string;
  readonly content?: Uint8Array;
}

/** Brings what is known of the paths up to date, and lets go of what was made from them before. */
export function applyObservedRevisions(
  sources: SourceCaches,
  revisions: ReadonlyMap<string, ObservedRevision>,
): void {
  for (const [path, { hash, content }] of revisions) {
    sources.fileHashCache.set(path, hash);
    if (content === undefined) sources.fileContentCache.delete(path);
    else sources.fileContentCache.set(path, content);
  }
  supersedeBundles(sources, (path) => revisions.has(path));
}

/** Retires the bundles that read a changed path, or looked for it in vain. */
export function supersedeBundles(
  { bundles, supersededBundleCode }: SourceCaches,
  hasChanged: (path: string) => boolean,
): void {
  for (const [entryPath, { result }] of bundles) {
    const paths = [entryPath, ...result.dependencies, ...result.unresolvedPaths];
    if (!paths.some(hasChanged)) continue;
    bundles.delete(entryPath);
    if (result.success) supersededBundleCode.set(entryPath, result.code);
  }
}

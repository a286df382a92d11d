import type { BundleResult, ResolvedSources } from '../../contracts/kernel-runtime.ts';

/** Hashes by rooted path: the lower-case hexadecimal SHA-256, or "missing". */
export type FileHashes = ReadonlyMap<string, string>;

/** What the worker read, by rooted path. A path counts as observed when it has a hash. */
export interface SourceCaches {
  readonly fileHashCache: Map<string, string>;
  readonly fileContentCache: Map<string, Uint8Array>;
  /** The files whose changes are heard of. */
  watchedPaths: ReadonlySet<string>;
  /** Watched files whose hash was right when they were last read, and of which nothing was heard since. */
  readonly confirmedPaths: Set<string>;
  /** The last bundle of each entry. */
  readonly bundles: Map<string, CachedBundle>;
  /** The files that a model reads by path while it runs, by the model's entry. */
  readonly modelReads: Map<string, Set<string>>;
  /** What kernels found out about the sources of a model, by its entry. */
  readonly resolutions: Map<string, KeptResolution>;
  /** The code of bundles that a change retired, by entry: their executed module stays until the next one differs. */
  readonly supersededBundleCode: Map<string, string>;
}

export interface CachedBundle {
  readonly result: BundleResult;
  /** The number of the operation that made the bundle. */
  readonly operation: number | undefined;
}

/** Counts as long as all files have these hashes. */
export interface KeptResolution {
  readonly found: ResolvedSources;
  readonly hashes: FileHashes;
}

export function createSourceCaches(): SourceCaches {
  return {
    fileHashCache: new Map(),
    fileContentCache: new Map(),
    watchedPaths: new Set(),
    confirmedPaths: new Set(),
    bundles: new Map(),
    modelReads: new Map(),
    resolutions: new Map(),
    supersededBundleCode: new Map(),
  };
}

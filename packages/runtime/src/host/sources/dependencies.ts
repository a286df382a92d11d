/*
 * Works out what a model's build depends on: the kernel, the files with their hashes, the bundle
 * where it can stand for them, and the middleware that may change the result. The sources come
 * from a kept resolution, from the kernel or from the bundler, in that order. Files read by
 * middleware and by the model are added, all are hashed together, and one list is returned. A
 * resolution that the kernel declares lasting is kept with these hashes, and holds until one of
 * them changes.
 */
import { assertRootedPath, sha256Hex, type JsonObject } from '@zorlen/core';
import type { Dependency } from '../../contracts/dependencies.ts';
import type {
  BundlerFacade,
  KernelRuntime,
  ResolvedSources,
} from '../../contracts/kernel-runtime.ts';
import type { StartedKernel } from '../../contracts/kernel.ts';
import type { ResolvedMiddleware } from '../../contracts/middleware.ts';
import { KernelBuildError } from '../../kernel-services/kernel-issues.ts';
import { portableKernelModuleCode } from '../../kernel-services/module-registry.ts';
import { discoverMiddlewarePaths } from '../../middleware/middleware-paths.ts';
import { coverFiles } from '../builds/build-identity.ts';
import type {
  DependencyDiscovery,
  KernelRegistry,
  PluginLoading,
  RuntimeServices,
} from '../parts.ts';
import { modelReadsOf } from './model-reads.ts';
import type { FileHashes, SourceCaches } from './source-caches.ts';
import type { SourceRevisions } from './source-revisions.ts';

export function createDependencyDiscovery({
  state,
  registry,
  plugins,
  services,
  revisions,
}: {
  readonly state: {
    readonly sources: Pick<SourceCaches, 'modelReads' | 'resolutions' | 'fileHashCache'>;
  };
  readonly registry: Pick<KernelRegistry, 'startedKernel'>;
  readonly plugins: Pick<PluginLoading, 'middleware'>;
  readonly services: Pick<RuntimeServices, 'getMiddlewareLogger'>;
  readonly revisions: Pick<SourceRevisions, 'hashesOf'>;
}): DependencyDiscovery {
  return {
    async sourceDependencies(owner, runtime, hook) {
      const kernel = await registry.startedKernel(owner, runtime);
      const { entryPath, kernel: loaded } = owner.binding!;
      const isMissing = (await revisions.hashesOf([entryPath])).get(entryPath) === 'missing';
      // A hash of "missing" isn't enough to give up: the file system must say so too, before the
      // kernel is asked for sources.
      if (isMissing && !(await runtime.filesystem.exists(entryPath))) throw noModelFile(entryPath);
      const { id, version, options, sourceIdentity } = loaded.entry;
      const { resolved, unresolved, byBundler, found } = await resolveSources(
        kernel,
        { entryPath, isBundled: sourceIdentity === 'bundle' },
        runtime,
        keptResolutionOf(state.sources, entryPath),
      );
      // Without a hook, no middleware takes part, and neither do the files that it would read.
      const middleware = hook ? changingMiddleware(plugins.middleware, hook) : [];
      const filesOfMiddleware = (entries: readonly ResolvedMiddleware[]) =>
        discoverMiddlewarePaths({ entryPath }, entries, runtime, services.getMiddlewareLogger);
      const read = await filesOfMiddleware(middleware.map(([, entry]) => entry));
      // Completing middleware matters to an evaluation alone, and its files are kept apart so that
      // they can be marked as covered by the parameters.
      const completing = hook === 'wrapEvaluate' ? completingMiddleware(plugins.middleware) : [];
      // These three groups don't overlap. With resolved {a, b}, unresolved {c} and middleware
      // reading {b, d}, others is {c, d}; completing middleware that reads {d, e} then adds just e
      // to saved.
      const others = new Set([...unresolved, ...read]).difference(new Set(resolved));
      const saved = new Set(await filesOfMiddleware(completing))
        .difference(others)
        .difference(new Set(resolved));
      // Files that the model reads count by their content, even if the bundle read them: it needn't have all of it.
      const readByModel = modelReadsOf(state.sources, entryPath);
      const paths = [...resolved, ...others, ...saved, ...readByModel];
      // One call for all paths, so that the list and the kept resolution rest on the same hashes.
      // Every path given to fileAt below must be among them, as it takes the hash for granted.
      const hashes = await revisions.hashesOf(paths, unresolved);
      if (found?.holdsWhileUnchanged) keepResolution(state.sources, entryPath, found, hashes);
      const fileAt = (path: string) =>
        ({ type: 'file', path, contentHash: hashes.get(path)! }) as const;

      const files = resolved.map(fileAt);
      // A bundle can stand for the files if the bundler was what found them and the kernel's entry
      // names the bundle as its source identity.
      const bundle =
        byBundler && sourceIdentity === 'bundle'
          ? await bundleDependencyFor(runtime.bundler, entryPath, resolved)
          : undefined;
      // The files stay in the list beside the bundle. If there is none, they are left uncovered
      // and count by their own hashes.
      if (bundle) coverFiles(files, 'bundle');
      const savedFiles = [...saved].map(fileAt);
      // The same objects must go into the list below: mapping the paths again would make entries
      // that coverFiles never saw.
      coverFiles(savedFiles, 'parameters');
      return [
        {
          type: 'kernel',
          id,
          version,
          options: options as JsonObject | undefined,
          implementationAssets: found?.implementationAssets,
        },
        ...files,
        ...[...others].map(fileAt),
        ...savedFiles,
        ...readByModel.map(fileAt),
        ...(bundle ? [bundle] : []),
        ...middleware.map(describeMiddleware),
      ];
    },
  };
}

/** A kernel would tell of a fault in the file, as if one could mend it there. */
function noModelFile(path: string): KernelBuildError {
  const message = `The file "${path}" isn't there. It may have been renamed, moved or deleted.`;
  return new KernelBuildError([{ message, code: 'RUNTIME', type: 'runtime', severity: 'error' }]);
}

type Listed = readonly [index: number, entry: ResolvedMiddleware];

function changingMiddleware(
  middleware: readonly ResolvedMiddleware[],
  hook: 'wrapDescribe' | 'wrapEvaluate',
): Listed[] {
  // Positions are taken before the filter, so they are those of the full list. If the second of
  // three is disabled, the third is still described with index 2, and turning one off doesn't
  // renumber the others.
  return [...middleware.entries()].filter(([, entry]) => {
    // Middleware that says nothing of mutates counts as changing the result; it takes an explicit
    // false to be left out.
    const { [hook]: wrap, mutates } = entry.middleware;
    return entry.enabled && wrap && mutates !== false;
  });
}

/** Middleware that completes parameters. A build is named by the parameters that it gives, not by itself. */
export function completingMiddleware(
  middleware: readonly ResolvedMiddleware[],
): readonly ResolvedMiddleware[] {
  return middleware.filter(({ enabled, middleware }) => enabled && middleware.completeParameters);
}

function describeMiddleware([index, { id, middleware, options }]: Listed): Dependency {
  const { version } = middleware;
  return { type: 'middleware', id, version, index, options: options as JsonObject };
}

interface FoundSources extends ResolvedSources {
  /** The bundler found them. */
  readonly byBundler: boolean;
  /** What the kernel or the bundler told. */
  readonly found: ResolvedSources | undefined;
}

/**
 * If nothing is kept, the kernel has no resolve of its own and the model isn't bundled, the entry
 * file is the one source.
 */
async function resolveSources(
  { operations, context }: StartedKernel,
  { entryPath, isBundled }: { readonly entryPath: string; readonly isBundled: boolean },
  runtime: KernelRuntime,
  kept: ResolvedSources | undefined,
): Promise<FoundSources> {
  let byBundler = false;
  // Wrapped to notice whether a kernel's resolve turns to the bundler for its answer. The kernel
  // gets this one in place of the runtime's own.
  const bundler: BundlerFacade = {
    ...runtime.bundler,
    resolveDependencies(path) {
      byBundler = true;
      return runtime.bundler.resolveDependencies(path);
    },
  };
  let found = kept;
  if (found) {
    // Reading all of a large model again would take longer than the rest.
  } else if (operations.resolve) {
    found = await operations.resolve({ entryPath }, { ...runtime, bundler }, context);
  } else if (isBundled) {
    found = await bundler.resolveDependencies(entryPath);
  }
  // The entry comes first and is there even if nobody reported it. The set drops repeats: entry a
  // with found [b, a] gives [a, b].
  const resolved = new Set([entryPath, ...(found?.resolved ?? []).map(assertRootedPath)]);
  const unresolved = new Set((found?.unresolved ?? []).map(assertRootedPath));
  // A path reported both ways counts as resolved.
  return {
    resolved: [...resolved],
    unresolved: [...unresolved.difference(resolved)],
    byBundler,
    found,
  };
}

function keepResolution(
  { resolutions }: Pick<SourceCaches, 'resolutions'>,
  entryPath: string,
  found: ResolvedSources,
  known: FileHashes,
): void {
  // The hashes must cover all of these paths, which holds because the caller hashed the resolved
  // and unresolved ones together.
  const hashOf = (path: string) => [path, known.get(assertRootedPath(path))!] as const;
  const resolved = [entryPath, ...found.resolved].map(hashOf);
  if (resolved.some(([, hash]) => hash === 'missing')) return; // deleted since it was found
  // An unresolved path may be kept with the hash "missing". A file that appears there later
  // changes that hash, and so ends the resolution just as an edit would.
  const hashes = new Map([...resolved, ...found.unresolved.map(hashOf)]);
  resolutions.set(entryPath, { found, hashes });
}

function keptResolutionOf(
  { resolutions, fileHashCache }: Pick<SourceCaches, 'resolutions' | 'fileHashCache'>,
  entryPath: string,
): ResolvedSources | undefined {
  const kept = resolutions.get(entryPath);
  // A path whose hash has left the cache counts as changed, since undefined equals no kept hash.
  // With nothing kept, the outcome is undefined and the search begins anew.
  const isUnchanged = kept?.hashes
    .entries()
    .every(([path, hash]) => fileHashCache.get(path) === hash);
  if (isUnchanged) return kept!.found;
  resolutions.delete(entryPath); // the kernel is asked now, and may keep what it reads for its next step
  return undefined;
}

/**
 * Keyed by the bundle result, which stays the same object while the bundle is kept, so its code is
 * hashed once. An entry can go when its result does.
 */
const codeHashes = new WeakMap<object, string>();

/**
 * The bundle in place of the files that it read, which must be exactly those that the kernel resolved. An edit
 * that leaves the bundle as it was, such as one of a comment, then leaves the build as it was.
 */
async function bundleDependencyFor(
  bundler: BundlerFacade,
  entryPath: string,
  resolved: readonly string[],
): Promise<Extract<Dependency, { type: 'bundle' }> | undefined> {
  const result = await bundler.bundle(entryPath);
  // No bundle dependency is made of a failure, so the files stand for themselves.
  if (!result.success) return undefined;
  const bundled = new Set(result.dependencies.map(assertRootedPath));
  // Comparing size with length works because resolved was made from a set and has no repeats. With
  // resolved [a, b], a bundle of {a, b, c} fails by its size and one of {a, c} by its members.
  if (bundled.size !== resolved.length || !resolved.every((path) => bundled.has(path))) {
    return undefined;
  }
  let codeHash = codeHashes.get(result);
  if (codeHash === undefined) {
    // The portable form is hashed and not the code as bundled; the bundler is passed along for its
    // registryScope.
    const code = portableKernelModuleCode(result.code, bundler);
    codeHash = sha256Hex(new TextEncoder().encode(code));
    codeHashes.set(result, codeHash);
  }
  return { type: 'bundle', entryPath, codeHash };
}

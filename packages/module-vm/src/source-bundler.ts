/*
 * Turns a bundle request into a result: a source session is opened for the entry, the engine
 * builds from it, and what the session has gathered is joined to the outcome. Success is decided
 * by the build alone; the session's package issues are only appended.
 */
import { assertRootedPath } from '@zorlen/core';
import type { BundleResult, SourceBundleRequest } from '@zorlen/runtime';
import { buildBundle } from './engine/build-bundle.ts';
import { issueFromPackage, issuesFromError, issuesFromWarnings } from './engine/bundler-issues.ts';
import type { PackageArtifactCache } from './packages/package-artifact-cache.ts';
import { BundlerSourceSession } from './sources/source-session.ts';
import type { AdmitsOrigin } from './sources/foreign-code.ts';
import type { VmFileSystem } from './vm-file-system.ts';

export interface SourceBundlerFiles {
  readonly filesystem: VmFileSystem;
  /**
   * Outlives a single bundle where a server passes the same cache each time, beside a new
   * filesystem.
   */
  readonly artifacts: PackageArtifactCache;
  readonly admitsOrigin?: AdmitsOrigin | undefined;
}

/** Whatever is wrong with the sources is answered; only an abort is thrown. */
export async function bundleSources(
  { entryPath: entry, globals, requiredFiles, modules, locked }: SourceBundleRequest,
  files: SourceBundlerFiles,
  signal: AbortSignal,
): Promise<BundleResult> {
  signal.throwIfAborted();
  const entryPath = assertRootedPath(entry);
  const session = new BundlerSourceSession({ ...files, modules, locked, entryPath, signal });
  const outcome = await buildBundle({ session, modules, globals, requiredFiles }).then(
    ({ code, sourceMap, warnings }) =>
      ({ success: true, code, sourceMap, issues: issuesFromWarnings(warnings) }) as const,
    (error: unknown) => ({ success: false, issues: issuesFromError(error) }) as const,
  );
  // An abort during the build has just been turned into a failed outcome, and would pass for a
  // fault in the sources without this second check.
  signal.throwIfAborted();
  // Asked after a failed build too, so that its dependencies and unresolved paths are still
  // reported.
  const { dependencies, unresolvedPaths, issues } = session.complete();
  return {
    ...outcome,
    dependencies,
    unresolvedPaths,
    issues: [...outcome.issues, ...issues.map(issueFromPackage)],
  };
}

/*
 * Reads package.json and package-lock.json and tells whether packages may be imported as they are
 * installed. Problems with either file's content come back as an `issue` instead of being thrown,
 * and each names the lock file as the path to renew. The lock is judged first; the manifest is
 * compared with it only when both could be read.
 */
import { isEqual, isPlainRecord, messageOf, type PlainRecord } from '@zorlen/core';
import { readJsonRecord, type VmFileSystem } from '../vm-file-system.ts';
import type { PackageIssue } from './package-issue.ts';

export const manifestPath = 'package.json';
export const lockPath = 'package-lock.json';

export interface ProjectPackages {
  readonly manifest?: PlainRecord | undefined;
  readonly lock?: PackageLock | undefined;
  /** Why no package can be imported until the person has mended it. */
  readonly issue?: PackageIssue | undefined;
}

export interface PackageLock {
  /** The packages by install path, such as "node_modules/three"; the project itself is "". */
  readonly packages: PlainRecord;
}

export async function readProjectPackages(filesystem: VmFileSystem): Promise<ProjectPackages> {
  const { record: manifest, failure } = await readIfPresent(filesystem, manifestPath);
  const { lock, issue } = await readPackageLock(filesystem);
  // Without a usable lock there is nothing to compare. If the file is just absent, `issue` is
  // undefined too, so a project without a lock isn't blocked.
  if (lock === undefined) return { manifest, issue };
  if (failure !== undefined) {
    const problem = `package.json is not valid JSON (${failure}). Fix it, then run Install.`;
    return { lock, issue: staleLock(problem) };
  }
  return { manifest, lock, issue: lockMatchesManifest(lock, manifest) };
}

async function readPackageLock(
  filesystem: VmFileSystem,
): Promise<Pick<ProjectPackages, 'lock' | 'issue'>> {
  const { record, failure } = await readIfPresent(filesystem, lockPath);
  if (failure !== undefined) {
    const problem = `package-lock.json is not valid JSON (${failure}). Run Install to write it anew.`;
    return { issue: staleLock(problem) };
  }
  if (record === undefined) return {};
  const { packages } = record;
  // An example is `{ "lockfileVersion": 1 }`, which has no `packages` at all.
  if (!isPlainRecord(packages)) {
    const problem = 'package-lock.json does not list its packages. Run Install to write it anew.';
    return { issue: staleLock(problem) };
  }
  return { lock: { packages } };
}

/** The lock repeats the dependencies that it was made from. What only tools of the project need may differ. */
function lockMatchesManifest(
  { packages }: PackageLock,
  manifest: PlainRecord = {},
): PackageIssue | undefined {
  // A lock without a row for the project counts as one made from no dependencies.
  const locked = isPlainRecord(packages['']) ? packages[''] : {};
  // A field that is absent equals an empty one. "^2" in the manifest against "^1" in the lock
  // differs, even if the installed version would satisfy both.
  const differs = ['dependencies', 'optionalDependencies'].some(
    (field) => !isEqual(manifest[field] ?? {}, locked[field] ?? {}),
  );
  return differs
    ? staleLock('package-lock.json does not match the dependencies in package.json. Run Install.')
    : undefined;
}

function staleLock(message: string): PackageIssue {
  return { code: 'lock-stale', message, path: lockPath };
}

async function readIfPresent(
  filesystem: VmFileSystem,
  path: string,
): Promise<{ readonly record?: PlainRecord; readonly failure?: string }> {
  // Asked first, so that an absent file gives neither record nor failure and can be told from a
  // broken one.
  if (!(await filesystem.exists(path))) return {};
  try {
    return { record: await readJsonRecord(filesystem, path) };
  } catch (error) {
    return { failure: messageOf(error) };
  }
}

import { readdir } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import { nestedControlPaths } from '@zorlen/filesystem';
import { liesWithin, realPathOf } from '@zorlen/filesystem/location';
import type { GuardedStores, ShellFilesystemGrant } from '../contract.ts';
import type { ShellGitView } from '../git-view/git-view.ts';
import { controlDirectoryNames, projectControlPaths } from './control-directories.ts';

export interface ShellAccess {
  readonly read: readonly string[];
  readonly write: readonly string[];
}

/** Absolute paths inside a checkout, or a folder that was granted besides, that are not simply files there. */
export interface ProtectedPaths {
  readonly denied: readonly string[];
  readonly readOnly: readonly string[];
  readonly directories: readonly string[];
  /** Repositories that the program may write, except for what Git runs of them. */
  readonly guarded?: readonly string[];
}

export interface GrantInput {
  readonly checkout: string;
  /** The private folders of the execution. */
  readonly session: readonly string[];
  /** The folders of installed tools. */
  readonly toolchain: readonly string[];
  readonly caches?: readonly string[];
  /** What the person has granted besides. */
  readonly access: ShellAccess;
  readonly host: {
    readonly platform: NodeJS.Platform;
    readonly projectRoots: readonly string[];
    /** Where the application keeps its own records. */
    readonly appDataRoots: readonly string[];
  };
  readonly checkoutProtected: ProtectedPaths;
  readonly git?: ShellGitView;
}

/** What Git runs, or where it looks for what it runs. */
const guardedNames: GuardedStores['protect'] = ['config', 'config.worktree', 'hooks', 'modules'];

/** Opens a checkout and what was granted besides, and nothing of other projects beyond that. */
export async function compileShellFilesystem(input: GrantInput): Promise<ShellFilesystemGrant> {
  const { checkout, session, toolchain, caches = [], access, host, checkoutProtected, git } = input;
  const { platform } = host;
  const writable = [checkout, ...session, ...access.write];
  const readable = [...toolchain, ...caches, ...access.read];
  const fold = (path: string) => (platform === 'linux' ? path : path.toLowerCase());
  const otherProjects = host.projectRoots
    .map(realPathOf)
    .filter((root) => fold(root) !== fold(checkout));
  const writeControls = (
    await Promise.all(
      access.write.map(async (root) => [
        ...controlDirectoryNames.map((name) => join(root, name)),
        ...(await nestedControlPaths(root)).repositories,
      ]),
    )
  ).flat();
  const denied = unique([
    ...checkoutProtected.denied,
    ...(await carve(
      platform,
      [...otherProjects, ...host.appDataRoots.map(realPathOf)],
      [...writable, ...readable],
    )),
    ...otherProjects.flatMap((root) => projectControlPaths.map((path) => join(root, path))),
    ...writeControls,
  ]).filter(isAbsolute);
  const readOnly = checkoutProtected.readOnly.filter(
    (path) => isAbsolute(path) && !denied.some((folder) => liesWithin(path, folder)),
  );
  const { guarded = [] } = checkoutProtected;
  return {
    writable: unique(writable),
    readable: unique(readable),
    readOnly: unique([...readOnly, ...(git ? [git.directory, git.objects] : []), ...caches]),
    denied,
    directories: unique([...checkoutProtected.directories, ...writeControls]),
    ...(guarded.length > 0 && { guardedStores: { stores: guarded, protect: guardedNames } }),
  };
}

/** The largest parts of the denied paths that hold none of the allowed folders. */
export async function carve(
  platform: NodeJS.Platform,
  denied: readonly string[],
  allowed: readonly string[],
): Promise<string[]> {
  const fold = (path: string) => (platform === 'linux' ? path : path.toLowerCase());
  const parts = await Promise.all(
    denied.map(async (path) => {
      const inside = allowed.filter((root) => liesWithin(fold(root), fold(path)));
      if (inside.length === 0) return [path];
      if (inside.some((root) => fold(root) === fold(path))) return [];
      const names = await readdir(path).catch(() => []);
      return carve(
        platform,
        names.map((name) => join(path, name)),
        inside,
      );
    }),
  );
  return unique(parts.flat());
}

const unique = (paths: readonly string[]): string[] => [...new Set(paths)];

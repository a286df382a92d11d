// Git runs programs that a repository names, and prompts and editors start Git wherever the person looks. So with a
// repository that it makes, a command could act outside of the sandbox.

import { lstat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { gitProgramsOf, isRepository, nestedControlPaths } from '@zorlen/filesystem';
import { liesWithin } from '@zorlen/filesystem/location';

/** What there was in some folders before a command, in a form that another process can be told. */
export interface KnownRepositories {
  readonly folders: readonly string[];
  /** The numbers of repositories and hooks, which they keep when they are moved. */
  readonly identities: readonly string[];
}

/** Remembers the repositories and hooks in some folders, of which `existing` lie below them. */
export async function rememberRepositories(
  folders: readonly string[],
  existing: readonly string[],
): Promise<KnownRepositories> {
  const identities = await identitiesOf([...existing, ...(await repositoriesAmong(folders))]);
  return { folders, identities: identities.filter((one) => one !== undefined) };
}

/**
 * New repositories and hooks by which Git runs something: as soon as somebody looks, or also later. While a command still
 * runs, it may need those that run something later.
 */
export async function findNewRepositories(
  { folders, identities }: KnownRepositories,
  runs: 'at once' | 'ever',
): Promise<readonly string[]> {
  const known = new Set<string | undefined>(identities);
  const newAmong = async (paths: readonly string[]) => {
    const found = await identitiesOf(paths);
    return paths.filter((_, index) => !known.has(found[index]));
  };
  const options = { isInUse: runs === 'at once' };
  const found = await Promise.all(folders.map((folder) => nestedControlPaths(folder, options)));
  const repositories = await newAmong([
    ...(await repositoriesAmong(folders)),
    ...found.flatMap((one) => one.repositories),
  ]);
  const judge = runs === 'ever' ? mayRunSomething : runsAtOnce;
  const answers = await Promise.all(repositories.map((one) => judge(one, folders)));
  return [
    ...repositories.filter((_, index) => answers[index]),
    ...(await newAmong(found.flatMap(({ hooks }) => hooks))),
  ];
}

/** Most are plain copies of a library, and may come from the person, who works beside the agent. */
async function mayRunSomething(repository: string, folders: readonly string[]): Promise<boolean> {
  const programs = await programsOf(repository, folders);
  return !programs || programs.atOnce.length > 0 || programs.hasOtherHooks;
}

async function runsAtOnce(repository: string, folders: readonly string[]): Promise<boolean> {
  const isFolder = (await lstat(repository).catch(() => undefined))?.isDirectory();
  if (isFolder && !(await isRepository(repository))) return false; // not yet, or no longer
  const programs = await programsOf(repository, folders);
  return programs !== undefined && programs.atOnce.length > 0;
}

function programsOf(repository: string, folders: readonly string[]) {
  const folder = folders.find((one) => liesWithin(repository, one)) ?? dirname(repository);
  return gitProgramsOf(repository, folder).catch(() => undefined);
}

async function repositoriesAmong(folders: readonly string[]): Promise<string[]> {
  const answers = await Promise.all(folders.map(isRepository));
  return folders.filter((_, index) => answers[index]);
}

function identitiesOf(paths: readonly string[]): Promise<(string | undefined)[]> {
  return Promise.all(
    paths.map(async (path) => {
      const stats = await lstat(path, { bigint: true }).catch(() => undefined);
      return stats && `${stats.dev}:${stats.ino}`;
    }),
  );
}

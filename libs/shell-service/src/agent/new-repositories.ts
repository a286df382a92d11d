// Git runs programs that a repository names, and prompts and editors start Git wherever the person looks. So with a
// repository that it leaves behind, a command could act outside of the sandbox.

import { randomUUID } from 'node:crypto';
import { lstat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { codeOf, messageOf } from '@zorlen/core';
import { gitProgramsOf, isRepository, nestedControlPaths, renameInside } from '@zorlen/filesystem';
import { liesWithin } from '@zorlen/filesystem/location';

/**
 * Remembers the repositories and hooks in some folders, of which `existing` lie below them. What it returns is called after
 * a command: it takes new ones out of use where Git would run something, and answers what has to be said about them.
 */
export async function rememberRepositories(
  folders: readonly string[],
  existing: readonly string[],
): Promise<() => Promise<string>> {
  const began = Date.now();
  const known = new Set(await identitiesOf([...existing, ...(await repositoriesAmong(folders))]));
  const newAmong = async (paths: readonly string[]) => {
    const identities = await identitiesOf(paths);
    return paths.filter((_, index) => !known.has(identities[index]));
  };
  return async () => {
    const found = await Promise.all(
      folders.map((folder) => nestedControlPaths(folder, { openChangedSince: began })),
    );
    const repositories = await newAmong([
      ...(await repositoriesAmong(folders)),
      ...found.flatMap((one) => one.repositories),
    ]);
    const answers = await Promise.all(repositories.map((one) => mayRunSomething(one, folders)));
    const harmful = [
      ...repositories.filter((_, index) => answers[index]),
      ...(await newAmong(found.flatMap(({ hooks }) => hooks))),
    ];
    const lines = await Promise.all(harmful.map(takeOutOfUse));
    const told = lines.filter((line) => line !== undefined);
    return told.length === 0 ? '' : `\n${explanation}\n${told.join('\n')}\n`;
  };
}

const explanation =
  'Note of Qiv: Git would run programs because of these new files, so they are taken out of use. The person can rename them back:';

/** Most are plain copies of a library, and may come from the person, who works beside the agent. */
async function mayRunSomething(repository: string, folders: readonly string[]): Promise<boolean> {
  const folder = folders.find((one) => liesWithin(repository, one)) ?? dirname(repository);
  const programs = await gitProgramsOf(repository, folder).catch(() => undefined);
  return !programs || programs.atOnce.length > 0 || programs.hasOtherHooks;
}

async function repositoriesAmong(folders: readonly string[]): Promise<string[]> {
  const answers = await Promise.all(folders.map(isRepository));
  return folders.filter((_, index) => answers[index]);
}

/** The numbers of entries, which they keep when they are moved. */
function identitiesOf(paths: readonly string[]): Promise<(string | undefined)[]> {
  return Promise.all(
    paths.map(async (path) => {
      const stats = await lstat(path, { bigint: true }).catch(() => undefined);
      return stats && `${stats.dev}:${stats.ino}`;
    }),
  );
}

/** Without its head, a folder is no repository to Git. */
async function takeOutOfUse(repository: string): Promise<string | undefined> {
  const stats = await lstat(repository).catch(() => undefined);
  if (!stats) return undefined;
  const entry = stats.isDirectory() ? join(repository, 'HEAD') : repository;
  const name = `${basename(entry)}.disabled-${randomUUID().slice(0, 8)}`;
  try {
    await renameInside(dirname(entry), basename(entry), name);
    return `${entry} is now ${name}`;
  } catch (error) {
    return codeOf(error) === 'ENOENT' ? undefined : `${entry} stays in use: ${messageOf(error)}`;
  }
}

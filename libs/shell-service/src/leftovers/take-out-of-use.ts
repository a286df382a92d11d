import { randomUUID } from 'node:crypto';
import { lstat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { codeOf, messageOf } from '@zorlen/core';
import { renameInside } from '@zorlen/filesystem';

/** Has Git pass over a repository or hook, and answers what is to be said of it, unless it is gone. */
export async function takeOutOfUse(repository: string): Promise<string | undefined> {
  const stats = await lstat(repository).catch(() => undefined);
  if (!stats) return undefined;
  const entry = stats.isDirectory() ? join(repository, 'HEAD') : repository; // without it, a folder is none to Git
  const name = `${basename(entry)}.disabled-${randomUUID().slice(0, 8)}`;
  try {
    await renameInside(dirname(entry), basename(entry), name);
    return `${entry} is now ${name}`;
  } catch (error) {
    return codeOf(error) === 'ENOENT' ? undefined : `${entry} stays in use: ${messageOf(error)}`;
  }
}

// Git follows links in its own folder when it writes, and opens whatever lies there. A folder from somebody else could have
// it add to any file, or wait for ever.

import { lstat, readdir, readlink, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { codeOf } from '@zorlen/core';
import { RevisionPortError } from '../contract/errors.ts';

/** The person's lists for Git, and repositories of their own. */
const untouched: ReadonlySet<string> = new Set([
  'annex',
  'info/attributes',
  'info/exclude',
  'modules',
]);

/** Nobody writes through these links: those of the person's programs, and of objects, which Git replaces. */
const mayHaveLinks = /^(?:hooks|objects\/[\da-f]{2})(?:\/|$)/;

export interface OddFile {
  readonly path: string;
  readonly kind: 'link' | 'pipe';
}

/** Returns a link by which a Git folder has some of its files elsewhere, or a pipe in place of a file. */
export async function findOddFile(gitFolder: string, below = ''): Promise<OddFile | undefined> {
  const listed = readdir(join(gitFolder, below), { withFileTypes: true });
  const entries = await listed.catch((error: unknown) => {
    if (codeOf(error) === 'ENOENT' || mayHaveLinks.test(below)) return []; // Git tidies up, and nobody writes there
    throw error;
  });
  const looks = entries.map(async (entry): Promise<OddFile | undefined> => {
    const path = below === '' ? entry.name : `${below}/${entry.name}`;
    if (untouched.has(path) || holdsLargeFiles.test(path)) return undefined;
    if (entry.isDirectory()) return findOddFile(gitFolder, path);
    const place = join(gitFolder, path);
    const isLink = entry.isSymbolicLink();
    if (isLink && !mayHaveLinks.test(path) && mayLeadOut(await readlink(place))) {
      return { path, kind: 'link' };
    }
    const isPipe = isLink ? await isPipeAt(place) : entry.isFIFO();
    return isPipe ? { path, kind: 'pipe' } : undefined;
  });
  return (await Promise.all(looks)).find((odd) => odd !== undefined);
}

/** There are many of them, and Git doesn't look there. */
const holdsLargeFiles = /^lfs\/objects\/[^/]+\/[\da-f]{2}$/;

/** Whoever opens a pipe waits until somebody writes into it. */
export async function isPipeAt(path: string): Promise<boolean> {
  return (await stat(path).catch(() => undefined))?.isFIFO() === true;
}

export function pipeInGitFolder(path: string): RevisionPortError {
  return new RevisionPortError(
    'INVALID_REPOSITORY',
    `Qiv cannot record revisions in this repository: its .git/${path} is a pipe, which Git would wait for. Put the file back.`,
  );
}

/** Links that only lead down stay inside, also one behind the other. */
function mayLeadOut(target: string): boolean {
  return /^(?:[/\\]|[a-z]:)|(?:^|[/\\])\.\.(?:[/\\]|$)/i.test(target);
}

/** Whether something that is written to the hooks could end up elsewhere. */
export async function hasLinkedHooks(gitFolder: string): Promise<boolean> {
  const hooks = join(gitFolder, 'hooks');
  if ((await lstat(hooks).catch(() => undefined))?.isSymbolicLink()) return true;
  const entries = await readdir(hooks, { withFileTypes: true }).catch(() => []);
  return entries.some((entry) => entry.isSymbolicLink());
}

import { lstat, open, readdir, readFile } from 'node:fs/promises';
import { join, relative, sep } from 'node:path';
import { codeOf, mapInLanes } from '@zorlen/core';
import type { NamedHead } from '../contract/port.ts';
import { existsAt, stateAt } from './files.ts';
import { createKnownListing } from './known-listing.ts';
import type { GitStore, RunOptions } from './store.ts';

/** All refs of the project. Tags are listed with the ids of their own objects. */
export const knownRefs = createKnownListing(
  stateOfRefs,
  async (store) => (await refsInFiles(store)) ?? listRefsWith(store),
);

/** All refs of the repository in which the command works. */
export async function listRefsWith(store: GitStore, options?: RunOptions): Promise<NamedHead[]> {
  const format = '--format=%(refname)%00%(objectname)';
  const listed = await store.text(['for-each-ref', format], options);
  return listed.split('\n').flatMap((line) => {
    const [name, head] = line.split('\0');
    return name && head ? [{ name, head }] : [];
  });
}

/** Git keeps more refs than these together in one file as soon as it tidies up. Until then, it lists them faster. */
const mostFiles = 1000;

/** A text that changes with any ref, or nothing where Git keeps them in another form. */
async function stateOfRefs(store: GitStore): Promise<string | undefined> {
  const paths = await refFiles(store);
  const all = paths && [packedRefsOf(store), ...paths];
  return (
    all && JSON.stringify(await Promise.all(all.map(async (path) => [path, await stateAt(path)])))
  );
}

async function refFiles({ gitFolder }: GitStore): Promise<string[] | undefined> {
  if (await existsAt(join(gitFolder, 'reftable'))) return undefined;
  const options = { recursive: true, withFileTypes: true } as const;
  const entries = await readdir(join(gitFolder, 'refs'), options).catch(() => undefined);
  const files = entries?.filter((entry) => !entry.isDirectory());
  if (!files || files.length > mostFiles || !files.every((entry) => entry.isFile())) {
    return undefined; // nothing here tells of changes behind a link
  }
  return files.map(({ parentPath, name }) => join(parentPath, name)).toSorted();
}

const packedRefsOf = ({ gitFolder }: GitStore) => join(gitFolder, 'packed-refs');

/** What Git would list, which takes it longer to start. Nothing where it has to tell what a file means. */
async function refsInFiles(store: GitStore): Promise<NamedHead[] | undefined> {
  const paths = (await refFiles(store))?.filter((path) => !path.endsWith('.lock'));
  if (!paths) return undefined;
  const heads = await mapInLanes(paths, readingLanes, idIn);
  if (heads.includes(undefined)) return undefined;
  // Git packs refs before it removes their own files, so what was just packed is found here.
  const packed = await packedRefs(packedRefsOf(store));
  if (!packed) return undefined;
  for (const [index, path] of paths.entries()) {
    const name = relative(store.gitFolder, path).replaceAll(sep, '/');
    if (!isRefName(name)) return undefined;
    if (heads[index] !== 'gone') packed.set(name, heads[index]!);
  }
  return Array.from(packed, ([name, head]) => ({ name, head }));
}

const readingLanes = 16;

/**
 * Programs that copy folders to other computers leave files such as "main (copy)", which are no branches. Of names that aren't
 * UTF-8, nothing but U+FFFD is known here.
 */
function isRefName(name: string): boolean {
  return !/[\0-\x20\x7f~^:?*[\\\ufffd]|\.\.|@\{|\/\.|\.(?:\/|$)|\.lock\//.test(name);
}

/** An id has 40 or 64 digits. A folder may come from anybody, with files of any length in it. */
const longestRef = 65; // bytes

/** The id that a ref's file holds. */
export async function idIn(path: string): Promise<string | undefined> {
  try {
    await using file = await open(path);
    const { buffer, bytesRead } = await file.read(Buffer.alloc(longestRef + 1), 0);
    const text = buffer.toString('latin1', 0, bytesRead);
    return /^(?!0+\n)([0-9a-f]{40}|[0-9a-f]{64})\n$/.exec(text)?.[1];
  } catch (error) {
    return codeOf(error) === 'ENOENT' ? 'gone' : undefined;
  }
}

async function packedRefs(path: string): Promise<Map<string, string> | undefined> {
  try {
    // A folder from somebody else may have a link there, also to a device that never ends.
    if (!(await lstat(path)).isFile()) return undefined;
    const text = await readFile(path, 'utf8');
    const lines = text.matchAll(/^([0-9a-f]{40}|[0-9a-f]{64}) (refs\/[^\n]+)$/gm);
    return new Map(Array.from(lines, ([, head, name]) => [name!, head!]));
  } catch (error) {
    return codeOf(error) === 'ENOENT' ? new Map() : undefined;
  }
}

import { createHash } from 'node:crypto';
import type { FileHandle } from 'node:fs/promises';
import { assertRootedPath, mapInLanes, sha256Hex } from '@zorlen/core';
import { ifAny } from '../../errors.ts';
import type { RootFolder } from '../root-folder.ts';
import { digestSmallFilesInside } from './small-files.ts';
import { chunksOf, openHeld, readSmall } from './read.ts';

/** More lanes read no faster: digests are computed on one thread. */
const hashConcurrency = 8;
/** Fewer files are no work for a thread, which may still have to start. */
const MANY_FILES = 32;

/** The lower-case hexadecimal SHA-256 of each file, "missing" where there is none. */
export async function hashFilesInside(
  root: RootFolder,
  paths: readonly string[],
): Promise<Record<string, string>> {
  for (const path of paths) assertRootedPath(path);
  const distinct = Array.from(new Set(paths));
  const small =
    distinct.length < MANY_FILES
      ? new Map<string, string>()
      : await digestSmallFilesInside(root, distinct);
  const digests = await mapInLanes(
    distinct,
    hashConcurrency,
    async (path) => small.get(path) ?? (await digestOf(root, path)),
  );
  return Object.fromEntries(distinct.map((path, index) => [path, digests[index]!]));
}

async function digestOf(root: RootFolder, path: string): Promise<string> {
  const digest = root.read(path, async (entry) => {
    const small = await readSmall(entry);
    if (small) return sha256Hex(small);
    await using handle = await openHeld(entry, path);
    return await sha256Of(handle);
  });
  return (await ifAny(digest)) ?? 'missing';
}

async function sha256Of(handle: FileHandle): Promise<string> {
  const digest = createHash('sha256');
  for await (const chunk of chunksOf(handle)) digest.update(chunk);
  return digest.digest('hex');
}

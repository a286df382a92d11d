/*
 * Frees space in the store in stages: abandoned staging folders are listed, then dead links and
 * unused closures are taken out under the store's lock, then blobs without a receipt are looked
 * for. The slow deletion of whole trees comes last, outside the lock, so that others needn't wait
 * for it. Closures and blobs also have to be older than a fixed age before they go.
 */
import type { Stats } from 'node:fs';
import { readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { isNotFoundError, isPlainRecord } from '@zorlen/core';
import { blobKey } from '../store/blobs.ts';
import { discardClosure, readReceipt } from '../store/closures.ts';
import { abandonedAge, type StoreLayout } from '../store/layout.ts';
import { liveClosures } from '../store/links.ts';
import { abandoned } from '../store/staging.ts';
import { withStoreLock } from '../store/store-lock.ts';
import { treeBytes } from '../store/tree.ts';

/** How many of each were removed. */
export interface GarbageSummary {
  readonly links: number;
  readonly closures: number;
  readonly blobs: number;
  readonly staging: number;
  readonly freedBytes: number;
}

/** Removes what no installation uses any more. Whatever is young may be somebody's who hasn't said so yet. */
export async function collectGarbage(
  layout: StoreLayout,
  signal: AbortSignal,
): Promise<GarbageSummary> {
  const staging = await foldersWhere(layout.staging, (path) => abandoned(path, Date.now()));
  // Which closures are live and which are discarded is settled under one lock, so that a link
  // written under the same lock can't come in between.
  const { links, retired } = await withStoreLock(layout, async () => {
    const { live, deadLinks } = await liveClosures(layout, signal);
    for (const name of deadLinks) await rm(join(layout.links, name), { force: true });
    const trash: string[] = [];
    for (const key of await namesIn(layout.closures)) {
      signal.throwIfAborted();
      // A closure without a link is spared while it is young, because its link may be about to be
      // written.
      if (live.has(key) || !(await isOld(join(layout.closures, key)))) continue;
      trash.push(await discardClosure(layout, key));
    }
    return { links: deadLinks.length, retired: trash };
  });
  // Reading all receipts is spared when no closure was retired.
  const blobs = retired.length > 0 ? await unusedBlobs(layout) : [];

  let freedBytes = 0;
  for (const path of [...staging, ...retired, ...blobs]) {
    signal.throwIfAborted();
    // A sum of 0 falls back to the size of the path itself, and a path that is already gone counts
    // as 0.
    freedBytes += (await treeBytes(path)) || ((await statIfThere(path))?.size ?? 0);
    await rm(path, { recursive: true, force: true });
  }
  return {
    links,
    closures: retired.length,
    blobs: blobs.length,
    staging: staging.length,
    freedBytes,
  };
}

/** Blobs that no closure could be repaired with. */
async function unusedBlobs(layout: StoreLayout): Promise<string[]> {
  const used = new Set<string>();
  for (const key of await namesIn(layout.closures)) {
    const receipt = await readReceipt(layout, key);
    for (const file of receipt?.dependencyFiles ?? []) {
      // Receipts are read from disk, so a row of another form is passed over instead of failing
      // the collection.
      const integrity = isPlainRecord(file) ? file['integrity'] : undefined;
      const blob = typeof integrity === 'string' ? await blobKey(layout, integrity) : undefined;
      if (blob !== undefined) used.add(blob);
    }
  }
  // The last 64 characters of the path are compared with the blob keys, so keys must have that
  // length and end the file name. A young blob may belong to a preparation that has no receipt
  // yet.
  return foldersWhere(layout.blobs, async (path) => !used.has(path.slice(-64)) && isOld(path));
}

async function foldersWhere(
  folder: string,
  matches: (path: string) => Promise<boolean>,
): Promise<string[]> {
  const paths: string[] = [];
  for (const name of await namesIn(folder)) {
    const path = join(folder, name);
    if (await matches(path)) paths.push(path);
  }
  return paths;
}

/**
 * A folder that doesn't exist yet counts as empty; other errors are passed on.
 */
function namesIn(folder: string): Promise<string[]> {
  return readdir(folder).catch((error: unknown) => {
    if (isNotFoundError(error)) return [];
    throw error;
  });
}

/**
 * A path that has vanished isn't old, so it is neither listed nor counted as removed.
 */
async function isOld(path: string): Promise<boolean> {
  const found = await statIfThere(path);
  return found !== undefined && Date.now() - found.mtimeMs > abandonedAge;
}

/** Another copy of Qiv may collect at the same time. */
function statIfThere(path: string): Promise<Stats | undefined> {
  return stat(path).catch((error: unknown) => {
    if (isNotFoundError(error)) return undefined;
    throw error;
  });
}

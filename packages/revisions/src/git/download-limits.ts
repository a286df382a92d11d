// Servers decide how much they send. Without an end to it, they would fill the disk.

import { mkdir, readdir, rm, stat, statfs } from 'node:fs/promises';
import { join } from 'node:path';
import { every, randomUuid } from '@zorlen/core';
import { RevisionPortError } from '../contract/errors.ts';
import type { RemoteAddress } from '../contract/port.ts';
import type { LfsPointer } from '../contract/tree.ts';
import { placeObject } from './files.ts';
import { foreignBytes } from './large-object-verdicts.ts';
import { hostOf } from './transport-values.ts';

export interface DownloadLimits {
  /** The project's own Git folder. */
  readonly gitFolder: string;
  readonly remote: RemoteAddress;
  readonly signal?: AbortSignal | undefined;
  /** Returns the bytes that are free where a folder lies. */
  readonly roomAt?: (folder: string) => Promise<number>;
}

/** What stays free for everything else that the person does, where there is that much. */
const reserve = 1024 ** 3; // bytes
const checkingInterval = 250; // milliseconds

/**
 * Runs what fetches revisions, with variables that have their objects lie apart until all are here. Nothing stays of a fetch
 * that fails, and Git would begin anew in any case.
 */
export async function fetchWithinLimits<Result>(
  limits: DownloadLimits,
  run: (signal: AbortSignal, env: NodeJS.ProcessEnv) => Promise<Result>,
): Promise<Result> {
  const objects = join(limits.gitFolder, 'objects');
  const apart = join(objects, `tmp_objdir-${randomUuid()}`); // Git clears away what is called so, if we can't
  const env = {
    GIT_OBJECT_DIRECTORY: apart,
    GIT_ALTERNATE_OBJECT_DIRECTORIES: `"${objects.replaceAll(/["\\]/g, String.raw`\$&`)}"`,
  };
  await mkdir(apart);
  try {
    const outcome = await runWithinLimits(limits, (signal) => run(signal, env));
    if ('reached' in outcome) throw outcome.reached;
    await moveObjects(apart, objects);
    return outcome.result;
  } finally {
    await removeIfPossible(apart);
  }
}

async function moveObjects(from: string, to: string): Promise<void> {
  const folders = (await namesIn(from)).filter((name) => /^(?:[0-9a-f]{2}|pack)$/.test(name));
  for (const folder of folders) {
    await mkdir(join(to, folder), { recursive: true });
    const isIndex = (name: string) => name.endsWith('.idx'); // by which Git finds what lies beside it
    const names = await namesIn(join(from, folder));
    for (const name of [...names.filter((one) => !isIndex(one)), ...names.filter(isIndex)]) {
      await placeObject(join(from, folder, name), join(to, folder, name));
    }
  }
}

/**
 * Runs what fetches these large objects, or returns why it was ended. Git LFS goes on later with what it has of one, so only
 * what is too much is removed.
 */
export async function fetchObjectsWithinLimits<Result>(
  limits: DownloadLimits,
  pointers: Iterable<LfsPointer>,
  run: (signal: AbortSignal) => Promise<Result>,
): Promise<Result | RevisionPortError> {
  const folder = join(limits.gitFolder, 'lfs', 'incomplete');
  const sizes = new Map(Array.from(pointers, ({ oid, size }) => [oid, size]));
  /** Those of which more is here than their pointers say, or than fits at all. */
  const excessive = async (hasRoom: boolean) => {
    const found: string[] = [];
    for (const name of await namesIn(folder)) {
      const wanted = sizes.get(name.slice(0, oidLength));
      if (wanted === undefined) continue;
      const path = join(folder, name);
      const { size } = await stat(path).catch(() => ({ size: 0 }));
      if (!hasRoom || size > wanted) found.push(path);
    }
    return found;
  };
  const look = async () => ((await excessive(true)).length > 0 ? foreignBytes() : undefined);
  let hasRoom = true;
  try {
    const outcome = await runWithinLimits(limits, run, look);
    if (!('reached' in outcome)) return outcome.result;
    hasRoom = outcome.reached.code !== 'DISK_FULL';
    return outcome.reached;
  } finally {
    for (const path of await excessive(hasRoom)) await removeIfPossible(path);
  }
}

const oidLength = 64;

/** Ends what runs once the disk is nearly full, or once `look` finds another reason. */
async function runWithinLimits<Result>(
  { gitFolder, remote, signal, roomAt = freeBytesAt }: DownloadLimits,
  run: (signal: AbortSignal) => Promise<Result>,
  look: () => Promise<RevisionPortError | undefined> = async () => undefined,
): Promise<{ readonly result: Result } | { readonly reached: RevisionPortError }> {
  const least = Math.min(reserve, (await roomAt(gitFolder)) / 2);
  const ending = new AbortController();
  let reached: RevisionPortError | undefined;
  const check = async () => {
    const hasRoom = (await roomAt(gitFolder)) >= least;
    const message = `${hostOf(remote)} sends more than this disk has room for.`;
    reached ??= hasRoom ? await look() : new RevisionPortError('DISK_FULL', message);
    if (reached) ending.abort(reached);
  };
  const stopChecking = every(checkingInterval, () => void check());
  try {
    return { result: await run(AbortSignal.any([ending.signal, ...(signal ? [signal] : [])])) };
  } catch (error) {
    if (!reached || signal?.aborted) throw error;
    return { reached };
  } finally {
    stopChecking();
  }
}

/** Where that can't be told, there is no limit. */
async function freeBytesAt(folder: string): Promise<number> {
  const { bavail, bsize } = await statfs(folder).catch(() => ({ bavail: Infinity, bsize: 1 }));
  return bavail * bsize;
}

const namesIn = (folder: string): Promise<string[]> => readdir(folder).catch(() => []);

/** A program may still have it open, and Git removes it some day. */
const removeIfPossible = (path: string): Promise<void> =>
  rm(path, { recursive: true, force: true, maxRetries: 3 }).catch(() => undefined);

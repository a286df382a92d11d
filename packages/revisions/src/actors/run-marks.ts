import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { codeOf, randomUuid } from '@zorlen/core';
import { FileLock } from '@zorlen/filesystem';
import { makeRepositoryFolder } from '../records/repository-folder.ts';

/** Tells whether the host that owns a run is still there. Each host of a project holds one mark as long as it runs. */
export interface RunMarks {
  /** The mark of this host. */
  readonly mark: string;
  /** No other host had the project open when this one began. */
  readonly isAlone: boolean;
  isFree(holder: string | undefined): Promise<boolean>;
  release(): Promise<void>;
}

export async function takeRunMark(folder: string): Promise<RunMarks> {
  await makeRepositoryFolder(folder);
  const mark = randomUuid();
  const fileOf = (name: string) => join(folder, `${encodeURIComponent(name)}.lock`);
  const lock = await FileLock.take(fileOf(mark));
  const isFree: RunMarks['isFree'] = async (holder) => {
    if (holder === undefined || holder === mark) return true;
    try {
      const left = await FileLock.take(fileOf(holder));
      await left.remove(); // its host has ended, and none gets the same mark
      return true;
    } catch (error) {
      if (codeOf(error) === 'AUTHORITY_ALREADY_OWNED') return false;
      throw error;
    }
  };
  const isAlone = await sweepMarks(folder, isFree).catch(() => false); // the next start tries again
  return { mark, isAlone, isFree, release: () => lock.remove() };
}

/** Hosts that were killed have left theirs. Returns whether no other is there. */
async function sweepMarks(folder: string, isFree: RunMarks['isFree']): Promise<boolean> {
  let isAlone = true;
  for (const name of await readdir(folder)) {
    const isLeft = await isFree(decodeURIComponent(name.replace(/\.lock$/, '')));
    isAlone &&= isLeft;
  }
  return isAlone;
}

import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { codeOf, randomUuid } from '@zorlen/core';
import { FileLock } from '@zorlen/filesystem';
import { makeRepositoryFolder } from '../records/repository-folder.ts';

/** Tells whether the host that owns a run is still there. Each host of a project holds one mark as long as it runs. */
export interface RunMarks {
  /** The mark of this host. */
  readonly mark: string;
  isFree(holder: string | undefined): Promise<boolean>;
  release(): Promise<void>;
}

export async function takeRunMark(folder: string): Promise<RunMarks> {
  await makeRepositoryFolder(folder);
  const mark = randomUuid();
  const fileOf = (name: string) => join(folder, `${encodeURIComponent(name)}.lock`);
  const lock = await FileLock.take(fileOf(mark));
  const marks: RunMarks = {
    mark,
    async isFree(holder) {
      if (holder === undefined || holder === mark) return true;
      try {
        const left = await FileLock.take(fileOf(holder));
        await left.remove(); // its host has ended, and none gets the same mark
        return true;
      } catch (error) {
        if (codeOf(error) === 'AUTHORITY_ALREADY_OWNED') return false;
        throw error;
      }
    },
    release: () => lock.remove(),
  };
  await sweepMarks(folder, marks).catch(() => undefined); // the next start tries again
  return marks;
}

/** Hosts that were killed have left theirs. */
async function sweepMarks(folder: string, marks: RunMarks): Promise<void> {
  for (const name of await readdir(folder)) {
    await marks.isFree(decodeURIComponent(name.replace(/\.lock$/, '')));
  }
}

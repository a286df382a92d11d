// Who is replacing the files of a checkout. Another copy of the application may have the same project open: a second one on this
// computer, or one on another where the project lies in a network folder.

import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { codeOf, pause } from '@zorlen/core';
import { FileLock } from '@zorlen/filesystem';
import { openControlRecord, type ControlRecord } from '../records/control-record.ts';
import { makeRepositoryFolder } from '../records/repository-folder.ts';
import { treeReplacementOf, type TreeReplacement } from '../records/tree-replacement.ts';

export type Replacements = ReturnType<typeof createReplacements>;

/** Another copy that only looks whether anybody has the lock lets go of it at once. */
const triesToLock = 4;
const betweenTries = 50; // milliseconds

export function createReplacements(folder: string) {
  /** What this process is replacing, or about to. */
  const own = new Set<string>();
  const lockOf = (checkoutId: string) => join(folder, `${checkoutId}.lock`);
  const recordPathOf = (checkoutId: string) => join(folder, `${checkoutId}.json`);

  /** Returns nothing while another copy has it. */
  const lock = async (checkoutId: string): Promise<FileLock | undefined> => {
    await makeRepositoryFolder(folder);
    return FileLock.take(lockOf(checkoutId)).catch((error: unknown) => {
      if (codeOf(error) === 'AUTHORITY_ALREADY_OWNED') return undefined;
      throw error;
    });
  };

  return {
    /** Tells what a replacement does, also once its process has ended in the middle. */
    recordOf: (checkoutId: string): ControlRecord<TreeReplacement | null> =>
      openControlRecord(recordPathOf(checkoutId), treeReplacementOf),

    /** Runs the operation while no other copy replaces these files, or returns what it is told to where one does. */
    async whileAlone<Result, Other>(
      checkoutId: string,
      operation: () => Promise<Result>,
      otherwise: () => Other,
    ): Promise<Result | Other> {
      if (own.has(checkoutId)) return operation(); // whoever has the fence does one thing within another
      own.add(checkoutId);
      try {
        let held = await lock(checkoutId);
        for (let tries = 1; !held && tries < triesToLock; tries += 1) {
          await pause(betweenTries);
          held = await lock(checkoutId);
        }
        if (!held) return otherwise();
        return await operation().finally(() => held.remove());
      } finally {
        own.delete(checkoutId);
      }
    },

    /** Since when another copy replaces these files, in milliseconds since 1970. Nothing when none does. */
    async elsewhereSince(checkoutId: string): Promise<number | undefined> {
      if (own.has(checkoutId)) return undefined;
      const since = (await stat(lockOf(checkoutId)).catch(() => undefined))?.mtimeMs;
      if (since === undefined) return undefined;
      const left = await lock(checkoutId);
      await left?.remove(); // its process has ended
      return left || own.has(checkoutId) ? undefined : since;
    },

    /** A text that changes with each replacement, also one that was called off. */
    async mark(checkoutId: string): Promise<string> {
      const found = await stat(recordPathOf(checkoutId)).catch(() => undefined);
      return found ? `${found.ino} ${found.ctimeMs}` : '';
    },
  };
}

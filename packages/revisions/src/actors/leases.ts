/*
 * Keeps one JSON record per agent run in a folder, under a file name made from the run's id.
 * Writing replaces a run's record and then passes it to the chat history, if there is one; reading
 * gives the records in the order of their file names; retiring looks at the record's attempt
 * before it deletes the file. Nothing is held in memory, so the folder alone tells which runs have
 * a lease.
 */
import { readdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { codeOf } from '@zorlen/core';
import { writeFileAtomic } from '@zorlen/filesystem/atomic-write';
import type { TurnKey } from '@zorlen/types';
import { RevisionPortError } from '../contract/errors.ts';
import type { RunChats } from '../history/run-chats.ts';
import { leaseFileName, parseLeaseRecord, type LeaseRecord } from '../records/lease.ts';
import { makeRepositoryFolder } from '../records/repository-folder.ts';

export type Leases = ReturnType<typeof createLeases>;

/** The leases of a project's agent runs. */
export function createLeases(folder: string, runChats?: Pick<RunChats, 'note'>) {
  return {
    /** Fails when a lease can't be read: files could be saved or replaced while an agent works in them. */
    async readLeases(): Promise<LeaseRecord[]> {
      const names = await readdir(folder).catch(nothingIfMissing);
      const leases = await Promise.all(
        (names ?? [])
          .filter((name) => name.endsWith('.json'))
          .toSorted()
          .map(async (name) => {
            // A run can retire its lease between the listing and this read. Its file then counts
            // as gone and is filtered out below, instead of failing the whole call.
            const text = await readFile(join(folder, name), 'utf8').catch(nothingIfMissing);
            if (text === undefined) return undefined;
            const lease = parseLeaseRecord(name, text);
            if (lease) return lease;
            throw new RevisionPortError(
              'INVALID_REPOSITORY',
              `The saved run record ${name} cannot be read safely.`,
            );
          }),
      );
      return leases.filter((lease) => lease !== undefined);
    },

    async writeLease(lease: LeaseRecord): Promise<void> {
      await makeRepositoryFolder(folder);
      const text = `${JSON.stringify(lease, null, 2)}\n`;
      await writeFileAtomic(join(folder, leaseFileName(lease.runId)), text);
      await runChats?.note(lease).catch(() => undefined); // the history lacks a title, and the agent works
    },

    /** Removes the run's lease, unless another attempt has it by now. */
    async retireLease({ runId, attempt }: Pick<TurnKey, 'runId' | 'attempt'>): Promise<void> {
      const path = join(folder, leaseFileName(runId));
      const text = await readFile(path, 'utf8').catch(nothingIfMissing);
      const lease = text === undefined ? undefined : parseLeaseRecord(leaseFileName(runId), text);
      // With attempt 2 in the file, a call for attempt 1 leaves it and one for attempt 2 removes
      // it. A record with attempt 0, or one that can't be parsed, goes whichever attempt asks.
      if (!lease || lease.attempt === 0 || lease.attempt === attempt)
        await rm(path, { force: true });
    },
  };
}

function nothingIfMissing(error: unknown): undefined {
  // Other errors, such as a denied permission, go on to the caller: a folder that can't be read
  // must not look like one without leases.
  if (codeOf(error) !== 'ENOENT') throw error;
}

import { mkdir, readdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { codeOf } from '@zorlen/core';
import { writeFileAtomic } from '@zorlen/filesystem/atomic-write';
import { RevisionPortError } from '../contract/errors.ts';
import { leaseFileName, parseLeaseRecord, type LeaseRecord } from '../records/lease.ts';

export type Leases = ReturnType<typeof createLeases>;

/** The leases of a project's agent runs. */
export function createLeases(folder: string) {
  return {
    /** Fails when one can't be read: files could be saved or replaced while an agent works in them. */
    async readLeases(): Promise<LeaseRecord[]> {
      const names = await readdir(folder).catch(nothingIfMissing);
      const leases = await Promise.all(
        (names ?? [])
          .filter((name) => name.endsWith('.json'))
          .toSorted()
          .map(async (name) => {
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
      await mkdir(folder, { recursive: true });
      const text = `${JSON.stringify(lease, null, 2)}\n`;
      await writeFileAtomic(join(folder, leaseFileName(lease.runId)), text);
    },

    removeLease: (runId: string) => rm(join(folder, leaseFileName(runId)), { force: true }),
  };
}

function nothingIfMissing(error: unknown): undefined {
  if (codeOf(error) !== 'ENOENT') throw error;
}

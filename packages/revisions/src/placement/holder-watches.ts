import { setTimeout as wait } from 'node:timers/promises';
import type { Leases } from '../actors/leases.ts';
import type { RunMarks } from '../actors/run-marks.ts';
import type { LeaseRecord } from '../records/lease.ts';

export interface HolderWatchesOptions {
  readonly leases: Pick<Leases, 'readLeases'>;
  readonly marks: Pick<RunMarks, 'isFree'>;
  /** The program has gone, and left the lease. */
  readonly left: (lease: LeaseRecord) => void;
  /** The program has retired the lease itself. */
  readonly retired: (lease: LeaseRecord) => void;
  readonly signal: AbortSignal;
}

/** Nobody tells when another program ends. Each look starts a program that tries its lock. */
const LOOK_INTERVAL = 2000; // milliseconds

/** Watches the programs that hold files for agents of theirs. Each run has one watch at most. */
export function createHolderWatches(options: HolderWatchesOptions): (lease: LeaseRecord) => void {
  const { leases, marks, left, retired, signal } = options;
  const watched = new Set<string>();

  /** Returns the lease as long as it is held, perhaps for a later attempt by now. */
  const look = async (known: LeaseRecord): Promise<LeaseRecord | undefined> => {
    const lease = (await leases.readLeases()).find(({ runId }) => runId === known.runId);
    if (lease && !(await marks.isFree(lease.holder))) return lease;
    if (signal.aborted) return undefined;
    if (lease) left(lease);
    else retired(known);
    return undefined;
  };

  const watch = async (lease: LeaseRecord): Promise<void> => {
    let held: LeaseRecord | undefined = lease;
    while (held) {
      await wait(LOOK_INTERVAL, undefined, { signal, ref: false });
      held = await look(held).catch(() => held); // it can't be told now
    }
  };

  return (lease) => {
    if (signal.aborted || watched.has(lease.runId)) return;
    watched.add(lease.runId);
    const end = () => watched.delete(lease.runId);
    void watch(lease).then(end, end); // it fails when the project closes
  };
}

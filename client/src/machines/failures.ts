import { effect, untracked, type ReadonlySignal } from '@preact/signals';
import type { Unsubscribe } from '@zorlen/core';
import type { MachineJob } from '@zorlen/runtime/machines';
import { showEnd } from '../notice/state.ts';
import { wordsOfJob } from './words.ts';

/**
 * Tells of programs that fail while the page is open. Their machines only rest then, as after a good end, and whoever looks
 * at something else would take them for done. `nameOf` returns nothing until the machines are known, and they wait for that.
 */
export function tellFailures(
  jobs: ReadonlySignal<readonly MachineJob[]>,
  nameOf: (machineId: string) => string | undefined,
): Unsubscribe {
  const underWay = new Set<string>();
  /** What was told last of each machine. */
  const told = new Map<string, { readonly jobId: string; readonly takeBack: () => void }>();
  return effect(() => {
    for (const job of jobs.value) {
      const { jobId, machineId, program } = job;
      if (hasFailed(job)) {
        const name = underWay.has(jobId) ? nameOf(machineId) : undefined;
        if (name === undefined) continue;
        underWay.delete(jobId);
        const message = `${program.name} on ${name}: ${wordsOfJob(job)}`;
        told.set(machineId, { jobId, takeBack: showEnd(message) });
        continue;
      }
      const begins = isUnderWay(job) && !underWay.has(jobId);
      if (begins) underWay.add(jobId);
      else if (!isUnderWay(job)) underWay.delete(jobId);
      // Some machines go on with what they had forgotten. And the next print often has the same name, so it would seem to fail.
      const last = told.get(machineId);
      if (last && (begins || last.jobId === jobId)) {
        untracked(last.takeBack);
        told.delete(machineId);
      }
    }
  });
}

const isUnderWay = ({ state, run }: MachineJob) =>
  state === 'transferring' ||
  state === 'starting' ||
  state === 'confirming' ||
  (state === 'started' && run?.outcome === 'running');

const hasFailed = ({ state, run }: MachineJob) =>
  state === 'failed' ||
  state === 'rejected' ||
  state === 'unknown' ||
  (state === 'started' &&
    (run?.outcome === 'failed' || run?.outcome === 'interrupted' || run?.outcome === 'unknown'));

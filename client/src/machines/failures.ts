import type { ReadonlySignal } from '@preact/signals';
import type { Unsubscribe } from '@zorlen/core';
import type { MachineJob } from '@zorlen/runtime/machines';
import { showForNow } from '../notice/state.ts';
import { wordsOfJob } from './words.ts';

/**
 * Tells of programs that fail while the page is open. Their machines only rest then, as after a good end, and whoever looks
 * at something else would take them for done.
 */
export function tellFailures(
  jobs: ReadonlySignal<readonly MachineJob[]>,
  nameOf: (machineId: string) => string | undefined,
): Unsubscribe {
  const underWay = new Set<string>();
  /** Takes back what was told of a job. Some machines go on with what they had forgotten. */
  const takeBack = new Map<string, () => void>();
  return jobs.subscribe((all) => {
    for (const job of all) {
      const { jobId, machineId, program } = job;
      if (!hasFailed(job)) {
        takeBack.get(jobId)?.();
        takeBack.delete(jobId);
        if (isUnderWay(job)) underWay.add(jobId);
        else underWay.delete(jobId);
      } else if (underWay.delete(jobId)) {
        const where = nameOf(machineId) ?? 'a machine';
        takeBack.set(jobId, showForNow(`${program.name} on ${where}: ${wordsOfJob(job)}`));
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

import type { MachineDirectoryEntry, MachineJob } from '@zorlen/runtime/machines';
import { isOver, stateOf } from './words.ts';

/** Whether a machine works or needs somebody, so that a person has to see more of it than its name. */
export function wantsAttention(entry: MachineDirectoryEntry, jobs: readonly MachineJob[]): boolean {
  const { kind } = stateOf(entry);
  if (kind === 'away') return false;
  const { alerts, activities } = entry.snapshot;
  return (
    kind === 'active' ||
    kind === 'held' ||
    kind === 'alarm' ||
    alerts.length > 0 ||
    activities.some(({ state }) => state === 'needs-person') ||
    openJobs(jobs).length > 0
  );
}

/** What runs or waits, of jobs with the newest first. One of which nobody knows how it ended counts until the next one. */
export const openJobs = (jobs: readonly MachineJob[]): readonly MachineJob[] =>
  jobs.filter((job, place) => !isOver(job) && (job.state !== 'unknown' || place === 0));

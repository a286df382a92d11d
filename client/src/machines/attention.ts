import type { MachineCheck, MachineDirectoryEntry, MachineJob } from '@zorlen/runtime/machines';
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

/** What of a job wants a look. Once its program runs, it's too late to change the bit first. */
export function openChecks(
  { state, checks }: Pick<MachineJob, 'state' | 'checks'>,
  { snapshot }: Pick<MachineDirectoryEntry, 'snapshot'>,
): readonly MachineCheck[] {
  const hasBegun = state === 'started' && snapshot.run?.startedAt !== undefined;
  return checks.filter(
    (check) => check.state !== 'passed' && !(hasBegun && check.remedy?.type === 'action'),
  );
}

import {
  fffProcessOf,
  isLiveRun,
  type MachineCheck,
  type MachineDirectoryEntry,
  type MachineJob,
} from '@zorlen/runtime/machines';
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

/**
 * Another one whenever the person has to look anew whether the work area is clear: the last program has left its part there,
 * or they reached into a router to set the zero or to make way. Another spool changes nothing on a printer's plate.
 */
export function workAreaOf(
  { prepared, checks }: Pick<MachineJob, 'prepared' | 'checks'>,
  { descriptor, snapshot: { run } }: Pick<MachineDirectoryEntry, 'descriptor' | 'snapshot'>,
): string {
  const isPrinter = fffProcessOf(descriptor.capabilities) !== undefined;
  const isBlocked = checks.some(({ state }) => state === 'blocked');
  const setup = isPrinter ? [] : [prepared?.setupDigest, isBlocked];
  return JSON.stringify([run?.runId, isLiveRun(run), ...setup]);
}

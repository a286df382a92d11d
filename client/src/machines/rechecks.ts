import { effect, signal, untracked, type ReadonlySignal } from '@preact/signals';
import type { Unsubscribe } from '@zorlen/core';
import {
  isLiveRun,
  type MachineCheck,
  type MachineDirectoryEntry,
  type MachineJob,
} from '@zorlen/runtime/machines';
import type { MachineJobsState } from './job-state.ts';
import { isOutOfSight } from './words.ts';

const JUST_LOOKED_MILLISECONDS = 5000;

/**
 * Has machines look anew at the jobs that wait for something, once they rest and something has changed: filament was loaded, a
 * mill was homed, or the bit was changed.
 */
export function recheckWaitingJobs(
  jobs: Pick<MachineJobsState, 'jobs' | 'lookAgain'>,
  machines: ReadonlySignal<readonly MachineDirectoryEntry[] | undefined>,
): Unsubscribe {
  /** How the machine was when a job was looked at last, by the job's id. */
  const looked = new Map<string, Condition>();
  /** Long programs take their time. What changes meanwhile is looked at afterwards. */
  const looking = signal<ReadonlySet<string>>(new Set());
  const look = async (job: MachineJob): Promise<void> => {
    looking.value = new Set(looking.value).add(job.jobId);
    await jobs.lookAgain(job);
    looking.value = new Set([...looking.value].filter((jobId) => jobId !== job.jobId));
  };
  return effect(() => {
    for (const entry of machines.value ?? []) {
      const waiting = jobs.jobs.value.filter((job) => isWaitingAt(job, entry));
      if (waiting.length === 0) continue;
      if (!isAtRest(entry)) {
        for (const { jobId } of waiting) if (!looked.has(jobId)) looked.set(jobId, atWork);
        continue;
      }
      const now = conditionOf(entry);
      for (const job of waiting) {
        const before = looked.get(job.jobId);
        if ((before && !hasChanged(job, before, now)) || looking.value.has(job.jobId)) continue;
        looked.set(job.jobId, now);
        const isNew = Date.now() - Date.parse(job.updatedAt) < JUST_LOOKED_MILLISECONDS;
        if (before !== undefined || !isNew) untracked(() => void look(job));
      }
    }
  });
}

const isWaitingAt = ({ machineId, state, checks }: MachineJob, entry: MachineDirectoryEntry) =>
  machineId === entry.machineId && state === 'awaiting-approval' && checks.some(canClear);

/** What merely wants attention stays so, unless the person is told what to do about it. */
const canClear = ({ state, remedy }: MachineCheck) =>
  state === 'blocked' || state === 'unknown' || (state === 'attention' && remedy !== undefined);

const isAtRest = (entry: MachineDirectoryEntry) =>
  !isOutOfSight(entry) &&
  entry.snapshot.state.status === 'ready' &&
  !isLiveRun(entry.snapshot.run) &&
  !entry.snapshot.activities.some(
    ({ state }) => state === 'in-progress' || state === 'needs-person', // a bit change isn't over yet
  );

/** What checks may depend on. */
interface Condition {
  readonly setup: string;
  readonly place: string;
}

/** How a machine was for a job that was checked while it homed or ran another one. No machine at rest is like this. */
const atWork: Condition = { setup: '', place: '' };

/**
 * Where a machine stands can keep a program from starting, but clears no warning. Whoever moves it before they press "Send"
 * would otherwise be told that the program was just checked again.
 */
const hasChanged = ({ checks }: MachineJob, before: Condition, now: Condition) =>
  before.setup !== now.setup ||
  (before.place !== now.place && checks.some(({ state }) => state === 'blocked'));

/** Temperatures and the like are left out, since they change all the time. */
function conditionOf({ snapshot }: MachineDirectoryEntry): Condition {
  const { checks, alerts, availability, activities, components } = snapshot;
  const place = components.map(({ value }) => value.kind === 'motion' && value.position.work);
  const setup = [
    activities.map(({ activityId }) => activityId), // probing may find the same height again
    checks.map(({ id, state }) => [id, state]),
    alerts.map(({ code }) => code),
    availability.map(({ id, state }) => [id, state]),
    components.map(({ value }): unknown => {
      switch (value.kind) {
        case 'material-system':
          return [
            value.current ?? null,
            ...value.slots.map(({ slot, state, material }) => [
              slot,
              state,
              material?.materialType,
            ]),
          ];
        case 'motion':
          return [value.trust, value.workOffset];
        case 'tools':
          return [value.current ?? null];
        default:
          return undefined;
      }
    }),
  ];
  return { setup: JSON.stringify(setup), place: JSON.stringify(place) };
}

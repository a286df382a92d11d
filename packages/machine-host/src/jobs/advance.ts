// What becomes of a job, decided from what is known. Nothing here writes or sends anything.

import {
  isLiveRun,
  type MachineDirectoryEntry,
  type MachineJob,
  type MachineRun,
} from '@zorlen/runtime/machines';
import type { MachineOperation } from '../operations/operation.ts';

/** A job that goes on: `updatedAt` is added when it is written down. */
export type JobChange = Partial<Omit<MachineJob, 'version' | 'jobId' | 'machineId'>>;

export type OperationsOfJobs = (operationId: string) => MachineOperation | undefined;

/** What the results of its transfer and its start make of a job; nothing when it stays as it is. */
export function advanceJob(job: MachineJob, operations: OperationsOfJobs): JobChange | undefined {
  switch (job.state) {
    case 'transferring':
      return afterTransfer(job.transferOperationId && operations(job.transferOperationId));
    case 'starting':
    case 'confirming':
    case 'unknown':
      return afterStart(job, job.startOperationId && operations(job.startOperationId));
    default:
      return undefined;
  }
}

function afterTransfer(transfer: MachineOperation | '' | undefined): JobChange | undefined {
  if (!transfer || !transfer.receipt) return undefined;
  const { receipt, state } = transfer;
  if (receipt.status === 'rejected') {
    const { code, message } = receipt;
    return { state: 'failed', receipt, failure: { code, message } };
  }
  if (receipt.status === 'accepted' && state === 'accepted') {
    if (isLate(transfer)) return { state: 'failed', receipt, failure: lateTransfer };
    const { transferId } = receipt;
    return { state: 'starting', receipt, ...(transferId !== undefined && { transferId }) };
  }
  // Else the job would wait for ever, and start whenever the machine remembers.
  if (state === 'attention') return { state: 'failed', receipt, failure: lostTransfer };
  return undefined;
}

const MAX_DOUBT = 2 * 60_000; // milliseconds

/** The machine was away, and now tells that it got the program. Whoever accepted it may be gone by now. */
const isLate = ({ confirmingSince, updatedAt }: MachineOperation) =>
  confirmingSince !== undefined && Date.parse(updatedAt) - Date.parse(confirmingSince) > MAX_DOUBT;

const lateTransfer = {
  code: 'MACHINE_UNAVAILABLE',
  message: 'The connection was lost while the program was sent, so it was not started.',
};
const lostTransfer = {
  code: 'MACHINE_UNAVAILABLE',
  message: 'Nobody knows whether the machine got the program. Nothing was started.',
};

function afterStart(
  job: MachineJob,
  start: MachineOperation | '' | undefined,
): JobChange | undefined {
  if (!start || !start.receipt) return undefined;
  const { receipt, planned } = start;
  if (start.state === 'rejected' && receipt.status === 'rejected') {
    const { code, message } = receipt;
    return { state: 'rejected', receipt, failure: { code, message } };
  }
  if (start.state === 'confirming' || start.state === 'attention') {
    const state = start.state === 'confirming' ? 'confirming' : 'unknown';
    return job.state === state ? undefined : { state, receipt };
  }
  if (start.state !== 'accepted') return undefined;
  const isAtMachine = (planned.intent as { start?: unknown }).start === 'at-machine';
  const runId = receipt.status === 'accepted' ? receipt.runId : undefined;
  return {
    state: isAtMachine ? 'awaiting-start' : 'started',
    receipt,
    ...(runId !== undefined && !job.run && { run: { runId, outcome: 'running' } }),
  };
}

const reportedStates: ReadonlySet<MachineJob['state']> = new Set([
  'awaiting-start',
  'confirming',
  'unknown',
  'started',
]);

/** Whether the machine's reports may still change the job. After a power cut, some machines take up what they had forgotten. */
export const isFollowed = ({ state, run }: MachineJob) =>
  reportedStates.has(state) &&
  (run === undefined || run.outcome === 'running' || run.outcome === 'unknown');

/** What the machine's own report makes of a job; nothing when it tells nothing new. */
export function observeJobRun(
  job: MachineJob,
  { machineId, snapshot }: Pick<MachineDirectoryEntry, 'machineId' | 'snapshot'>,
): JobChange | undefined {
  const { run } = snapshot;
  if (!run || machineId !== job.machineId || !reportedStates.has(job.state)) return undefined;
  const isItsRun = run.jobId === job.jobId || run.runId === job.run?.runId;
  if (!isItsRun || job.run?.outcome === 'interrupted') return undefined;
  const outcome = outcomeOf(run);
  const isKnown =
    job.state === 'started' &&
    job.run?.runId === run.runId &&
    job.run.outcome === outcome &&
    wasShown(job.run);
  if (isKnown) return undefined;
  const { runId, endedAt, progress } = run;
  return {
    state: 'started',
    run: { runId, outcome, ...(endedAt !== undefined && { endedAt }), progress },
  };
}

/**
 * In milliseconds from its start. A run that is stopped just as the services host dies may count as running for so long, if the
 * machine has forgotten it.
 */
const RUN_SHOWS_WITHIN = 60_000;

/** A run that ended while nobody was connected, and that the machine has forgotten, as after it was switched off. */
export function endForgottenRun(
  { run, state, updatedAt }: MachineJob,
  { snapshot }: Pick<MachineDirectoryEntry, 'snapshot'>,
  now: string,
): JobChange | undefined {
  const { status } = snapshot.state;
  const isForgotten =
    state === 'started' &&
    run?.outcome === 'running' &&
    run.runId !== snapshot.run?.runId &&
    // After a restart of Qiv it may run under another name, and the machine rest for a moment between two moves.
    !isLiveRun(snapshot.run) &&
    snapshot.connection === 'connected' &&
    (status === 'ready' || status === 'alarm') &&
    // It may have reported so just once since then, and rest in silence.
    Date.parse(snapshot.observedAt) > Date.parse(updatedAt) &&
    (wasShown(run) || Date.parse(now) - Date.parse(updatedAt) > RUN_SHOWS_WITHIN);
  return isForgotten ? { run: { ...run, outcome: 'unknown' } } : undefined;
}

/** Only the machine itself tells how far it is. */
const wasShown = ({ progress }: NonNullable<MachineJob['run']>) => progress !== undefined;

function outcomeOf(run: MachineRun): NonNullable<MachineJob['run']>['outcome'] {
  const { state, delivery } = run;
  // Its driver may tell of the lost connection before the host does. The machine may still do the lines that it has.
  if (state === 'unknown' && delivery === 'streamed') return 'interrupted';
  return isLiveRun(run) ? 'running' : (state as 'completed' | 'cancelled' | 'failed' | 'unknown');
}

/** Something of the job is on its way to the machine. */
export const isUnderWay = ({ state }: MachineJob) =>
  state === 'transferring' || state === 'starting' || state === 'confirming';

export const isRunning = ({ state, run }: MachineJob) =>
  state === 'started' && run?.outcome === 'running';

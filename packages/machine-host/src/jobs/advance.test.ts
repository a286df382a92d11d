/*
 * Feeds hand-made jobs, operations and snapshots to the deciding functions of advance.ts and
 * checks the change that each gives back. The records are cast to their full types and hold little
 * more than what those functions read. Where undefined is expected, the job stays as it is.
 */
import type { MachineDirectoryEntry, MachineJob } from '@zorlen/runtime/machines';
import { expect, test } from 'vitest';
import type { MachineOperation } from '../operations/operation.ts';
import { advanceJob, endForgottenRun, isFollowed, observeJobRun } from './advance.ts';

// The doubt begins at 08:00:00 and may last two minutes: 30 seconds are within that, nine hours
// are not.
test.for([
  ['08:00:30', 'starting'],
  ['17:00:00', 'failed'], // nobody expects the machine to move any more
] as const)('a program whose arrival is known only at %s is %s', ([time, state]) => {
  const transfer = {
    state: 'accepted',
    receipt: { status: 'accepted' },
    confirmingSince: '2026-01-01T08:00:00.000Z',
    updatedAt: `2026-01-01T${time}.000Z`,
  } as MachineOperation;
  const job = { state: 'transferring', transferOperationId: 'transfer' } as MachineJob;
  expect(advanceJob(job, () => transfer)?.state).toBe(state);
});

// The run has no progress, so it needs more than 60 seconds before it counts as forgotten: 62 have
// passed at 08:01:02, but only 2 at 08:00:02.
test.for([
  ['is ready a day later', '02T08:00:00', {}, 'unknown'],
  ['is in alarm a day later', '02T08:00:00', { state: { status: 'alarm' } }, 'unknown'],
  ['said a minute ago that it is ready', '01T08:01:02', {}, 'unknown'],
  ['has just been told to start', '01T08:00:02', {}, undefined],
  ['still shows it', '02T08:00:00', { run: { runId: 'r1' } }, undefined],
  ['runs something', '02T08:00:00', { run: { runId: 'external-1', state: 'running' } }, undefined],
  ['is at work', '02T08:00:00', { state: { status: 'active' } }, undefined],
  ['has said nothing since', '02T08:00:00', { observedAt: '2026-01-01T07:00:00Z' }, undefined],
] as const)('a run of a machine that %s is %j', ([, now, reported, outcome]) => {
  const job = {
    state: 'started',
    run: { runId: 'r1', outcome: 'running' },
    updatedAt: '2026-01-01T08:00:00.000Z',
  } as MachineJob;
  // One second newer than the job, so it can speak about the run. The row with 07:00 puts an older
  // report in its place, which proves nothing.
  const snapshot = {
    connection: 'connected',
    state: { status: 'ready' },
    observedAt: '2026-01-01T08:00:01.000Z',
    ...reported,
  };
  const entry = { snapshot } as unknown as MachineDirectoryEntry;
  expect(endForgottenRun(job, entry, `2026-01-${now}.000Z`)?.run?.outcome).toBe(outcome);
});

test('a fed program that its machine lost with the connection is told as interrupted', () => {
  const job = { machineId: 'm', state: 'started', run: { runId: 'r1', outcome: 'running' } };
  const outcomeOf = (delivery: string) => {
    const run = { runId: 'r1', state: 'unknown', delivery, progress: {} };
    const entry = { machineId: 'm', snapshot: { run } } as unknown as MachineDirectoryEntry;
    return observeJobRun(job as unknown as MachineJob, entry)?.run?.outcome;
  };
  // Interrupted is final, as observeJobRun ignores later reports of such a run. Unknown can still
  // change.
  expect(outcomeOf('streamed')).toBe('interrupted');
  expect(outcomeOf('stored')).toBe('unknown');
});

test('a forgotten run that its machine takes up again after a power cut is told as running', () => {
  const run = { runId: 'r1', outcome: 'unknown', progress: {} };
  const job = { machineId: 'm', state: 'started', run } as unknown as MachineJob;
  const outcomeWhere = (state: string) => {
    const snapshot = { run: { runId: 'r1', state, progress: {} } };
    const entry = { machineId: 'm', snapshot } as unknown as MachineDirectoryEntry;
    return observeJobRun(job, entry)?.run?.outcome;
  };
  expect(isFollowed(job)).toBe(true);
  expect(outcomeWhere('paused')).toBe('running');
  // The job already has this outcome and some progress, so the report tells nothing new.
  expect(outcomeWhere('unknown')).toBeUndefined();
});

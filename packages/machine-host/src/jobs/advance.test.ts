import type { MachineJob } from '@zorlen/runtime/machines';
import { expect, test } from 'vitest';
import type { MachineOperation } from '../operations/operation.ts';
import { advanceJob } from './advance.ts';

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

/*
 * Feeds `recheckWaitingJobs` with signals made by hand and counts how often it has the machine
 * look again. The steps build on each other: there is one subscription for the whole test, and it
 * remembers for each job id how the machine was at the last look. A step that needs a fresh start
 * therefore uses a new id.
 */
import { setImmediate } from 'node:timers/promises';
import { signal } from '@preact/signals';
import type { MachineDirectoryEntry, MachineJob } from '@zorlen/runtime/machines';
import { expect, onTestFinished, test } from 'vitest';
import { recheckWaitingJobs } from './rechecks.ts';

test('a job that waits for something is looked at again whenever its machine rests and has changed, and else left alone', async () => {
  // Filament belongs to the setup that checks depend on, `x` is the place where the machine
  // stands, and humidity is left out of the comparison.
  const machineWith = (filament: string, { status = 'ready', humidity = 1, x = 0 } = {}) => {
    const slots = [{ slot: 'a1', state: 'loaded', material: { materialType: filament } }];
    const units = [{ unitId: 'a', humidityIndex: humidity }];
    const snapshot = {
      connection: 'connected',
      state: { status },
      checks: [],
      alerts: [],
      availability: [],
      activities: [],
      components: [
        { value: { kind: 'material-system', slots, units } },
        { value: { kind: 'motion', position: { work: { x } } } },
      ],
    };
    return [{ machineId: 'printer', snapshot } as unknown as MachineDirectoryEntry];
  };
  // By default the job was updated just now, which is within the five seconds in which a new job
  // counts as already looked at.
  const jobWith = (state: string, updatedAt = Date.now(), remedy?: object) =>
    ({
      jobId: 'job',
      machineId: 'printer',
      state: 'awaiting-approval',
      updatedAt: new Date(updatedAt).toISOString(),
      checks: [{ state, remedy }],
    }) as unknown as MachineJob;
  const machines = signal(machineWith('PLA'));
  const jobs = signal<readonly MachineJob[]>([jobWith('blocked')]);
  let looks = 0;
  const lookAgain = async () => void (looks += 1);
  onTestFinished(recheckWaitingJobs({ jobs, lookAgain }, machines));
  // The effect runs within `change()`. Waiting a turn lets that look finish, so that a second one
  // that was held back is counted too.
  const looksAfter = async (change: () => void) => {
    const before = looks;
    change();
    await setImmediate();
    return looks - before;
  };

  expect(looks, 'the machine has just looked').toBe(0);
  expect(await looksAfter(() => (machines.value = machineWith('PLA', { humidity: 2 })))).toBe(0);
  // A machine at work is passed over, but the condition with PLA stays remembered. That is why the
  // same PETG counts as a change once the machine rests.
  expect(await looksAfter(() => (machines.value = machineWith('PETG', { status: 'active' })))).toBe(
    0,
  );
  expect(await looksAfter(() => (machines.value = machineWith('PETG')))).toBe(1);
  expect(await looksAfter(() => (jobs.value = [jobWith('blocked')])), 'nothing has changed').toBe(
    0,
  );
  // A new place alone is enough here, since the job is blocked.
  expect(await looksAfter(() => (machines.value = machineWith('PETG', { x: 1 })))).toBe(1);
  // A job whose checks have passed waits for nothing, so the change to ABS after it is ignored as
  // well.
  expect(await looksAfter(() => (jobs.value = [jobWith('passed')]))).toBe(0);
  expect(await looksAfter(() => (machines.value = machineWith('ABS')))).toBe(0);

  // "Look at the plate" stays true, and "T2 was fitted last, change the bit" doesn't.
  const changeBit = { type: 'action', componentId: 'tools', action: 'tool.change' };
  for (const [remedy, expected] of [
    [undefined, 0],
    [changeBit, 1],
  ] as const) {
    jobs.value = [{ ...jobWith('attention', Date.now(), remedy), jobId: `told ${expected}` }];
    // If this change causes a look, it happens at once, before `looksAfter` begins to count.
    machines.value = machineWith('PLA');
    expect(await looksAfter(() => (machines.value = machineWith('PLA', { x: 1 })))).toBe(0);
    expect(await looksAfter(() => (machines.value = machineWith('PETG')))).toBe(expected);
  }

  // An update time of 0 is decades ago, so the job is looked at although no earlier condition is
  // known for its id.
  const blockedYesterday = { ...jobWith('blocked', 0), jobId: 'other' };
  expect(
    await looksAfter(() => (jobs.value = [blockedYesterday])),
    'this page hasn’t seen it',
  ).toBe(1);
  // The job is first seen while the machine works, which is remembered as a condition that no
  // machine at rest has. The next rest then counts as a change, however new the job is.
  machines.value = machineWith('PLA', { status: 'active' });
  jobs.value = [{ ...jobWith('blocked'), jobId: 'checked while the machine homes' }];
  expect(await looksAfter(() => (machines.value = machineWith('PLA')))).toBe(1);

  const changeTwice = () => {
    machines.value = machineWith('ABS');
    machines.value = machineWith('TPU'); // while the machine still looks
  };
  // ABS starts the first look. TPU comes while it goes on and is held back, and the end of that
  // look runs the effect again, which finds TPU where ABS was remembered.
  expect(await looksAfter(changeTwice)).toBe(2);
});

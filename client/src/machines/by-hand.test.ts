/*
 * Checks moving a machine by hand in two ways: holds, which move an axis while a button is
 * pressed, and steps, which queue up. A fake machine stands behind the holds and logs when each
 * axis moves and stops, so the tests can compare the order of events.
 */
import type {
  MachineDirectoryEntry,
  MachineHold,
  MachineOperations,
} from '@zorlen/runtime/machines';
import { expect, onTestFinished, test } from 'vitest';
import { Scope } from '../scope.ts';
import { MachineHolds } from './holds.ts';
import { MachineSteps } from './steps.ts';

const router = { machineId: 'router' } as MachineDirectoryEntry;
const jog = { componentId: 'motion', id: 'motion.jog', version: 1 } as MachineHold;

/** A machine that takes one hold at a time, and after each refuses the next one so many times. */
function createMachine(refusals: number) {
  const log: string[] = [];
  // The axes that move now, by operation id, which beginHold also gives out as the hold's id.
  const axes = new Map<string, string>();
  let left = 0;
  const machine: Pick<MachineOperations, 'beginHold' | 'renewHold' | 'endHold'> = {
    async beginHold({ operationId, machineId, parameters }) {
      // With refusals at 1, ending z sets left to 1: the next beginHold is refused and brings it
      // to 0, and the one after that is accepted. So a press has to be tried again to succeed.
      if (left > 0 || axes.size > 0) {
        left -= 1;
        const refusal = { status: 'rejected', code: 'MACHINE_ACTION_PRECONDITION_FAILED' } as const;
        const message = 'It is at work; it has to be ready.';
        const observedAt = new Date(0).toISOString();
        const receipt = { ...refusal, operationId, machineId, message, observedAt };
        return { status: 'ended', receipt } as never;
      }
      const { axis } = parameters as { axis: string };
      axes.set(operationId, axis);
      log.push(`${axis} moves`);
      return { status: 'held', holdId: operationId, lease: 30 } as never;
    },
    renewHold: async ({ holdId }) => ({ status: axes.has(holdId) ? 'held' : 'ended' }) as never,
    async endHold({ holdId }) {
      const axis = axes.get(holdId);
      if (axis !== undefined) log.push(`${axis} stops`);
      // The delete is true just for a hold that was alive, so ending one twice doesn't start the
      // refusals over.
      if (axes.delete(holdId)) left = refusals;
      return undefined as never;
    },
  };
  return { machine, log };
}

test('the next jog button moves its axis until it is let go itself, also while the machine still comes to rest', async () => {
  const { machine, log } = createMachine(1);
  const told: string[] = [];
  const scope = new Scope();
  onTestFinished(() => scope.close());
  const holds = new MachineHolds(machine, scope, (_, refusal) => refusal && told.push(refusal));

  holds.press('z', router, jog, { axis: 'z' });
  await expect.poll(() => log).toEqual(['z moves']);
  holds.release('z');
  // Pressed while z may still be ending: x has to wait for that and outlast one refusal.
  holds.press('x', router, jog, { axis: 'x' });
  // A release names its button, so this late one for z must leave the hold of x alone.
  holds.release('z'); // its button has lost the focus only now
  await expect.poll(() => log).toEqual(['z moves', 'z stops', 'x moves']);
  expect(holds.pressed.value).toBe('x');
  holds.release('x');
  await expect.poll(() => log.at(-1)).toBe('x stops');
  // The refusal while the machine came to rest was overcome by trying again, so the person hears
  // nothing of it.
  expect(told).toEqual([]);
});

test('steps are taken one after the other, and none after a refusal or a stop', async () => {
  const steps = new MachineSteps();
  const taken: number[] = [];
  const take = (step: number, refusal?: string) =>
    steps.add('router', async () => {
      await Promise.resolve();
      taken.push(step);
      return refusal;
    });
  // Step 3 is taken and then answers with a refusal, which drops step 4 behind it.
  await Promise.all([take(1), take(2), take(3, 'Z is at its end.'), take(4)]);
  const waiting = [take(5), take(6)];
  // Called before 5 or 6 had its turn. Both are dropped, yet their promises have to settle, or the
  // next line would hang.
  steps.callOff();
  // Step 7 is added after the stop and is taken: neither a refusal nor a stop closes the queue for
  // later steps.
  await Promise.all([...waiting, take(7)]);
  expect(taken).toEqual([1, 2, 3, 7]);
});

/*
 * Checks the alert that superviseMachine tells when connecting fails: the instruction for a person
 * stands in the remedies, unless the driver's own message already contains it. Each row gives an
 * error and the instructions expected. The test waits for the first alert, then aborts so that the
 * loop can end.
 */
import { CodedError } from '@zorlen/core';
import type { MachineAlert, MachineDefinition } from '@zorlen/runtime/machines';
import { expect, test } from 'vitest';
import { MachineError } from '../machine-error.ts';
import { superviseMachine, type SupervisorOptions } from './supervisor.ts';

const switchedOn = 'Check that it is switched on and on the same network.';

test.for<readonly [string, Error, readonly string[]]>([
  ['doesn’t answer', new MachineError('MACHINE_CONNECT_TIMEOUT'), [switchedOn]],
  [
    'doesn’t answer, where the driver tells what to do',
    new CodedError('BAMBU_MQTT_TRANSPORT_FAILED', `The printer doesn’t answer. ${switchedOn}`),
    [],
  ],
  [
    'has another access code by now',
    new CodedError('BAMBU_ACCESS_CODE_REFUSED', 'Its screen shows the right one.'),
    ['Find the machine again, and add it with that code.'],
  ],
])('of a machine that %s, people read once what to do', async ([, error, instructions]) => {
  const lifetime = new AbortController();
  const { promise, resolve } = Promise.withResolvers<readonly MachineAlert[]>();
  const connect = () => Promise.reject(error);
  const options = {
    runtime: { connection: () => ({}) },
    definitionOf: async () => ({ connect }) as unknown as MachineDefinition,
    onError: () => undefined,
    tell: resolve,
  } as unknown as SupervisorOptions;
  const machine = { record: { candidate: { endpoint: { transport: 'network' } } } };
  const supervising = superviseMachine(machine as never, options, lifetime.signal);
  // Later calls of tell change nothing, since a promise resolves once.
  const [alert] = await promise;
  // Cuts short the pause before the next attempt, 1000 milliseconds after one failure. Without it
  // the loop would go on trying, and the next line would never settle.
  lifetime.abort();
  await supervising;
  const told = (alert?.remedies ?? []).map((one) => one.type === 'person' && one.instruction);
  expect(told).toEqual(instructions);
});

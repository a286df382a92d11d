/*
 * Connects the driver to a simulated router, waits until it reports an alarm, has it homed and
 * waits until it is ready.
 */
import assert from 'node:assert/strict';
import { createDriverHarness } from '@zorlen/runtime/machines/testing';
import { test } from 'vitest';
import { createSimulatedRouter } from './simulated-router.ts';

test('a router is homed', async () => {
  const harness = createDriverHarness();
  const machine = await harness.connect(createSimulatedRouter({ speed: 50 })());
  const first = await machine.until(({ state }) => state.status === 'alarm');
  const { actions } = machine.session;
  // The assertion narrows the type, so that apply can be called below.
  assert(actions.type === 'supported');
  const receipt = await actions.apply({
    operationId: 'one',
    componentId: 'motion',
    action: 'motion.home',
    version: 1,
    expectedRunId: null,
    parameters: {},
    requestedBy: { kind: 'user' },
    signal: new AbortController().signal,
  });
  // The receipt comes before homing has ended, so the state is awaited.
  const homed = await machine.until(({ state }) => state.status === 'ready');
  await machine.close();
});

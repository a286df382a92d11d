/*
 * Runs the desk mill's driver from connecting to closing, with the harness playing the machine's
 * end of the stream. What the mill sends must show up in the reports, and what the session does
 * must arrive as lines at the mill.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { deskMill } from './fixtures/desk-mill.ts';
import { createDriverHarness } from './testing/index.ts';

test('a driver finds its machine, reports and drives it', async () => {
  // A fixed clock, so that observedAt can be compared exactly.
  const harness = createDriverHarness({ now: () => Date.UTC(2026, 0, 1) });
  // Awaited only after the mill has sent its first position.
  const connecting = harness.connect(deskMill());
  const mill = await harness.nextStream();
  mill.send('at 1 2 3');
  const machine = await connecting;

  const first = await machine.until(({ state }) => state.status === 'ready');
  assert.equal(first.observedAt, '2026-01-01T00:00:00.000Z');
  mill.send('at 4 2 3');
  await machine.until(({ components: [motion] }) => {
    return motion?.value.kind === 'motion' && motion.value.position.work['x'] === 4;
  });
  assert.deepEqual(harness.log, [{ level: 'info', message: 'The mill reports.' }]);

  const { actions } = machine.session;
  assert(actions.type === 'supported');
  const action = {
    operationId: 'one',
    componentId: 'motion',
    action: 'motion.home',
    version: 1,
    expectedRunId: null,
    parameters: {},
    requestedBy: { kind: 'user' },
    signal: new AbortController().signal,
  } as const;
  await actions.apply(action);
  await actions.apply(action); // the operation is known, so nothing is sent again
  await machine.session.stop({ operationId: 'two', signal: action.signal });
  // The stop comes right after a single homing line, which shows that the repeated operation sent
  // nothing.
  assert.deepEqual([await mill.readLine(), await mill.readLine()], ['motion.home', '!']);
  await machine.close();
  await mill.closed;
});

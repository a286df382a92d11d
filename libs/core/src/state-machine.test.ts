/*
 * Drives a small machine whose state is a log of the events it took. One question leads to an
 * effect, a step and a wait, and the outcomes of the last two come back as further events. The log
 * thus shows which events were taken and that none is taken after the stop.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { CodedError } from './errors.ts';
import {
  runMachine,
  type Decision,
  type RunStep,
  type StepEvent,
  type Wait,
} from './state-machine.ts';

interface Steps {
  fetch(name: string): Promise<string>;
}
type Event = StepEvent<Steps> | { readonly type: 'ask' | 'late'; readonly name: string };
type Effect = RunStep<Steps> | Wait<Event> | { readonly type: 'say'; readonly text: string };

/** Keeps what happened, in its order. */
function decide(state: readonly string[], event: Event): Decision<readonly string[], Effect> {
  switch (event.type) {
    case 'ask':
      return {
        state: [...state, `ask ${event.name}`],
        effects: [
          { type: 'say', text: event.name },
          { type: 'run', step: 'fetch', input: event.name },
          { type: 'wait', milliseconds: 1, event: { type: 'late', name: event.name } },
        ],
      };
    case 'late':
      return { state: [...state, `late ${event.name}`], effects: [] };
    case 'done':
      return { state: [...state, event.output], effects: [] };
    case 'failed':
      return { state: [...state, `${event.code}: ${event.reason}`], effects: [] };
  }
}

test('a machine takes one event at a time, and failures and waits are events too', async () => {
  const isOver = Promise.withResolvers<void>();
  const machine = runMachine<readonly string[], Event, Steps, Effect>({
    opening: { state: [], effects: [{ type: 'say', text: 'begin' }] },
    decide: (state, event) => {
      const decision = decide(state, event);
      // Two questions give three entries each: the question, the step's outcome and the wait's
      // event.
      if (decision.state.length === 6) isOver.resolve();
      return decision;
    },
    steps: {
      async fetch(name) {
        if (name === 'nothing') throw new CodedError('NOT_FOUND', 'There is none.');
        return `fetched ${name}`;
      },
    },
    perform({ text }, send) {
      // The machine is still taking "one", so this event is queued until all effects of "one" have
      // been started.
      if (text === 'one') send({ type: 'ask', name: 'nothing' }); // in the middle of the first event
    },
  });
  machine.send({ type: 'ask', name: 'one' });
  // Both questions are taken before `send` returns; steps and waits report only later.
  assert.deepEqual(machine.state, ['ask one', 'ask nothing']);
  await isOver.promise;
  const happened = ['fetched one', 'NOT_FOUND: There is none.', 'late one', 'late nothing'];
  // Sets are compared because steps and timers may finish in either order.
  assert.deepEqual(new Set(machine.state.slice(2)), new Set(happened));

  machine.stop();
  machine.send({ type: 'ask', name: 'two' });
  assert.equal(machine.state.length, 6);
});

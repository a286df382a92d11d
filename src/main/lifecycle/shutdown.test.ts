/*
 * Runs the shutdown against services made by hand, whose answers the tests change between
 * attempts. The functions handed over read isLossAccepted, isTerminated and outcomes when they are
 * called, so setting a variable is enough to change the next attempt. What happens is gathered in
 * order in events, and what the person is asked in losses. A new shutdown is made before each
 * test, because one that has completed answers true from then on.
 */
import assert from 'node:assert/strict';
import { eventually } from '@zorlen/core/testing';
import { beforeEach, describe, test, vi } from 'vitest';
import type { QuiesceOutcome } from '../brokers/services/quit-decisions.ts';
import { createShutdown } from './shutdown.ts';
import type { Shutdown, ShutdownOptions } from './shutdown.ts';

let events: string[];
let losses: (readonly string[])[];
let isLossAccepted: boolean;
let isTerminated: boolean;
/**
 * Settled by the tests themselves, so that a shutdown can be held at the point where the pages
 * save.
 */
let pages: PromiseWithResolvers<'quiesced' | 'forced' | 'timeout'>;
let services: ShutdownOptions['services'];
let outcomes: QuiesceOutcome[];
let shutdown: Shutdown;
beforeEach(() => {
  [events, losses, isLossAccepted, isTerminated, outcomes] = [[], [], true, false, []];
  pages = Promise.withResolvers();
  services = {
    askStreaming: async () => [],
    askTerminalSessions: async () => 0,
    askWorkingChats: async () => [],
    // Each call uses up one outcome, and with none left the services come to rest at once.
    quiesce: async () => outcomes.shift() ?? { status: 'quiesced' },
    recover: async () => void events.push('recovered'),
  };
  // The shutdown keeps this very services object and looks up its methods at each call, so tests
  // may replace them afterwards.
  shutdown = createShutdown({
    log: { log: (_level, event) => events.push(event) },
    services,
    quiescePages: () => pages.promise,
    async confirmLoss(told) {
      losses.push(told);
      return isLossAccepted;
    },
    isTerminated: () => isTerminated,
    endUtilities: async () => void events.push('utilities ended'),
    onStay: () => events.push('stays'),
  });
});

const quit = () => shutdown.prepareToQuit('quit', 'test');
/**
 * Gives a function that rejects when called, not a promise that has already been rejected.
 */
const fail = (message: string) => async () => {
  throw new Error(message);
};

test('a shutdown happens once, for one purpose', async () => {
  assert.equal(shutdown.isQuitting, false);
  const first = shutdown.prepareToQuit('restart', 'safe-mode');
  const second = shutdown.prepareToQuit('restart', 'again');
  assert.equal(shutdown.isQuitting, true);
  // These two must be answered at once: the pages have not been resolved yet, so waiting for the
  // running shutdown would never end.
  assert.equal(await quit(), false);
  assert.equal(await shutdown.prepareToInstall(async () => {}), false);
  pages.resolve('quiesced');
  assert.deepEqual(await Promise.all([first, second]), [true, true]);
  // Once complete, any purpose gets true, and the events below show that no step ran again.
  assert.equal(await quit(), true);
  const steps = ['main.quit-requested', 'main.pages-quiesced', 'main.services-quiesced'];
  assert.deepEqual(events, [...steps, 'utilities ended']);
  assert.deepEqual(losses, []);
});

for (const [outcome, loss] of [
  ['timeout', 'The window did not say whether your last changes are saved.'],
  ['forced', 'Some of your work isn’t saved.'],
] as const) {
  test(`the person decides whether to quit: ${loss}`, async () => {
    pages.resolve(outcome);
    isLossAccepted = false;
    assert.equal(await quit(), false);
    assert.deepEqual(losses, [[loss]]);
    assert.equal(events.includes('main.services-quiesced'), false); // which would end what still saves
    isLossAccepted = true;
    // The pages' promise stays settled, so the second attempt meets the same loss, and now it is
    // accepted.
    assert.equal(await quit(), true);
  });
}

test('nobody is asked when the system ends the application', async () => {
  // With a refusal prepared, the quit could not succeed if the person were asked after all.
  [isTerminated, isLossAccepted] = [true, false];
  pages.resolve('timeout');
  assert.equal(await quit(), true);
  assert.deepEqual(losses, []);
});

describe('when the pages have saved', () => {
  beforeEach(() => pages.resolve('quiesced'));

  test('an update is installed, or the application serves again as it is', async () => {
    assert.equal(await shutdown.prepareToInstall(fail('No space.')), false);
    assert.equal(shutdown.isQuitting, false);
    // "recovered" comes before "stays" because recovery is begun, though not awaited, before
    // onStay is called.
    assert.deepEqual(events.slice(-3), ['main.install-failed', 'recovered', 'stays']);

    const installed = shutdown.prepareToInstall(async () => void events.push('installed'));
    // Refused while the first install is under way, and its commit is not called, or a failure
    // would show among the events.
    assert.equal(await shutdown.prepareToInstall(fail('No space.')), false);
    assert.equal(await installed, true);
    assert.deepEqual(events.slice(-2), ['installed', 'utilities ended']);
  });

  const machines = [{ machineId: 'm', name: 'Printer' }];
  // Each row holds the question expected, the changed answer of a service and, where it matters,
  // how the services come to rest.
  for (const [loss, change, outcome] of [
    ['“Printer” is being sent a program.', { askStreaming: async () => machines }],
    ['Nobody knows.', { askStreaming: fail('Nobody knows.') }],
    ['A program is still running in a terminal.', { askTerminalSessions: async () => 1 }],
    [
      'An agent is still at work in the chat “Wider”.',
      { askWorkingChats: async () => ['Wider'] },
      { status: 'timeout' }, // the projects wait for the agent, which is decided by then
    ],
    ['The disk is full.', {}, { status: 'failed', messages: ['The disk is full.'] }],
    ['Projects are still being saved.', {}, { status: 'timeout' }],
  ] as const) {
    test(`the person decides whether to quit: ${loss}`, async () => {
      Object.assign(services, change);
      // One for each of the two attempts. In the row of the agent the first attempt is refused
      // before quiesce, so one is left over.
      if (outcome) outcomes = [outcome, outcome];
      isLossAccepted = false;
      assert.equal(await quit(), false);
      assert.equal(events.includes('utilities ended'), false);
      assert.equal(events.includes('recovered'), true);
      isLossAccepted = true;
      assert.equal(await quit(), true);
      // One question for each attempt. For the agent, the timeout adds no second question, since
      // accepting its loss has settled that too.
      assert.deepEqual(losses, [[loss], [loss]]);
    });
  }

  test('another host is asked anew', async () => {
    // This outcome makes saveWork start over within the same attempt. The second round finds the
    // list empty and gets "quiesced", hence two calls of askStreaming.
    outcomes = [{ status: 'streaming-unknown', message: '' }];
    const askStreaming = vi.spyOn(services, 'askStreaming');
    assert.equal(await quit(), true);
    assert.equal(askStreaming.mock.calls.length, 2);
  });

  test('the application tries to serve again until the next attempt to quit', async () => {
    const waiting: PromiseWithResolvers<void>[] = [];
    services.recover = () => {
      waiting.push(Promise.withResolvers());
      return waiting.at(-1)!.promise;
    };
    // Only the first attempt times out. The second has no loss to ask about, so it succeeds
    // although isLossAccepted is still false.
    outcomes = [{ status: 'timeout' }];
    isLossAccepted = false;
    assert.equal(await quit(), false);
    // The failed attempt is still the latest one, so serveAgain tries once more.
    waiting[0]!.reject(new Error('Projects are still settling.'));
    await eventually(() => assert.equal(waiting.length, 2));
    assert.equal(await quit(), true);
    // By now the second quit has set another latest attempt, so this rejection must end the
    // retries.
    waiting[1]!.reject(new Error('The quit attempt changed.'));
    // Lets the handlers of the rejection run first, or a third try would come too late to be
    // counted.
    await new Promise(setImmediate);
    assert.equal(waiting.length, 2);
  });
});

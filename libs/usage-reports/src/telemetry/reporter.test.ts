/*
 * Runs the reporter against a test server and judges it by the bodies that arrive there. The tests
 * that send record entries, wait until the policy is known and then flush by hand, so that batches
 * don't depend on timing. Each body ends with an entry about the delivery, whose `dropped` counts
 * lost entries by reason; that is how the tests see what never arrived. The last two tests need no
 * server and check how facts are reduced to entries.
 */
import { eventually } from '@zorlen/core/testing';
import { expect, onTestFinished, test } from 'vitest';
import { startMakerServer, type Answering, type ServedAnswer } from '../fixtures/maker-server.ts';
import type { ReporterBounds } from './bounds.ts';
import { preparationEntry, workerEntry, type RuntimeEntry } from './entries.ts';
import { createIngestReporter, type IngestReporterOptions } from './reporter.ts';

const ingest = '/v1/telemetry/ingest';
const policyPath = '/v1/telemetry/policy';

/**
 * An "issue" is never merged, so each of these stays an entry of its own. Tests that want merging
 * override the outcome through `detail`.
 */
const entry = (kernel: string, detail = {}): RuntimeEntry => ({
  name: 'runtime.operation',
  duration: 1,
  detail: { operation: 'evaluate', outcome: 'issue', kernel, ...detail },
});

/**
 * The interval of a minute keeps the timer from sending in the middle of a test, and the pauses of
 * at most 1 ms make retries quick. `more` is spread last, so bounds given there would replace all
 * of these.
 */
async function openReporter(
  answers: Record<string, Answering>,
  bounds: Partial<ReporterBounds> = {},
  more: Partial<IngestReporterOptions> = {},
) {
  const server = await startMakerServer(answers);
  const reporter = createIngestReporter({
    endpoint: server.url + ingest,
    policyEndpoint: server.url + policyPath,
    identity: () => 'ada',
    consent: () => 'granted',
    fetch,
    bounds: { interval: 60_000, retryBase: 1, retryCap: 1, probeRetry: 1, ...bounds },
    ...more,
  });
  onTestFinished(async () => {
    reporter.dispose();
    await server.close();
  });
  // Gives one string for each body that arrived, retries included, such as "abc" for three
  // entries. The delivery entry has no kernel and adds nothing.
  const kernels = () =>
    server
      .posted(ingest)
      .map(({ entries }) =>
        entries.flatMap(({ detail }: RuntimeEntry) => detail['kernel'] ?? []).join(''),
      );
  /** Sends a batch, whose last entry tells what became of the others. */
  const droppedUntilNow = async () => {
    reporter.record(entry('last'));
    await reporter.flush({ reason: 'interval' });
    return server.posted(ingest).at(-1).entries.at(-1).detail.dropped;
  };
  // Listens anew on each call, and resolves with the first policy that this listener hears.
  const knowsPolicy = () =>
    new Promise<string>((resolve) => void reporter.onPolicy((policy) => resolve(policy)));
  return { server, reporter, kernels, droppedUntilNow, knowsPolicy };
}

test('a batch that is too large is sent in halves, and what is refused then is told', async () => {
  const sizes: number[] = [];
  const { reporter, kernels, knowsPolicy, server } = await openReporter({
    [ingest]: ({ body }) => {
      const { length } = JSON.parse(body).entries;
      // The delivery entry isn't counted.
      sizes.push(length - 1);
      return length > 3 ? { status: 413 } : { body: { policy: 'on' } };
    },
  });
  for (const kernel of 'abcde') reporter.record(entry(kernel));
  await knowsPolicy();
  await reporter.flush({ reason: 'interval' });
  // Five entries and the delivery entry make 6, which is over 3 and refused. The first half has 3
  // + 1 and is refused too, but isn't halved again: its three entries are given up as "rejected".
  // The second half has 2 + 1 and passes.
  expect(sizes).toEqual([5, 3, 2]);
  expect(kernels()).toEqual(['abcde', 'abc', 'de']);
  expect(server.posted(ingest).at(-1).entries.at(-1).detail.dropped).toEqual({ rejected: 3 });
});

// Each row has the answer, the number of attempts and the reason for the loss. Two retries make
// three attempts. A retry-after of 999,999 seconds is far beyond the retry budget of two minutes,
// so the reporter gives up at once instead of waiting.
test.each<[string, ServedAnswer | 'hang', number, string]>([
  ['a server error is tried again', { status: 503 }, 3, 'retry-exhausted'],
  [
    'a server that wants patience for days is left alone',
    { status: 429, headers: { 'retry-after': '999999' } },
    1,
    'retry-exhausted',
  ],
  ['a refusal is final', { status: 400 }, 1, 'rejected'],
])('%s', async (_, answer, attempts, reason) => {
  let current: ServedAnswer | 'hang' = answer;
  const setting = { [ingest]: () => current };
  const { server, reporter, knowsPolicy, droppedUntilNow } = await openReporter(setting, {
    retries: 2,
  });
  reporter.record(entry('a'));
  await knowsPolicy();
  await reporter.flush({ reason: 'interval' });
  expect(server.posted(ingest)).toHaveLength(attempts);
  // This is no receipt that can be read, but the status is 200, so the entries count as delivered.
  current = { body: 'Thanks!' };
  expect(await droppedUntilNow()).toEqual({ [reason]: 1 });
});

test('nobody’s entries are sent in the name of who signs in meanwhile', async () => {
  let person = 'ada';
  const { reporter, kernels, knowsPolicy, droppedUntilNow } = await openReporter(
    {
      [ingest]: () => {
        // A second attempt in bob's name would succeed here, and show up as another "a" in
        // kernels().
        if (person === 'bob') return { body: { policy: 'on' } };
        person = 'bob'; // before the second attempt
        return { status: 500 };
      },
    },
    {},
    { identity: () => person },
  );
  reporter.record(entry('a'));
  await knowsPolicy();
  await reporter.flush({ reason: 'interval' });
  expect(kernels()).toEqual(['a']);
  reporter.record(entry('b'));
  // Now "b" was recorded as bob while ada is signed in, the reverse of the case above. It has to
  // be dropped without a request.
  person = 'ada';
  await reporter.flush({ reason: 'interval' });
  expect(kernels()).toEqual(['a']);
  // This batch is answered with a 500 as well, since ada is signed in again. Its body has arrived
  // all the same, and the counts are read from that.
  expect(await droppedUntilNow()).toEqual({ 'identity-changed': 2 });
});

test('a full queue gives up its oldest entries, and later new ones, and merges what is alike', async () => {
  let policy: ServedAnswer = { status: 500 };
  const { reporter, kernels, knowsPolicy, server } = await openReporter(
    { [policyPath]: () => policy },
    { queue: 4, batchEntries: 100 },
  );
  // The policy isn't known yet and the queue holds four, so "e" pushes out "a".
  for (const kernel of 'abcde') reporter.record(entry(kernel));
  policy = { body: { policy: 'on', maxAge: 600 } };
  await knowsPolicy();
  // With the policy known, a full queue turns away the new entry instead, so "f" is lost and "b"
  // stays. That makes two for "queue-full".
  reporter.record(entry('f'));
  await reporter.flush({ reason: 'interval' });
  expect(kernels()).toEqual(['bcde']);
  expect(server.posted(ingest)[0].entries.at(-1).detail.dropped).toEqual({ 'queue-full': 2 });

  for (const kernel of 'abc') reporter.record(entry(kernel, { outcome: 'succeeded' }));
  // Merged into the waiting "b", 1 + 499 reaches the most that one entry counts, 500. The next "b"
  // can't raise it further, but its duration of 1 replaces the 7.
  reporter.record({ ...entry('b', { outcome: 'succeeded', count: 499 }), duration: 7 });
  reporter.record(entry('b', { outcome: 'succeeded' }));
  await reporter.flush({ reason: 'interval' });
  const [, { entries }] = server.posted(ingest);
  // Three kernels and the delivery entry: the later two "b" took no place of their own.
  expect(entries).toHaveLength(4);
  expect(entries[1]).toMatchObject({ duration: 1, detail: { kernel: 'b', count: 500 } });
});

test('a server that wants nothing gets nothing, until it is asked again', async () => {
  let now = 0;
  let policy = 'off';
  const { reporter, server, knowsPolicy } = await openReporter(
    { [policyPath]: () => ({ body: { policy, maxAge: 1 } }) },
    { reprobe: 1000 },
    { now: () => now },
  );
  // Waits while the policy is unknown, and is dropped once "off" arrives. "b" is dropped right
  // away, which makes the two for "policy-off".
  reporter.record(entry('a'));
  expect(await knowsPolicy()).toBe('off');
  reporter.record(entry('b'));
  expect(reporter.waiting).toBe(0);
  now = 300_001; // the shortest time that a policy holds
  policy = 'on';
  // The "off" has run out by now, so "c" is kept for the new answer and not dropped like "b".
  reporter.record(entry('c'));
  // The first policy heard may still be the old one, so each try listens again.
  await eventually(async () => expect(await knowsPolicy()).toBe('on'));
  await reporter.flush({ reason: 'pagehide' });
  expect(server.posted(ingest)).toMatchObject([
    { entries: [{ detail: { kernel: 'c' } }, { detail: { dropped: { 'policy-off': 2 } } }] },
  ]);
});

test('facts of a kernel are held within bounds and closed lists', () => {
  // Each value breaks a different rule: below zero, infinite, not a number, over the ceiling,
  // outside the vocabulary, or repeated.
  const facts = {
    queue: -3,
    execution: Infinity,
    cold: true,
    reuse: 'cache',
    heapBytes: 2 ** 50,
    realm: 'secret',
    parameters: { declared: 5000, modified: NaN, features: ['unit', 'x', 'y', 'space', 'space'] },
    phases: { bundling: 3.6, 'my phase': 4 },
    middleware: { total: 1, slowest: 1, slowestId: 'mine', ran: ['geometry-cache', 'mine'] },
  } as const;
  expect(workerEntry(facts, 'evaluate')).toEqual({
    queue: 0,
    execution: 24 * 60 * 60 * 1000,
    cold: true,
    reuse: 'cache',
    heapBytes: 64 * 2 ** 30,
    realm: 'other',
    parameters: { declared: 1000, modified: 0, features: ['unit', 'other', 'space'] },
    phases: { bundling: 4 },
    middleware: { total: 1, slowest: 1, slowestId: 'other', ran: ['geometry-cache', 'other'] },
  });
  // The same facts have parameters, but only an evaluation reports them.
  expect(workerEntry(facts, 'render')).not.toHaveProperty('parameters');
});

// A known code passes as it is. Free text, which may contain a path or a name, is reduced to
// "OTHER".
test.each([
  ['unsupported-target', 'unsupported-target'],
  ['no disk at /home/ada', 'OTHER'],
])('a kernel that can’t be prepared for "%s" is told as %s', (reason, code) => {
  const told = preparationEntry({ status: 'blocked', reason }, 1, { caller: 'agent' });
  expect(told?.detail).toMatchObject({ operation: 'prepare', outcome: 'refused', code });
});

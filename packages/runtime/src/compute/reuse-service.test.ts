/*
 * Runs the reuse service against a real in-memory read tier, with a mocked computation that tells
 * whether a result was computed or found. Each test starts its own service and stores, so nothing
 * carries over between them. A test swaps in a failing store, a promotion or a scheduler to reach
 * a certain path, and then looks at the source, the publication or the error that the caller gets.
 */
import { setImmediate as turn } from 'node:timers/promises';
import { eventually } from '@zorlen/core/testing';
import { expect, test, vi } from 'vitest';
import type { ComputeEvaluation } from '../contracts/compute.ts';
import { CacheCorruptionError } from './errors.ts';
import { actionOf, wordsCodec } from './fixtures/computations.ts';
import { createReadTier } from './read-tier.ts';
import {
  createComputeReuseService,
  type ComputeReuseOptions,
  type PublicationTask,
} from './reuse-service.ts';

type Words = readonly string[];

/**
 * Overrides are spread last, so a test can replace one store while the other stays in memory.
 * Without a promote among them, evaluateRequired fails at pinning.
 */
function start(options: Partial<ComputeReuseOptions> = {}) {
  const { contents: contentStore, records: actionStore } = createReadTier(1024 * 1024);
  const stores = { contentStore, actionStore };
  const service = createComputeReuseService({ ...stores, ...options });
  const compute = vi.fn<ComputeEvaluation<Words>['compute']>(async () => ['lid', 'nut']);
  const evaluate = (signal?: AbortSignal) =>
    service.evaluate<Words>({
      action: actionOf('box'),
      codec: wordsCodec,
      policy: 'best-effort',
      compute,
      ...(signal && { signal }),
    });
  const evaluateRequired = (name = 'release') =>
    service.evaluate<Words>({
      action: actionOf('box'),
      codec: wordsCodec,
      policy: 'required',
      retention: { name },
      compute,
    });
  return { ...stores, compute, evaluate, evaluateRequired };
}

test('a result is computed once and found again with all its parts', async () => {
  const { compute, evaluate } = start();
  const first = await evaluate();
  expect(first).toMatchObject({ source: 'computed', publication: { status: 'stored' } });
  expect(await evaluate()).toEqual({
    source: 'cache',
    value: ['lid', 'nut'],
    actionDigest: first.actionDigest,
    contentDigest: expect.stringMatching(/^sha256:/),
  });
  expect(compute).toHaveBeenCalledOnce();
});

// The policy is part of the key that callers share. The two best-effort calls join one computation
// and get the very same array, while the required call runs its own, which makes two computations
// for three callers.
test('whoever asks for the same meanwhile gets the same value, for each policy', async () => {
  const { compute, evaluate, evaluateRequired } = start({
    promote: async () => ({ status: 'promoted' }),
  });
  const [first, second, required] = await Promise.all([evaluate(), evaluate(), evaluateRequired()]);
  expect(second.value).toBe(first.value);
  expect(required).toMatchObject({
    publication: { status: 'stored', retention: { name: 'release' } },
  });
  expect(compute).toHaveBeenCalledTimes(2);
});

test('a computation ends when the last one who wants it leaves', async () => {
  const { compute, evaluate } = start();
  const computing = Promise.withResolvers<Words>();
  // This computation ignores its signal and stays open until the test resolves it, long after its
  // callers have left.
  compute.mockReturnValueOnce(computing.promise);
  const [one, other] = [new AbortController(), new AbortController()];
  const leaving = [evaluate(one.signal), evaluate(other.signal)];
  // The lookup comes before the computation, so the mock isn't called yet when evaluate returns
  // its promise.
  await eventually(() => expect(compute).toHaveBeenCalled());
  const { signal } = compute.mock.calls[0]![0];

  one.abort('one is gone');
  await expect(leaving[0]).rejects.toBe('one is gone');
  // The computation gets a shared signal instead of a caller's own, so one caller leaving must not
  // stop it for the other.
  expect(signal.aborted).toBe(false);
  other.abort('so is the other');
  await expect(leaving[1]).rejects.toBe('so is the other');
  expect(signal.aborted).toBe(true);

  // The old computation is still winding down.
  expect(await evaluate()).toMatchObject({ source: 'computed', value: ['lid', 'nut'] });
  // The late value arrives on an aborted signal and must not be stored over the newer one. Waiting
  // a turn gives its remaining steps time to run before the cache is read.
  computing.resolve(['late']);
  await turn();
  expect(await evaluate()).toMatchObject({ source: 'cache', value: ['lid', 'nut'] });
});

test('whatever a computation throws reaches the caller as an error', async () => {
  const { compute, evaluate } = start();
  const failure = new RangeError('too thin');
  // An Error keeps its identity, while a bare string is wrapped in one. The second call computes
  // again, so a failure isn't remembered.
  compute.mockRejectedValueOnce(failure).mockRejectedValueOnce('too thin');
  await expect(evaluate()).rejects.toBe(failure);
  await expect(evaluate()).rejects.toThrow(new Error('too thin'));
});

test('a store that fails costs a best effort nothing, and a required result everything', async () => {
  // Only the action store fails here. For a best effort the failed read counts as a miss and the
  // failed publish as a skipped publication, whereas a required evaluation already ends at the
  // lookup.
  const broken = start({
    actionStore: {
      read: () => Promise.reject(new Error('the disk is gone')),
      publish: () => Promise.reject(new Error('the disk is gone')),
      maintenance: { status: 'unsupported' },
    },
  });
  expect(await broken.evaluate()).toMatchObject({
    value: ['lid', 'nut'],
    publication: { status: 'skipped', reason: 'the disk is gone' },
  });
  await expect(broken.evaluateRequired()).rejects.toMatchObject({
    message: 'Required cache lookup failed.',
    cause: new Error('the disk is gone'),
  });
});

test('a record that is not the one of its action counts as damaged', async () => {
  const { actionStore, evaluate, evaluateRequired } = start();
  const { actionDigest: digest } = await evaluate();
  const read = await actionStore.read({ digest });
  const record = read.status === 'hit' ? read.record : undefined;
  // Each change leaves the rest of a genuine record alone, so that it is the only cause of the
  // damage. The last one names the same leaf 4096 times, although a record names each leaf once.
  for (const change of [
    { codec: { id: 'words', version: '2' } },
    { output: { ...record!.output, size: -1 } },
    { output: { ...record!.output, size: 3 } },
    { requiredContent: Array(4096).fill(record!.output.digest) },
  ]) {
    const damaged = start({
      actionStore: {
        ...actionStore,
        read: async () => ({ status: 'hit', record: { ...record!, ...change } }),
      },
    });
    // A best effort treats damage as a miss and computes anew. A required result reports it as
    // corruption, not as a failed lookup.
    expect(await damaged.evaluate()).toMatchObject({ source: 'computed' });
    await expect(damaged.evaluateRequired()).rejects.toBeInstanceOf(CacheCorruptionError);
  }
  // The first host still has the undamaged record, so its lookup succeeds and only the missing
  // promote stops it.
  await expect(evaluateRequired()).rejects.toThrow('this compute store cannot acknowledge');
});

test('a required result fails unless it is stored and pinned', async () => {
  const refused = start({ promote: async () => ({ status: 'no-durable-storage' }) });
  await expect(refused.evaluateRequired()).rejects.toMatchObject({
    message: 'Required durability is unavailable: the backend refused a durable barrier.',
    cause: new Error('no-durable-storage'),
  });
  expect(await refused.evaluate()).toMatchObject({ source: 'cache' }); // it was stored all the same

  // Promotion would succeed here, but the content is refused first, so there is no stored digest
  // to pin and the reason for the refusal becomes the cause.
  const full = start({
    promote: async () => ({ status: 'promoted' }),
    contentStore: {
      read: async () => ({ status: 'miss' }),
      write: async () => ({ status: 'rejected', reason: 'quota' }),
      maintenance: { status: 'unsupported' },
    },
  });
  await expect(full.evaluateRequired()).rejects.toMatchObject({
    message: 'Required publication did not store its content.',
    cause: 'quota',
  });
});

test('an answer does not wait until it is stored, and is encoded once', async () => {
  const tasks: PublicationTask[] = [];
  const encode = vi.spyOn(wordsCodec, 'encode');
  // The scheduler only collects the tasks, so the test decides when, and with which signal, each
  // one runs.
  const { evaluate } = start({ schedulePublication: (task) => void tasks.push(task) });
  expect(await evaluate()).toMatchObject({ publication: { status: 'deferred' } });
  expect(encode).not.toHaveBeenCalled();

  const [task] = tasks;
  await expect(task!.run({ signal: AbortSignal.abort('interrupted') })).rejects.toBe('interrupted');
  expect(await task!.run({ signal: new AbortController().signal })).toMatchObject({
    status: 'stored',
  });
  // However far the interrupted run got, both runs together encode the value once.
  expect(encode).toHaveBeenCalledOnce();
  expect(await evaluate()).toMatchObject({ source: 'cache' });
});

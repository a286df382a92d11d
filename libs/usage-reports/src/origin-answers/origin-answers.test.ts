/*
 * Checks how an origin's answer is fetched, kept and given up, from the resolver down to the store
 * and the single request. The resolver and store tests pass in a clock that they move by hand, so
 * they hit the edges of freshness to the millisecond without waiting. Only the request test runs
 * against real time.
 */
import { expect, onTestFinished, test } from 'vitest';
import { startMakerServer, type ServedAnswer } from '../fixtures/maker-server.ts';
import { absentAnswer, createDeploymentResolver, originStore } from './deployments.ts';
import { requestAnswer } from './request-answer.ts';

const own = { hosting: 'own', funding: 'unfunded' } as const;
const MINUTE = 60_000;

test('a server is asked as seldom as it wants, and its last answer serves while it is away', async () => {
  // A maxAge of 1 second is raised to the minimum of 300, so the answer expires at 300,000 ms.
  let served: ServedAnswer = { body: { ...own, maxAge: 1 } };
  const server = await startMakerServer({ '/v1/deployment': () => served });
  onTestFinished(server.close);
  let now = 0;
  const { resolve } = createDeploymentResolver({ now: () => now });
  const ask = () => resolve(`${server.url}/some/page`);

  const known = (source: string, answer: object = own) => ({ state: 'known', answer, source });
  // Both calls find the store empty, but the second joins the request under way, hence the single
  // request counted below.
  expect(await Promise.all([ask(), ask()])).toEqual([known('network'), known('network')]);
  now = 5 * MINUTE - 1; // no answer is asked for more often
  expect(await ask()).toEqual(known('cache'));
  expect(server.requests).toHaveLength(1);

  served = { status: 500 };
  // At exactly 300,000 the answer is no longer fresh, as expiresAt must be greater than now. The
  // 500 then makes the resolver fall back on it.
  now += 1;
  expect(await ask()).toEqual(known('stale'));
  // The grace of a day ends here to the millisecond, so the failure itself is told.
  now += 24 * 60 * MINUTE;
  expect(await ask()).toEqual({ state: 'unknown', reason: 'status' });

  served = { status: 404 };
  expect(await ask()).toEqual(known('absent', absentAnswer));
  served = { body: 'no JSON' };
  expect(await ask()).toEqual(known('cache', absentAnswer));
  now += 5 * MINUTE;
  expect(await ask()).toEqual({ state: 'unknown', reason: 'malformed' }); // a guess is never stale

  await expect(resolve('data:,x')).rejects.toThrow(new TypeError('No origin in data:,x'));
});

test('a request tells why it failed', async () => {
  const server = await startMakerServer({ '/slow': () => 'hang' });
  onTestFinished(server.close);
  const request = { fetch, url: `${server.url}/slow`, parse: (body: unknown) => body };
  const failed = (reason: string) => ({ kind: 'failed', reason });
  expect(await requestAnswer({ ...request, requestTimeout: 20 })).toEqual(failed('timeout'));
  const signal = AbortSignal.abort();
  expect(await requestAnswer({ ...request, signal })).toEqual(failed('network'));
  // The caller's abort must be told as such even where a timeout is set, so this returns long
  // before the minute is over.
  const aborted = { ...request, signal, requestTimeout: 60_000 };
  expect(await requestAnswer(aborted)).toEqual(failed('network'));
});

test('answers are kept in a storage, unless it is broken or what it has makes no sense', () => {
  const kept = new Map<string, string>();
  const storage = {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, text: string) => void kept.set(key, text),
  };
  // Each call opens a store with an empty memory, as after a restart, so reads have to come from
  // the storage.
  const open = (now = 0) => originStore('https://a.example', storage, () => now);
  open().write({ answer: own, expiresAt: 5 });
  expect(open(9).read()).toEqual({ answer: own, expiresAt: 5 });
  open().write({ answer: absentAnswer, expiresAt: 5 });
  expect(open(4).read()).toMatchObject({ absent: true });
  expect(open(5).read()).toBeUndefined();
  for (const text of ['{', '[]', '{"answer":{"hosting":"moon"},"expiresAt":9}']) {
    for (const key of kept.keys()) kept.set(key, text);
    expect(open().read()).toBeUndefined();
  }
});

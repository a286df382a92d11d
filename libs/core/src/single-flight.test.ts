/*
 * Follows shared work through its two endings: it settles while callers wait, or the last caller
 * leaves first. Counting the calls of `work` shows who joined and who started anew.
 */
import { expect, test, vi } from 'vitest';
import { SingleFlight } from './single-flight.ts';

const { signal } = new AbortController();

test('work is done once for all who ask meanwhile, and again afterwards', async () => {
  const flights = new SingleFlight<object>();
  const work = vi.fn<(signal: AbortSignal) => Promise<object>>(async () => ({}));
  const [one, same, other] = await Promise.all([
    flights.join('lid', signal, work),
    flights.join('lid', signal, work),
    flights.join('nut', signal, work),
  ]);
  expect(same).toBe(one);
  expect(other).not.toBe(one);
  expect(await flights.join('lid', signal, work)).not.toBe(one);
  expect(work).toHaveBeenCalledTimes(3);
  // A finished flight leaves the map before its callers resume, so the last one out finds nothing
  // to abort.
  expect(work.mock.calls.map(([{ aborted }]) => aborted)).toEqual([false, false, false]);
});

test('work that everybody has left is aborted, and is no longer joined while it winds down', async () => {
  const flights = new SingleFlight<string>();
  // This promise ignores the abort, which keeps the old work pending while a new flight starts
  // under the same key.
  const windingDown = Promise.withResolvers<string>();
  const work = vi.fn<(signal: AbortSignal) => Promise<string>>(() => windingDown.promise);
  const [leaving, last] = [new AbortController(), new AbortController()];
  const left = flights.join('lid', leaving.signal, work);
  const lastLeft = flights.join('lid', last.signal, work);
  const [shared] = work.mock.calls[0]!;

  leaving.abort('enough');
  await expect(left).rejects.toBe('enough');
  expect(shared.aborted).toBe(false);
  last.abort('me too');
  await expect(lastLeft).rejects.toBe('me too');
  expect(shared.reason).toBe('me too');

  const next = Promise.withResolvers<string>();
  const joined = [flights.join('lid', signal, () => next.promise)];
  windingDown.reject(new Error('aborted'));
  await windingDown.promise.catch(() => undefined);
  // The old flight has now settled. Its cleanup must not remove the newer flight, or this call
  // would run `work` a second time.
  joined.push(flights.join('lid', signal, work));
  next.resolve('new');
  expect(await Promise.all(joined)).toEqual(['new', 'new']);
  expect(work).toHaveBeenCalledOnce();
});

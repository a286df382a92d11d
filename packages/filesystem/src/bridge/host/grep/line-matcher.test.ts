/*
 * Plays the far end of a matcher channel by hand to check deadlines, grace and ending without a
 * real thread. `open` starts a matcher and hands out its spies and, through `channel`, the events
 * by which a test answers. The matcher is usable only after a "ready" message, so most tests send
 * that first.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { boundedLineMatcher, type MatcherEvents, type MatcherRequest } from './line-matcher.ts';

afterEach(() => vi.useRealTimers());

/** A matcher whose far end the test plays. */
function open() {
  const requests: MatcherRequest[] = [];
  const terminate = vi.fn();
  const release = vi.fn();
  const computingTime = vi.fn(async () => 0);
  const channel = Promise.withResolvers<MatcherEvents>();
  const matcher = boundedLineMatcher({
    expression: /a/u,
    context: 0,
    maxLine: 9,
    maxMatches: 9,
    openChannel: (events) => {
      channel.resolve(events);
      return { post: (batch) => requests.push(...batch), computingTime, terminate, release };
    },
  });
  // Keeps an early rejection from counting as unhandled; tests that await `matcher` still see it.
  matcher.catch(() => undefined);
  return { matcher, requests, computingTime, terminate, release, channel: channel.promise };
}

test('a matcher that does not start is given up', async () => {
  // `setImmediate` stays real: the matcher uses it after a deadline rings, before it gives up.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const { matcher, terminate } = open();
  await vi.advanceTimersByTimeAsync(60_000);
  await expect(matcher).rejects.toMatchObject({
    code: 'ETIMEDOUT',
    message: 'The grep matcher did not start in time.',
  });
  expect(terminate).toHaveBeenCalledOnce();
});

test('each file has its own time, from when the one before it is done', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const { matcher, requests, computingTime, terminate, channel } = open();
  const { onMessage } = await channel;
  onMessage({ type: 'ready' });
  const { match } = await matcher;
  // Asked in the same turn, they are sent together, with the ids 0 and 1.
  const [first, second] = [match('a', ''), match('b', '')];
  second.catch(() => undefined);
  await vi.advanceTimersByTimeAsync(4000);
  expect(requests).toMatchObject([{ type: 'compile' }, { id: 0, path: 'a' }, { id: 1, path: 'b' }]);
  // The second question's 5000 ms start here, not when it was asked.
  onMessage({ id: 0, matches: [] });
  expect(await first).toEqual([]);
  // Its deadline passes, but the computing time stays at 0. The first check sets the limit to 0 +
  // 500 ms, and further checks every 250 ms find it unreached.
  await vi.advanceTimersByTimeAsync(60_000); // the machine is busy with other things
  expect(terminate).not.toHaveBeenCalled();
  // Reaching the limit exactly is enough, so the next check stops the matcher.
  computingTime.mockResolvedValue(500);
  await vi.advanceTimersByTimeAsync(250);
  await expect(second).rejects.toThrow('took longer than 5000 ms on b');
  // Later questions fail with the first reason, which names "b" even though "c" was asked.
  await expect(match('c', '')).rejects.toThrow('took longer than 5000 ms on b');
});

test('an answer that waited to be heard counts, however late it is taken', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const { matcher, channel } = open();
  const { onMessage } = await channel;
  onMessage({ type: 'ready' });
  const match = (await matcher).match('a', '');
  // Advancing without `await` makes the deadline ring but leaves the real `setImmediate` pending,
  // so the answer below gets in before the matcher can be stopped.
  vi.advanceTimersByTime(9000); // as after a long turn of this thread, the clocks ring first
  onMessage({ id: 0, matches: [] });
  expect(await match).toEqual([]);
});

test('what ends in the middle of a match is of no more use to others', async () => {
  for (const isWorking of [false, true]) {
    const { matcher, terminate, release, channel } = open();
    const { onMessage } = await channel;
    onMessage({ type: 'ready' });
    const { match, close } = await matcher;
    const ended = isWorking && expect(match('a', '')).rejects.toMatchObject({ code: 'ECANCELED' });
    close();
    // The second call must change nothing: an idle matcher is released once, a busy one terminated
    // once.
    close();
    await ended;
    expect([terminate.mock.calls.length, release.mock.calls.length]).toEqual(
      isWorking ? [1, 0] : [0, 1],
    );
  }
});

test('a matcher that breaks fails what is asked of it, and the first reason stays', async () => {
  const { matcher, terminate, channel } = open();
  const { onMessage, onError } = await channel;
  onMessage({ type: 'ready' });
  const { match, close } = await matcher;
  const pending = match('a', '');
  onError(new Error('out of memory'));
  // Closing after the failure neither terminates again nor replaces the reason by ECANCELED.
  close();
  for (const asked of [pending, match('b', '')]) {
    await expect(asked).rejects.toMatchObject({
      code: 'EIO',
      message: 'The grep matcher stopped: out of memory',
    });
  }
  expect(terminate).toHaveBeenCalledOnce();
});

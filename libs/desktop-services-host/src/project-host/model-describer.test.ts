/*
 * Checks how a description outlives kernel hosts that die or hang, with played runtimes in place
 * of real ones. Each test lists how the hosts behave in turn: asking for a client takes the next
 * behaviour, and closing rejects what a hanging host left pending. Time is faked, so the wait
 * before a hanging host is closed costs nothing.
 */
import { RuntimeTerminatedError, type RuntimeClient } from '@zorlen/runtime/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ModelDescriber } from './model-describer.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

type Behaviour = 'answers' | 'hangs' | 'dies';

/** One kernel host after the other, each of which behaves as told until it is ended. */
function describeWith(behaviours: readonly Behaviour[]) {
  const coming = [...behaviours];
  let current: PromiseWithResolvers<unknown> | undefined;
  const model = new ModelDescriber(
    {
      async clientFor() {
        current ??= Promise.withResolvers();
        const { promise, resolve, reject } = current;
        const behaviour = coming.shift();
        if (behaviour === 'answers') resolve({ success: true, parameters: {} });
        if (behaviour === 'dies') {
          current = undefined;
          reject(new RuntimeTerminatedError());
        }
        return { describe: () => promise } as unknown as RuntimeClient;
      },
      close() {
        current?.reject(new RuntimeTerminatedError());
        current = undefined;
      },
    },
    '/project',
    'box.ts',
  );
  const { signal } = new AbortController();
  const outcomeOf = () =>
    model.describe(signal).then(
      () => 'described',
      ({ code }: { code: string }) => code,
    );
  return { model, outcomeOf };
}

test('another host describes the model when one ends over it, but not a third', async () => {
  const { outcomeOf } = describeWith(['dies', 'answers']);
  expect(await outcomeOf()).toBe('described');
  // The first call uses up both deaths and gives up. The second starts its count anew and reaches
  // the host that answers.
  const deadly = describeWith(['dies', 'dies', 'answers']);
  expect(await deadly.outcomeOf()).toBe('RUNTIME_TERMINATED');
  expect(await deadly.outcomeOf()).toBe('described');
});

test('a host that hangs is replaced once its model has changed, however often that happens', async () => {
  const { model, outcomeOf } = describeWith(['hangs', 'hangs', 'hangs', 'answers']);
  const outcome = outcomeOf();
  // Each round outdates the attempt under way and lets the 10,000 ms pass after which its host is
  // closed. Three rounds use up three hangs, and the fourth host answers.
  for (let change = 0; change < 3; change += 1) {
    await vi.advanceTimersByTimeAsync(1000);
    model.outdate();
    await vi.advanceTimersByTimeAsync(10_000);
  }
  expect(await outcome).toBe('described');
});

/*
 * Builds short chains of results, each key computed from the one before it, and looks at which of
 * them stay and what the budget counts.
 */
import { expect, test } from 'vitest';
import { createResultStore, type ResultStoreOptions } from './result-store.ts';

function createStore(options: Partial<ResultStoreOptions> = {}) {
  const budget = { limit: 100, used: 0 };
  const store = createResultStore({ budget, ...options });
  const keys = ['a', 'b', 'c', 'd'];
  return {
    budget,
    /** Uses results or computes them, each from the one before it. */
    build(wanted: string, outcome: 'delivered' | 'failed' = 'delivered', cost = 10) {
      store.beginBuild();
      for (const [index, key] of [...wanted].entries()) {
        const value = { kind: 'value', value: key } as const;
        if (!store.find(key)) store.admit(key, value, cost, wanted.slice(0, index).slice(-1));
      }
      store.endBuild(outcome === 'delivered');
    },
    kept: () => keys.filter(store.has).join(''),
    dispose: store.dispose,
  };
}

test('a result goes when none of the last delivered builds used it', () => {
  const { build, kept, budget, dispose } = createStore({ decaySpan: 2 });
  build('abc');
  build('ab');
  // A failed build doesn't advance the generation, so c, last used in generation 0, stays. The
  // next delivery makes it 3, and 0 < 3 - 2 lets c go.
  build('ab', 'failed');
  expect(kept()).toBe('abc');
  build('ab');
  expect([kept(), budget.used]).toEqual(['ab', 20]);
  dispose();
  expect([kept(), budget.used]).toEqual(['', 0]);
});

test('what others were computed from goes after them, and nothing during the build that used it', () => {
  const few = createStore({ maxEntries: 2 });
  few.build('abc');
  // a and b are older, but each still has a dependent.
  expect(few.kept()).toBe('ab');
  few.build('d');
  // d has no parent. a is passed over because of b, and b goes.
  expect(few.kept()).toBe('ad');

  const small = createStore({ budget: { limit: 25, used: 0 } });
  // All four are in use until the build ends, even at 40 of 25 bytes.
  small.build('abcd', 'failed');
  expect(small.kept()).toBe('ab');
});

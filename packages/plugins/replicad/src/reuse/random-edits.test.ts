import { createRandom, trialSeeds } from '@zorlen/core/testing';
import { beforeAll, expect, test, vi } from 'vitest';
import { startEdits } from './fixtures/edited-model.ts';
import { createRandomModel } from './fixtures/random-model.ts';

beforeAll(() => {
  // The library complains of corners that can't be rounded and of the missing font.
  for (const method of ['error', 'warn'] as const) vi.spyOn(console, method).mockReturnValue();
});

test.for(trialSeeds(1, 2, 4, 5, 6, 7, 26, 6065))(
  'an edited model is as if built anew (seed %i)',
  { timeout: 300_000 }, // it is built 24 times
  async (seed) => {
    const model = createRandomModel(createRandom(seed), 12);
    const [reuse, anew] = [await startEdits('on'), await startEdits('off')];
    for (let edits = 0; edits < 12; edits += 1) {
      const source = model.write();
      expect((await reuse(source)).result, source).toEqual((await anew(source)).result);
      model.edit();
    }
  },
);

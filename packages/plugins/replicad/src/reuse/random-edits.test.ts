import { expect, test, vi } from 'vitest';
import { startEdits } from './fixtures/edited-model.ts';
import { createRandom, createRandomModel } from './fixtures/random-model.ts';

test.for([1, 2, 3, 4])('an edited model is what it is without reuse (seed %i)', async (seed) => {
  vi.spyOn(console, 'error').mockReturnValue(); // the library tells of what it finds no normal for
  const model = createRandomModel(createRandom(seed), 12);
  const [reuse, anew] = [await startEdits('on'), await startEdits('off')];
  for (let edits = 0; edits < 12; edits += 1) {
    const source = model.write();
    expect((await reuse(source)).result, source).toEqual((await anew(source)).result);
    model.edit();
  }
});

/*
 * Checks that presets scale with the model's diagonal, while explicit values are taken as given.
 */
import { expect, test } from 'vitest';
import { occtExplicitTessellationDefaults, resolveOcctTessellation } from './tessellation.ts';

const { export: explicitDefaults } = occtExplicitTessellationDefaults;

test('a preset follows the size of the model', () => {
  // The divisor of "medium" is 2000: 100 / 2000 = 0.05 and 1000 / 2000 = 0.5. NaN, from a model
  // without extent, gets a fixed tolerance.
  const [small, large, none] = [100, 1000, NaN].map((diagonal) =>
    resolveOcctTessellation({
      tessellation: 'medium',
      explicitDefaults,
      measureDiagonal: () => diagonal,
    }),
  );
  expect(small).toMatchObject({ requested: 'medium', linearTolerance: 0.05 });
  expect(large).toEqual({ ...small, linearTolerance: 0.5 });
  expect(none!.linearTolerance).toBeGreaterThan(0);
});

test('explicit values need no size, and are completed', () => {
  const resolved = resolveOcctTessellation({
    tessellation: { linearTolerance: 2 },
    explicitDefaults,
    // Fails the test if the size is measured at all.
    measureDiagonal: () => expect.fail('measured'),
  });
  expect(resolved).toEqual({ ...explicitDefaults, requested: 'explicit', linearTolerance: 2 });
});

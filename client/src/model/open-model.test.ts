import { setImmediate } from 'node:timers/promises';
import { compileParameterManifest } from '@zorlen/parameters';
import { expect, test } from 'vitest';
import {
  declarationOf,
  manifestInputOf,
} from '../../../packages/parameters/src/fixtures/declarations.ts';
import type { FormField } from '../parameters/form.ts';
import type { ModelBuilder } from './model-builder.ts';
import { OpenModel, type SavedValues } from './open-model.ts';

test('a file that is exported in haste is made from saved values', async () => {
  const steps: string[] = [];
  const builder = {
    open() {},
    use() {},
    useSaved() {},
    export: async () => void steps.push('exported'),
  };
  const saved = {
    isSaving: false,
    follow() {},
    followFormer() {},
    read: async () => undefined,
    async save() {
      await setImmediate();
      steps.push('saved');
    },
  };
  const model = new OpenModel(
    'ring.js',
    { source: { path: 'ring.js' } },
    builder as unknown as ModelBuilder,
    saved as unknown as SavedValues,
  );
  const declaration = declarationOf({ hole: { type: 'double' } }, { defaults: { hole: 28 } });
  model.parameters.showManifest(await compileParameterManifest(manifestInputOf(declaration)));

  const [hole] = model.parameters.form.value;
  await Promise.all([
    model.parameters.choose(hole as FormField, 34),
    model.export({ target: 'stl' }),
  ]);
  expect(steps).toEqual(['saved', 'exported']);
});

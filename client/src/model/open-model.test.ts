import { setImmediate } from 'node:timers/promises';
import { compileParameterManifest } from '@zorlen/parameters';
import type { ParameterRecord } from '@zorlen/types';
import { expect, test } from 'vitest';
import {
  declarationOf,
  manifestInputOf,
} from '../../../packages/parameters/src/fixtures/declarations.ts';
import type { FormField } from '../parameters/form.ts';
import type { ModelBuilder } from './model-builder.ts';
import { OpenModel, type SavedValues } from './open-model.ts';

/** A model with a hole, and the field that shows it. */
async function openRing(saved: Partial<SavedValues>, builder: object = {}) {
  const model = new OpenModel(
    'ring.js',
    { source: { path: 'ring.js' } },
    { open() {}, use() {}, useSaved() {}, ...builder } as unknown as ModelBuilder,
    { isSaving: false, follow() {}, followFormer() {}, ...saved } as unknown as SavedValues,
  );
  const declaration = declarationOf({ hole: { type: 'double' } }, { defaults: { hole: 28 } });
  model.parameters.showManifest(await compileParameterManifest(manifestInputOf(declaration)));
  const hole = () => model.parameters.form.value[0] as FormField;
  return { model, hole };
}

test('a file that is exported in haste is made from saved values', async () => {
  const steps: string[] = [];
  const { model, hole } = await openRing(
    {
      read: async () => undefined,
      async save() {
        await setImmediate();
        steps.push('saved');
        return undefined;
      },
    },
    { export: async () => void steps.push('exported') },
  );
  await Promise.all([model.parameters.choose(hole(), 34), model.export({ target: 'stl' })]);
  expect(steps).toEqual(['saved', 'exported']);
});

test.each([
  { problem: undefined, inTheEnd: 34 },
  { problem: 'The disk is full.', inTheEnd: 30 },
])(
  'records that were read before a change don’t take its place (saving it: $problem)',
  async ({ problem, inTheEnd }) => {
    const recordWith = (hole: number): ParameterRecord => ({
      activeGroup: 'default',
      groups: { default: { values: { hole } } },
    });
    let record = recordWith(30);
    let readAgain = async () => {};
    const answers: (() => void)[] = [];
    const { model, hole } = await openRing({
      follow(read) {
        readAgain = read;
        void read();
        return () => {};
      },
      read() {
        const { promise, resolve } = Promise.withResolvers<ParameterRecord>();
        const asked = record;
        answers.push(() => resolve(asked));
        return promise;
      },
      async save() {
        if (!problem) record = recordWith(34);
        return problem;
      },
    });
    const nextAnswer = async () => {
      answers.shift()!();
      await setImmediate();
      return hole().value;
    };
    expect(await nextAnswer()).toBe(30);

    void readAgain(); // something else has touched the file
    void model.parameters.choose(hole(), 34);
    await setImmediate();
    expect(answers).toHaveLength(2);
    expect(await nextAnswer()).toBe(34);
    expect(await nextAnswer()).toBe(inTheEnd);
  },
);

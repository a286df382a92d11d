import { createRandom, trialSeeds } from '@zorlen/core/testing';
import { compileParameterManifest } from '@zorlen/parameters';
import { expect, test } from 'vitest';
import {
  declarationOf,
  manifestInputOf,
} from '../../../packages/parameters/src/fixtures/declarations.ts';
import { inferParameterManifest } from '../../../packages/plugins/middleware/src/unit-inference/infer-parameter-manifest.ts';
import type { FormField } from './form.ts';
import { ParameterState } from './state.ts';

const STEPS = 60;

const typed = ['25', '2.5 cm', '1/2 in', '90 deg', '-4', '1000', '', 'wide', '3 kg'];
const choices = { material: ['PLA', 'PETG'], isRound: [true, false], count: [1, 2, 7] };
const groupNames = ['default', 'small', 'large'];

async function openModel(kernel: string, notify: (message: string) => void) {
  const declaration = declarationOf(
    {
      width: { type: 'double', minimum: 1, maximum: 300 },
      tiltAngle: { type: 'double' },
      count: { type: 'int32', minimum: 1 },
      material: { type: 'string', enum: choices.material },
      isRound: { type: 'boolean' },
      label: { type: 'string' },
    },
    {
      defaults: {
        width: 20,
        tiltAngle: 30,
        count: 2,
        material: 'PLA',
        isRound: false,
        label: 'Lid',
      },
    },
  );
  const { source, ...input } = manifestInputOf(declaration);
  const manifest = await compileParameterManifest({ ...input, source: { ...source, id: kernel } });
  const state = new ParameterState({ preview() {}, keep: async () => undefined, notify });
  state.showManifest(await inferParameterManifest(manifest, { angleDefault: 'deg' }));
  return state;
}

test.each(trialSeeds(1, 2, 3, 4))(
  'each undo gives back what was there, in the group where it was changed (seed %d)',
  async (seed) => {
    const random = createRandom(seed);
    const pick = <Item>(items: readonly Item[]): Item => items[random(items.length)]!;
    const told: string[] = [];
    const state = await openModel(pick(['plovanite', 'zoo']), (message) => told.push(message));
    const fields = () => state.form.value as readonly FormField[];
    const shown = () => fields().map(({ value, input }) => [value, 'unit' in input && input.unit]);
    let undos: { readonly group: string; readonly before: unknown }[] = [];
    const change = async (edit: () => Promise<void>) => {
      const [group, before] = [state.activeGroup.value, shown()];
      await edit();
      if (state.drafts.value.size === 0) undos.push({ group, before });
      else expect(shown()).toEqual(before);
    };

    const steps = {
      types: () => change(() => state.submit(pick(fields()), pick(typed))),
      async chooses() {
        const name = pick(['material', 'isRound', 'count'] as const);
        const field = fields().find(({ pointer }) => pointer === `/${name}`)!;
        await change(() => state.choose(field, pick<string | boolean | number>(choices[name])));
      },
      async choosesUnit() {
        const field = pick(fields().filter(({ input }) => 'units' in input && input.units));
        const { input } = field as { input: Extract<FormField['input'], { kind: 'number' }> };
        const unit = pick(input.units!);
        const isShownOnly = state.showsLengthsIn(input.units!);
        if (isShownOnly || unit === input.unit) await state.chooseUnit(field, unit);
        else await change(() => state.chooseUnit(field, unit));
      },
      async followsModel() {
        const changed = fields().filter(({ modelValue }) => modelValue !== undefined);
        if (changed.length === 0) return;
        const { pointer, modelValue } = pick(changed);
        const field = () => fields().find((other) => other.pointer === pointer)!;
        await change(() => state.followModel(field()));
        expect(field()).toMatchObject({ value: modelValue, modelValue: undefined });
      },
      resets: () => change(() => state.reset()),
      beginsToType: async () => state.type(pick(fields()), 'x'),
      selectsGroup: () => state.selectGroup(pick(state.groups.value)),
      async createsGroup() {
        const [name, before] = [pick(groupNames), shown()];
        if (state.groups.value.includes(name)) return;
        await state.createGroup(name);
        expect([state.activeGroup.value, shown()]).toEqual([name, before]);
      },
      async renamesGroup() {
        const [name, group] = [pick(groupNames), state.activeGroup.value];
        if (state.groups.value.includes(name)) return;
        await state.renameGroup(name);
        undos = undos.map((undo) => (undo.group === group ? { ...undo, group: name } : undo));
      },
      async deletesGroup() {
        const { value: group } = state.activeGroup;
        if (state.groups.value.length === 1) return;
        await state.deleteGroup();
        undos = undos.filter((undo) => undo.group !== group);
      },
      async undoes() {
        const before = shown();
        const isTyping = state.drafts.value.size > 0;
        await state.undo();
        const undone = isTyping ? undefined : undos.pop();
        if (undone) await state.selectGroup(undone.group);
        expect(shown()).toEqual(undone?.before ?? before);
      },
    } satisfies Record<string, () => Promise<void>>;
    const names = Object.keys(steps) as (keyof typeof steps)[];
    const done: string[] = [];
    try {
      for (let step = 0; step < STEPS; step += 1) {
        const name = pick([...names, 'types', 'chooses', 'undoes', 'undoes'] as const);
        done.push(name);
        await steps[name]();
        expect(told).toEqual([]);
      }
    } catch (error) {
      throw new Error(`After ${done.slice(-8).join(', ')}`, { cause: error });
    }
  },
);

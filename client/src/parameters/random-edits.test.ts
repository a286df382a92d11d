/*
 * Drives a ParameterState through long random series of edits and checks it after each one.
 * SavedModel plays the service: it plans each operation against its own snapshot after a delay, so
 * that new edits fall among saves that are still under way. One test notes what was shown before
 * each accepted edit and expects undo to bring exactly that back; the other notes for which group
 * a text was typed. A single seeded source makes the random choices, also which saves fail, so a
 * failing seed can be run again with the same steps.
 */
import { createRandom, trialSeeds } from '@zorlen/core/testing';
import { compileParameterManifest, type ParameterOperation } from '@zorlen/parameters';
import type { ParameterManifest } from '@zorlen/types';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { planParameterChange } from '../../../packages/parameters/src/changes/plan.ts';
import { resolveParameterSnapshot } from '../../../packages/parameters/src/changes/snapshot.ts';
import {
  declarationOf,
  manifestInputOf,
} from '../../../packages/parameters/src/fixtures/declarations.ts';
import { inferParameterManifest } from '../../../packages/plugins/middleware/src/unit-inference/infer-parameter-manifest.ts';
import type { FormField } from './form.ts';
import { ParameterState } from './state.ts';

const STEPS = 60;

/**
 * Any of these can go to a field of any kind: “wide” suits the label but is no number, and “1000”
 * is above the maximum of 300 that the width has.
 */
const typed = ['25', '2.5 cm', '1/2 in', '90 deg', '-4', '1000', '', 'wide', '3 kg'];
const choices = { material: ['PLA', 'PETG'], isRound: [true, false], count: [1, 2, 7] };
const groupNames = ['default', 'small', 'large'];

/**
 * A step is followed by a wait of up to twice this time, so some saves end before the next step
 * and others overlap with it.
 */
const SAVE_MILLISECONDS = 100;

// Only setTimeout is faked, as that is what a save waits for in #keep.
beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout'] }));
afterEach(() => void vi.useRealTimers());

/**
 * The async form also lets promises go on between timers; without it the part of #keep after its
 * wait wouldn't run in time.
 */
const passTime = (milliseconds: number) => vi.advanceTimersByTimeAsync(milliseconds);

/** A model whose values are saved as by the service: in order, after a while, and now and then not at all. */
class SavedModel {
  readonly told: string[] = [];
  readonly state: ParameterState;
  /** What the service was asked for last. */
  latest: ParameterOperation | undefined;
  #saved;
  /**
   * Counts the saves that have begun and not ended. The record is shown only at zero, since an
   * earlier one would lack the changes still on their way.
   */
  #waiting = 0;
  readonly #fails: () => boolean;

  constructor(manifest: ParameterManifest, fails = () => false) {
    const target = { authority: 'disk', root: '/parts', entry: 'lid.ts' };
    this.#saved = resolveParameterSnapshot({ target, manifest, bytes: null, path: 'lid.json' });
    this.#fails = fails;
    this.state = new ParameterState({
      preview() {},
      keep: (operation) => this.#keep(operation),
      notify: (message) => {
        this.told.push(message);
        return () => {};
      },
    });
    this.state.showManifest(manifest);
  }

  /** Makes a change for somebody else, such as an agent. */
  change(operation: ParameterOperation): void {
    // This takes effect at once, even before saves that began earlier. If some are waiting, the
    // last of them shows the record, with this change in it.
    this.#save(operation);
    if (this.#waiting === 0) this.state.showRecord(this.#saved.entry);
  }

  async #keep(operation: ParameterOperation): Promise<string | undefined> {
    // Set before the wait, so that a test can see right after an edit whether it has asked for
    // anything.
    this.latest = operation;
    this.#waiting += 1;
    await new Promise((resolve) => setTimeout(resolve, SAVE_MILLISECONDS));
    // All saves wait equally long and so end in the order in which they began: of two begun at 0
    // and 60 ms, the first is applied at 100 and the second at 160, when the record is shown. A
    // failed one leaves the snapshot as it was.
    const problem = this.#fails() ? 'The disk is full.' : this.#save(operation);
    this.#waiting -= 1;
    if (this.#waiting === 0) this.state.showRecord(this.#saved.entry);
    return problem;
  }

  #save(operation: ParameterOperation): string | undefined {
    const plan = planParameterChange({
      current: this.#saved,
      request: { requestId: 'any', operation },
    });
    if (plan.status === 'rejected') return plan.message;
    // Each plan starts from the result of the one before. With any status but “prepared” the
    // snapshot stays, and only “rejected” is reported as a problem.
    if (plan.status === 'prepared') this.#saved = plan.proposed;
    return undefined;
  }
}

async function manifestFor(kernel: string): Promise<ParameterManifest> {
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
  // The source is taken apart so that only its id, the kernel, is replaced.
  const { source, ...input } = manifestInputOf(declaration);
  const manifest = await compileParameterManifest({ ...input, source: { ...source, id: kernel } });
  return inferParameterManifest(manifest, { angleDefault: 'deg' });
}

/**
 * The cast holds because these parameters are all single values; a list or an object would give a
 * section with entries.
 */
const fieldsOf = (state: ParameterState) => state.form.value as readonly FormField[];

test.each(trialSeeds(1, 2, 3, 4))(
  'each undo gives back what was there, and what is typed while changes are saved stays (seed %d)',
  async (seed) => {
    const random = createRandom(seed);
    const pick = <Item>(items: readonly Item[]): Item => items[random(items.length)]!;
    const { state, told } = new SavedModel(await manifestFor(pick(['plovanite', 'zoo'])));
    const fields = () => fieldsOf(state);
    // What undo has to restore: values and their units. A unit that is only used for showing,
    // inputUnit, is left out, so choosing one doesn't count as a change.
    const shown = () => fields().map(({ value, input }) => [value, 'unit' in input && input.unit]);
    const isTyping = () => state.drafts.value.values().some(({ isLeft }) => !isLeft);
    let undos: { readonly group: string; readonly before: unknown }[] = [];
    // The edit isn't awaited: its result has to be visible before it is saved. If a text is still
    // being typed afterwards, the edit was refused and nothing may have changed. An accepted edit
    // counts as one undo even if it sets the value that was there.
    const change = (edit: () => Promise<void>) => {
      const [group, before] = [state.activeGroup.value, shown()];
      void edit();
      if (!isTyping()) undos.push({ group, before });
      else expect(shown()).toEqual(before);
    };

    const steps = {
      types: () => change(() => state.submit(pick(fields()), pick(typed))),
      chooses() {
        const name = pick(['material', 'isRound', 'count'] as const);
        const field = fields().find(({ pointer }) => pointer === `/${name}`)!;
        change(() => state.choose(field, pick<string | boolean | number>(choices[name])));
      },
      choosesUnit() {
        const field = pick(fields().filter(({ input }) => 'units' in input && input.units));
        const { input } = field as { input: Extract<FormField['input'], { kind: 'number' }> };
        const unit = pick(input.units!);
        const isShownOnly = state.showsLengthsIn(input.units!);
        // Neither a unit just for showing nor the one already in use makes a step that undo could
        // take back.
        if (isShownOnly || unit === input.unit) void state.chooseUnit(field, unit);
        else change(() => state.chooseUnit(field, unit));
      },
      followsModel() {
        const changed = fields().filter(({ modelValue }) => modelValue !== undefined);
        if (changed.length === 0) return;
        const { pointer, modelValue } = pick(changed);
        // Looked up again by its pointer, as the form has new fields after the change.
        const field = () => fields().find((other) => other.pointer === pointer)!;
        change(() => state.followModel(field()));
        expect(field()).toMatchObject({ value: modelValue, modelValue: undefined });
      },
      resets: () => change(() => state.reset()),
      beginsToType: () => state.type(pick(fields()), 'x'),
      selectsGroup: () => void state.selectGroup(pick(state.groups.value)),
      createsGroup() {
        const [name, before] = [pick(groupNames), shown()];
        if (state.groups.value.includes(name)) return;
        void state.createGroup(name);
        expect([state.activeGroup.value, shown()]).toEqual([name, before]);
      },
      renamesGroup() {
        const [name, group] = [pick(groupNames), pick(state.groups.value)];
        if (state.groups.value.includes(name)) return;
        void state.renameGroup(group, name);
        // Undo steps belong to a group and go with it to its new name.
        undos = undos.map((undo) => (undo.group === group ? { ...undo, group: name } : undo));
      },
      deletesGroup() {
        const group = pick(state.groups.value);
        if (state.groups.value.length === 1) return;
        void state.deleteGroup(group);
        // A later group with the same name must not inherit the steps of the deleted one.
        undos = undos.filter((undo) => undo.group !== group);
      },
      undoes() {
        const before = shown();
        const wasTyping = isTyping();
        void state.undo();
        // Only the latest step of the active group is taken back: with steps for default, small,
        // default and “small” active, it is the second. While somebody types, undo uses up no step
        // and the values stay.
        const last = undos.findLastIndex(({ group }) => group === state.activeGroup.value);
        const [undone] = wasTyping || last === -1 ? [] : undos.splice(last, 1);
        expect(shown()).toEqual(undone?.before ?? before);
      },
    } satisfies Record<string, () => void>;
    const names = Object.keys(steps) as (keyof typeof steps)[];
    const done: string[] = [];
    try {
      for (let step = 0; step < STEPS; step += 1) {
        // Names that are repeated come up more often, so “undoes” has three chances in fifteen.
        const name = pick([...names, 'types', 'chooses', 'undoes', 'undoes'] as const);
        done.push(name);
        steps[name]();
        // Saves that end during the wait must alter neither the drafts nor what is shown.
        const [{ value: drafts }, before] = [state.drafts, shown()];
        await passTime(random(2 * SAVE_MILLISECONDS));
        expect([state.drafts.value, shown()]).toEqual([drafts, before]);
        expect(told).toEqual([]);
      }
    } catch (error) {
      throw new Error(`After ${done.slice(-8).join(', ')}`, { cause: error });
    }
  },
);

test.each(trialSeeds(1, 2, 4, 10))(
  'what is typed for one group never lands in another, though saves fail and others choose groups (seed %d)',
  async (seed) => {
    const random = createRandom(seed);
    const pick = <Item>(items: readonly Item[]): Item => items[random(items.length)]!;
    // About one save in five fails.
    const model = new SavedModel(await manifestFor('plovanite'), () => random(5) === 0);
    const { state, told } = model;
    let typing: { readonly field: FormField; readonly group: string } | undefined;
    const steps = {
      beginsToType() {
        const fields = fieldsOf(state).filter(({ value }) => typeof value === 'number');
        typing = { field: pick(fields), group: state.activeGroup.value };
        state.type(typing.field, '7');
      },
      pressesEnter() {
        if (!typing) return;
        const { field, group } = typing;
        // The same object afterwards means that nothing was asked for. That is expected when the
        // group has changed since the typing began, even though the old field is submitted.
        const former = model.latest;
        void state.submit(field, '7');
        if (group === state.activeGroup.value) {
          expect(model.latest).toMatchObject({ group, pointer: field.pointer });
        } else expect(model.latest).toBe(former);
      },
      selectsGroup: () => void state.selectGroup(pick(state.groups.value)),
      createsGroup() {
        const name = pick(groupNames);
        if (!state.groups.value.includes(name)) void state.createGroup(name);
      },
      deletesGroup: () => void state.deleteGroup(pick(state.groups.value)),
      letsOthersChoose: () =>
        model.change({ kind: 'select-group', group: pick(state.groups.value) }),
    } satisfies Record<string, () => void>;
    const names = Object.keys(steps) as (keyof typeof steps)[];
    for (let step = 0; step < 4 * STEPS; step += 1) {
      steps[pick([...names, 'beginsToType', 'pressesEnter'] as const)]();
      await passTime(random(2 * SAVE_MILLISECONDS));
    }
    // Failed saves may well be told here; what must not occur is a change sent to a group that is
    // gone.
    expect(told.filter((message) => message.includes('does not exist'))).toEqual([]);
  },
);

/*
 * Runs an `OpenModel` against a fake builder and fake saved values, to check how saving, exporting
 * and reading the record interleave. Each test passes in the fakes it needs, then drives the model
 * through its parameters or through the `read` callback that `follow` receives. Notices are shared
 * state, so the last test clears them between its steps.
 */
import { setImmediate } from 'node:timers/promises';
import { compileParameterManifest } from '@zorlen/parameters';
import type { ParameterRecord } from '@zorlen/types';
import { expect, test } from 'vitest';
import {
  declarationOf,
  manifestInputOf,
} from '../../../packages/parameters/src/fixtures/declarations.ts';
import { closeNotice, notice, showNotice } from '../notice/state.ts';
import type { FormField } from '../parameters/form.ts';
import type { ModelBuilder } from './model-builder.ts';
import { OpenModel, type SavedValues } from './open-model.ts';

/** A model with a hole, and the field that shows it. */
async function openRing(saved: Partial<SavedValues>, builder: object = {}) {
  const model = new OpenModel(
    'ring.js',
    { source: { path: 'ring.js' } },
    { open() {}, use() {}, useSaved() {}, rest() {}, ...builder } as unknown as ModelBuilder,
    {
      isSaving: false,
      isRestoring: () => false,
      follow() {},
      followFormer() {},
      changedParts: { close() {} },
      ...saved,
    } as unknown as SavedValues,
  );
  // The form has no fields before a manifest is shown. The hole starts at 28, so a 30 later on can
  // only come from a record.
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
        // Saving ends a turn of the event loop later, so an export that didn't wait would be the
        // first in `steps`.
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
    // Readings stay open until the test answers them, which lets an old one settle after a change.
    const answers: (() => void)[] = [];
    const { model, hole } = await openRing({
      follow(read) {
        readAgain = read;
        void read();
        return () => {};
      },
      read() {
        const { promise, resolve } = Promise.withResolvers<ParameterRecord>();
        // Keeps the record as it was when asked for, so a late answer still carries the old
        // values.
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

    // This reading gets 30, as the change isn't saved yet.
    void readAgain(); // something else has touched the file
    void model.parameters.choose(hole(), 34);
    await setImmediate();
    // One reading is from the touched file, the other follows the saving, whether that worked or
    // not.
    expect(answers).toHaveLength(2);
    // The older answer says 30 but is dropped, since a newer reading has begun; the chosen 34
    // stays.
    expect(await nextAnswer()).toBe(34);
    expect(await nextAnswer()).toBe(inTheEnd);
  },
);

test('the person hears of it when others choose a group of values, and gets back to their own', async () => {
  const all = ['German', 'British', 'Swiss'];
  const recordOf = (activeGroup: string, names = all): ParameterRecord => ({
    activeGroup,
    groups: Object.fromEntries(names.map((name) => [name, { values: {} }])),
  });
  let record: ParameterRecord | undefined = recordOf('German');
  let problem: string | undefined;
  let isRestoring = false;
  let readAgain = async () => {};
  const { model, hole } = await openRing({
    isRestoring: () => isRestoring,
    follow(read) {
      readAgain = read;
      return () => {};
    },
    read: async () => record,
    async save({ kind, group }) {
      // A failed saving leaves the record as it was, so the next reading brings the former group
      // back.
      if (kind === 'select-group' && !problem) record = recordOf(group);
      return problem;
    },
    takeFrom: async () => void (record = recordOf('Swiss')),
  });
  const told = () =>
    notice.value && [notice.value.message, ...notice.value.actions.map(({ title }) => title)];
  const afterOthers = async (next: ParameterRecord | undefined) => {
    record = next;
    await readAgain();
    return told();
  };
  const choice = (group: string) => [`ring.js has the values “${group}” now.`, 'Back to “German”'];

  expect(await afterOthers(record)).toBeUndefined(); // the first reading
  expect(await afterOthers(recordOf('British'))).toEqual(choice('British'));
  // The way back still leads to German, the person's own choice, and not to British, which others
  // chose in between.
  expect(await afterOthers(recordOf('Swiss'))).toEqual(choice('Swiss'));
  expect(await afterOthers(recordOf('German'))).toBeUndefined();

  // The typed text is still pending when the other group arrives, so one notice tells of both.
  model.parameters.type(hole(), '52');
  expect(await afterOthers(recordOf('British'))).toEqual([
    '“52” wasn’t taken, as the values “British” are in force now.',
    'Back to “German”',
  ]);
  notice.value!.actions[0]!.run();
  await setImmediate();
  expect([record, told()]).toEqual([recordOf('German'), undefined]);

  problem = 'The disk is full.';
  await model.parameters.selectGroup('Swiss');
  expect(told()).toEqual([`The parameters weren’t changed. ${problem}`]);
  closeNotice();
  // An unreadable record also makes the next one count as a first reading, so German isn't told
  // of.
  expect(await afterOthers(undefined)).toBeUndefined(); // it can't be read
  expect(await afterOthers(recordOf('German'))).toBeUndefined();
  // German is missing from this record, so there is no group to go back to.
  expect(await afterOthers(recordOf('British', ['British', 'Swiss']))).toBeUndefined();

  // `takeValuesOf` does nothing unless this path matches. The Swiss values it brings are the
  // person's own doing.
  model.formerPath.value = 'hoop.js';
  await model.takeValuesOf('hoop.js');
  expect(await afterOthers(record)).toBeUndefined();

  showNotice('The files are as at that point.');
  expect(await afterOthers(recordOf('German'))).toEqual(['The files are as at that point.']);
  closeNotice();
  expect(await afterOthers(recordOf('British'))).toHaveLength(2);
  isRestoring = true;
  // Restoring withdraws the open notice, but the record still counts as read, so the next change
  // is told again.
  expect(await afterOthers(recordOf('Swiss'))).toBeUndefined(); // of the branch that the person turns to
  isRestoring = false;
  expect(await afterOthers(recordOf('British'))).toHaveLength(2);
  model.close();
  expect(told()).toBeUndefined();
});

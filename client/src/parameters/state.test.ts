/*
 * Checks how ParameterState reads typed values, units, saved records and new manifests, and what
 * it then shows. A test typically hands it a manifest, makes edits and looks at the form for
 * accepted values and at the drafts for refused texts with their problems. The keep function plays
 * the service: undefined means saved, a text says why not. Records passed to showRecord play what
 * was saved earlier or by others. Forms are replaced as values change, so most tests fetch their
 * fields anew through small functions.
 */
import type { JsonObject } from '@zorlen/core';
import { createRandom, trialSeeds } from '@zorlen/core/testing';
import { compileParameterManifest, type ParameterOperation } from '@zorlen/parameters';
import { expect, test, vi } from 'vitest';
import {
  declarationOf,
  manifestInputOf,
} from '../../../packages/parameters/src/fixtures/declarations.ts';
import { inferParameterManifest } from '../../../packages/plugins/middleware/src/unit-inference/infer-parameter-manifest.ts';
import type { FormField, FormSection } from './form.ts';
import { keptInputUnits, moveInputUnits, type InputUnits } from './input-units.ts';
import { ModelValues } from './model-values.ts';
import { ParameterState } from './state.ts';

/**
 * Passed as notify, it turns a message that the test doesn't expect into an error.
 */
const fail = (message: string) => {
  throw new Error(message);
};

interface Kept {
  readonly kernel?: string;
  /**
   * Resolves to the reason why a change couldn't be saved, or to undefined once it is.
   */
  readonly keep?: () => Promise<string | undefined>;
  readonly inputUnits?: InputUnits;
}

/**
 * The units of the fields come from inferParameterManifest, which goes by what the properties and
 * defaults say; angles without a hint are taken as degrees. The kernel matters too, as it decides
 * whether a length can have a unit of its own.
 */
async function manifestOf(properties: JsonObject, defaults: JsonObject, kernel = 'plovanite') {
  const { source, ...input } = manifestInputOf(declarationOf(properties, { defaults }));
  const manifest = await compileParameterManifest({ ...input, source: { ...source, id: kernel } });
  return inferParameterManifest(manifest, { angleDefault: 'deg' });
}

/** The state of a model with one parameter, and what is said of the values that it is given. */
async function openField(
  schema: object,
  value: number,
  { kernel, keep = async () => undefined, inputUnits }: Kept = {},
) {
  const state = new ParameterState({ preview() {}, keep, notify: fail, inputUnits });
  // The schema comes last, so that it can replace the type, as { type: 'integer' } does.
  const properties = { width: { type: 'double', ...schema } };
  state.showManifest(await manifestOf(properties, { width: value }, kernel));
  const field = () => state.form.value[0] as FormField;
  // Gives the problem if the edit was refused and otherwise the value now in force, so one
  // comparison covers both outcomes.
  const after = async (edit: Promise<void>) => {
    await edit;
    return state.drafts.value.get('/width')?.problem ?? field().value;
  };
  return { state, field, after };
}

/** As models write numbers, and browsers count the places of a slider. */
const written = (value: number) => Number(value.toFixed(9));

test.each(trialSeeds(1, 2, 3))(
  'a model takes every place of its sliders (seed %d)',
  async (seed) => {
    const random = createRandom(seed);
    for (let trial = 0; trial < 20; trial += 1) {
      const multipleOf = [0.05, 0.1, 0.25, 0.3, 0.5, 1, 2, 5][random(8)]!;
      // Rounded because products of such steps aren't exact: 3 * 0.1 is 0.30000000000000004, and
      // written makes it 0.3.
      const value = written((random(200) - 100) * multipleOf);
      // The limits are tenths and needn't be multiples of the step, so a slider that simply began
      // at the minimum could offer places that the model refuses.
      const minimum = written(value - random(300) / 10);
      // The added 0.1 keeps the range from being empty when both random parts are 0.
      const maximum = written(value + 0.1 + random(300) / 10);
      const { state, field, after } = await openField({ minimum, maximum, multipleOf }, value);
      const { input } = field();
      const { min, max, step } = (input as Extract<typeof input, { kind: 'number' }>).slider!;
      // Each place is multiplied out from the minimum rather than added up, so errors don't grow
      // along the slider; 1e-9 keeps the last place from being lost to rounding.
      for (let place = 0; min + place * step <= max + 1e-9; place += 1) {
        const chosen = written(min + place * step);
        expect(await after(state.choose(field(), chosen)), `${min}:${step}:${max}`).toBe(chosen);
      }
    }
  },
);

test.each<[string, number, number, number, number, example?: number]>([
  ['teeth', 17, 8, 24, 1],
  ['wall', 2, 1, 10, 0.1],
  ['bend', 2.5, 1, 10, 0.1],
  ['opacity', 1, 0, 1, 0.01],
  ['ratio', 1, 0, 5, 0.1, 0.5],
])(
  'the slider of %s = %d from %d to %d moves by %d',
  async (name, value, minimum, maximum, step, example = value) => {
    // No multipleOf is given, so the step has to be found from the rest. That the value is whole
    // doesn't settle it: 17 teeth from 8 to 24 move by 1, but a wall of 2 from 1 to 10 by 0.1. The
    // ratio shows that an example of 0.5 calls for tenths as well.
    const state = new ParameterState({ preview() {}, keep: async () => undefined, notify: fail });
    const schema = { type: 'double', default: value, minimum, maximum, examples: [example] };
    state.showManifest(await manifestOf({ [name]: schema }, { [name]: value }));
    const { input } = state.form.value[0] as FormField;
    expect(input).toMatchObject({ slider: { step } });
  },
);

test('a length in another unit goes to the nearest value that the model takes', async () => {
  const { state, field, after } = await openField(
    { minimum: 20, maximum: 300, multipleOf: 1 },
    120,
  );
  // 6 in are 152.4 mm, which go to the nearest multiple of 1. The same length typed in mm or cm is
  // refused below, since there the decimals were meant as typed.
  expect(await after(state.submit(field(), '6 in'))).toBe(152);
  expect(await after(state.submit(field(), '152.4'))).toBe('152.4 is not a multiple of 1.');
  expect(await after(state.submit(field(), '15.24 cm'))).toBe('152.4 is not a multiple of 1.');
  expect(await after(state.submit(field(), '11.3 cm'))).toBe(113);
  // Rounding comes before the limits: 1 ft is 304.8 mm, becomes 305 and is then refused. It isn't
  // pulled back to 300.
  expect(await after(state.submit(field(), '1 ft'))).toBe('305 is above the maximum 300.');

  // A whole-number type acts like a multiple of 1: inches are rounded, decimals in mm are refused.
  const whole = await openField({ type: 'integer' }, 120);
  expect(await whole.after(whole.state.submit(whole.field(), '6 in'))).toBe(152);
  const refused = await whole.after(whole.state.submit(whole.field(), '152.4'));
  expect(refused).toBe('This has to be a whole number.');
});

test('a number whose name says that it isn’t in millimetres takes no unit', async () => {
  const state = new ParameterState({ preview() {}, keep: async () => undefined, notify: fail });
  const number = { type: 'double' };
  const list = { type: 'array', items: number };
  // The names ending in Cm and _in state a unit. The “In” within holeInLid doesn't, so that one is
  // a length in mm, as are the sizes.
  const defaults = { depthCm: 24, wall_in: 0.2, shelvesCm: [5, 6], holeInLid: 7, sizes: [8] };
  const lists = { shelvesCm: list, sizes: list };
  const properties = { depthCm: number, wall_in: number, holeInLid: number, ...lists };
  state.showManifest(await manifestOf(properties, defaults));
  const fields = () =>
    state.form.value.flatMap((entry) =>
      'entries' in entry ? entry.entries : entry,
    ) as FormField[];
  const submitted: unknown[] = [];
  // The loop goes over the fields of the first form, while the value is read from the current one
  // at the same index.
  for (const [index, field] of fields().entries()) {
    await state.submit(field, '3 cm');
    submitted.push(state.drafts.value.get(field.pointer)?.problem ?? fields()[index]!.value);
  }
  const refused = 'Only the number, please.';
  // In order: depthCm, wall_in, holeInLid, two shelves, one size. Where mm are assumed, 3 cm
  // become 30.
  expect(submitted).toEqual([refused, refused, 30, refused, refused, 30]);
  // A bare number is still taken, and stays in the unit of the model.
  await state.submit(fields()[0]!, '25');
  expect(fields()[0]!.value).toBe(25);
});

test.each([
  [{ title: 'Width (cm)' }, 'Only the number, please.'],
  [{ description: 'From the left, in inches' }, 'Only the number, please, in inches.'],
  [{ description: 'in cm', minimum: 10, maximum: 60 }, 'Only the number, please.'],
])(
  'a length whose model says that it isn’t in millimetres takes no unit: %o',
  async (schema, refusal) => {
    const { state, field, after } = await openField(schema, 40);
    // With no units to choose from either, nobody can convert a value that the model doesn't count
    // in mm.
    expect(field().input).toMatchObject({ unit: undefined, units: undefined });
    expect(await after(state.submit(field(), '25 cm'))).toBe(refusal);
    expect(await after(state.submit(field(), '25'))).toBe(25);
  },
);

test.each(['For a screw of 1/4 inch', 'In the middle', 'In mm, 25.4 of them in inches'])(
  'other words leave a length in millimetres: %s',
  async (description) => {
    // Each text has a word that could pass for the unit of the length, but none says that the
    // value itself is in it. So 2.5 cm still become 25.
    const { state, field, after } = await openField({ description }, 40);
    expect(await after(state.submit(field(), '2.5 cm'))).toBe(25);
  },
);

test('where a parameter chooses the unit of all lengths, the fields follow it', async () => {
  const state = new ParameterState({ preview() {}, keep: async () => undefined, notify: fail });
  // The first parameter is a plain text named unit; its value decides what the width means, while
  // the tilt is an angle and keeps its degrees.
  const properties = {
    unit: { type: 'string' },
    width: { type: 'double' },
    tilt: { type: 'double' },
  };
  state.showManifest(await manifestOf(properties, { unit: 'mm', width: 40, tilt: 5 }));
  const fields = () => state.form.value as FormField[];
  // The first field is no number and so gives false, as opposed to undefined for a number without
  // a unit.
  const shown = () =>
    fields().map(({ input, description }) => [input.kind === 'number' && input.unit, description]);
  expect(shown()).toEqual([
    [false, undefined],
    ['mm', undefined],
    ['deg', undefined],
  ]);
  // From here on the width counts in inches. It loses the unit mm, and with it the conversion of
  // others, and its description says so instead.
  await state.submit(fields()[0]!, 'inch');
  expect(shown()).toEqual([
    [false, undefined],
    [undefined, 'In inches'],
    ['deg', undefined],
  ]);
  await state.submit(fields()[1]!, '10 cm');
  expect(state.drafts.value.get('/width')?.problem).toBe('Only the number, please, in inches.');
});

test('to choose a unit beside a length changes how it is shown, unless the language has other units', async () => {
  const lengths = { minimum: 20, maximum: 300 };
  const { state, field, after } = await openField(lengths, 120);
  // Only the way of showing changes: the model keeps its 120 mm, and inputUnit tells in what the
  // field is read.
  expect(await after(state.chooseUnit(field(), '[in_i]'))).toBe(120);
  expect(field().input).toMatchObject({ unit: 'mm', inputUnit: '[in_i]' });
  // A bare number now counts in the unit shown, so 6 is 152.4 mm.
  expect(await after(state.submit(field(), '6'))).toBeCloseTo(152.4);
  // The limit is given in mm, so the refusal names the converted value, 0.5 in being 12.7 mm.
  expect(await after(state.submit(field(), '0.5'))).toBe('In mm: 12.7 is below the minimum 20.');

  // The list once claimed that the model itself has inches.
  const claimed = { values: {}, units: { '/width': '[in_i]' } };
  // A unit saved with a group counts as that of the value itself, until another is chosen.
  // Choosing cm then ends the claim: the length is in mm again and merely shown in cm, with its
  // 120 untouched.
  state.showRecord({ activeGroup: 'default', groups: { default: claimed } });
  expect(field().input).toMatchObject({ unit: '[in_i]' });
  expect(await after(state.chooseUnit(field(), 'cm'))).toBe(120);
  expect(field().input).toMatchObject({ unit: 'mm', inputUnit: 'cm' });

  const titled = await openField({ title: 'Width (cm)' }, 12);
  titled.state.showRecord({ activeGroup: 'default', groups: { default: claimed } });
  expect(titled.field().input).toMatchObject({ unit: '[in_i]' });
  // Here the title says cm, so without the claim no unit is left to show or to choose.
  expect(await titled.after(titled.state.chooseUnit(titled.field(), 'cm'))).toBe(12);
  expect(titled.field().input).toMatchObject({ unit: undefined, units: undefined });

  // With this kernel the unit belongs to the value: the number stays 120 but is now in inches, and
  // there is no separate unit for showing.
  const kcl = await openField(lengths, 120, { kernel: 'zoo' });
  expect(await kcl.after(kcl.state.chooseUnit(kcl.field(), '[in_i]'))).toBe(120);
  expect(kcl.field().input).toMatchObject({ unit: '[in_i]', inputUnit: undefined });
});

test('an angle that is a part of pi stays in radians, and takes degrees', async () => {
  const state = new ParameterState({ preview() {}, keep: async () => undefined, notify: fail });
  const angle = { type: 'double' };
  // The default of pi / 6 outweighs the general assumption of degrees; read as degrees, it would
  // be about half a degree.
  state.showManifest(await manifestOf({ angle }, { angle: Math.PI / 6 }));
  const field = () => state.form.value[0] as FormField;
  expect(field().input).toMatchObject({ unit: 'rad', units: undefined });
  // The sign makes it degrees, which are converted: 45° are pi / 4, about 0.785.
  await state.submit(field(), '45°');
  expect(field().value).toBeCloseTo(Math.PI / 4);

  // People once had to choose radians there.
  const claimed = { values: { angle: 2 }, units: { '/angle': 'rad' } };
  // The saved unit is the one that the field has anyway, so the value 2 is taken as it is and no
  // choice of units appears.
  state.showRecord({ activeGroup: 'default', groups: { default: claimed } });
  expect(field()).toMatchObject({ value: 2, input: { unit: 'rad', units: undefined } });
});

test('a refused value stays to be seen while others are changed, until its own field has another value', async () => {
  const state = new ParameterState({ preview() {}, keep: async () => undefined, notify: fail });
  const number = { type: 'double' };
  state.showManifest(await manifestOf({ width: number, depth: number }, { width: 47, depth: 30 }));
  const field = (index: number) => state.form.value[index] as FormField;
  const refused = () => state.drafts.value.get('/width')?.text;
  // A product is no number to this field, so the text remains as a draft with its problem.
  const refuse = () => state.submit(field(0), '51.7*1.1');
  await refuse();
  state.type(field(1), '3');
  await state.submit(field(1), '35');
  await state.choose(field(1), 40);
  expect([refused(), field(1).value]).toEqual(['51.7*1.1', 40]);
  // The latest step was made in the other field, so undo takes 40 back to 35 and leaves the
  // refused text alone.
  await state.undo();
  expect([refused(), field(1).value]).toEqual(['51.7*1.1', 35]);

  // A value accepted for the same field ends its draft.
  await state.submit(field(0), '57');
  expect([refused(), field(0).value]).toEqual([undefined, 57]);
  await refuse();
  // Right after a refusal, undo removes only the refused text. The 57 from before stays, as the
  // refused text never was a change.
  await state.undo();
  expect([refused(), field(0).value]).toEqual([undefined, 57]);

  await refuse();
  // A value that arrives from outside for this field ends the draft too.
  state.showRecord({ activeGroup: 'default', groups: { default: { values: { width: 60 } } } });
  expect(refused()).toBeUndefined();
});

test('a refused value is over once its model has the word again', async () => {
  const state = new ParameterState({ preview() {}, keep: async () => undefined, notify: fail });
  const sizes = { size: { type: 'array', items: { type: 'double' } } };
  state.showManifest(await manifestOf(sizes, { size: [10, 20] }));
  const section = () => state.form.value[0] as FormSection;
  // These two are kept from the first form and still serve after it is replaced.
  const [first, second] = section().entries as readonly FormField[];
  await state.submit(second!, '25');
  await state.submit(first!, '51.7*1.1');
  // Following the model for the whole list also ends the draft of the entry within it.
  await state.followModel(section());
  expect(state.drafts.value.size).toBe(0);

  await state.submit(first!, '51.7*1.1');
  // Only the second entry changes in the model, so the text refused for the first stays. It goes
  // below, when the model itself turns 10 into 57.
  state.showManifest(await manifestOf(sizes, { size: [10, 30] }));
  expect(state.drafts.value.size).toBe(1);
  state.showManifest(await manifestOf(sizes, { size: [57, 30] }));
  expect(state.drafts.value.size).toBe(0);
});

test('who types while an agent chooses other values hears that this text wasn’t taken, not an older one', async () => {
  const told: string[] = [];
  // The comma discards the new length from push, so that notify gives back a function, as the
  // state expects.
  const notify = (message: string) => (told.push(message), () => {});
  const state = new ParameterState({ preview() {}, keep: async () => undefined, notify });
  const number = { type: 'double' };
  state.showManifest(await manifestOf({ width: number, depth: number }, { width: 47, depth: 30 }));
  const [width, depth] = state.form.value as readonly FormField[];
  // This older refused text must not be the one reported when the group changes below.
  await state.submit(width!, '51.7*1.1');
  // Typed but not submitted: the change to “oak” comes while the text is still open, so it is
  // dropped with a message that quotes it.
  state.type(depth!, '35');
  state.showRecord({
    activeGroup: 'oak',
    groups: { default: { values: {} }, oak: { values: {} } },
  });
  expect(told).toEqual(['“35” wasn’t taken, as the values “oak” are in force now.']);
});

test('of two values that can’t be saved, the field goes on showing the later one', async () => {
  const { state, field } = await openField({}, 120, { keep: async () => 'The disk is full.' });
  // The second is submitted before the first save has failed. The failure of the first must not
  // bring its 5 back over the 6.
  await Promise.all([state.submit(field(), '5'), state.submit(field(), '6')]);
  const unsaved = { text: '6', problem: 'The disk is full.' };
  expect(state.drafts.value.get('/width')).toMatchObject(unsaved);
});

test('that a change has failed is told until another one is saved', async () => {
  let told = '';
  let problem: string | undefined = 'The disk is full.';
  const state = new ParameterState({
    preview() {},
    keep: async () => problem,
    // The returned function takes the message back; the state has to call it once a later change
    // is saved.
    notify(message) {
      told = message;
      return () => (told = '');
    },
  });
  state.showManifest(await manifestOf({ width: { type: 'double' } }, { width: 47 }));
  await state.reset();
  expect(told).toBe('The parameters weren’t changed. The disk is full.');
  // The keep function reads this variable at each call, so the next change succeeds.
  problem = undefined;
  await state.submit(state.form.value[0] as FormField, '50');
  expect(told).toBe('');
});

test('a group can be chosen before it is known what parameters the model has', async () => {
  const kept: unknown[] = [];
  // Collects all arguments: the operation and the values that come into force with it.
  const keep = async (...change: unknown[]) => void kept.push(change);
  const state = new ParameterState({ preview() {}, keep, notify: fail });
  const groups = { low: { values: {} }, tall: { values: { height: 110 } } };
  state.showRecord({ activeGroup: 'low', groups });
  // Not awaited yet, since the choice is completed only after the manifest below is known.
  const chosen = state.selectGroup('tall');
  expect(state.activeGroup.value).toBe('low'); // the model is still built with these, and exported under their name
  state.showManifest(await manifestOf({ height: { type: 'double' } }, { height: 45 }));
  await chosen;
  expect(state.activeGroup.value).toBe('tall');
  // Kept just once, and with the saved height of 110, not with the default of 45.
  expect(kept).toEqual([[{ kind: 'select-group', group: 'tall' }, { height: 110 }]]);
});

test('a new group begins with what is in force, though other saved values no longer fit the model', async () => {
  const state = new ParameterState({ preview() {}, keep: async () => undefined, notify: fail });
  // Exactly three entries are allowed, while the saved values below have four. They also hold a
  // depth above its maximum and a parameter that the model doesn't have.
  const sizes = { type: 'array', items: { type: 'double' }, minItems: 3, maxItems: 3 };
  const inside = { type: 'object', properties: { sizes }, additionalProperties: false };
  const properties = { width: { type: 'double' }, depth: { type: 'double', maximum: 60 }, inside };
  const defaults = { width: 42, depth: 28, inside: { sizes: [12, 8, 9] } };
  state.showManifest(await manifestOf(properties, defaults));
  const values = { width: 40, depth: 70, inside: { sizes: [10, 8, 9, 11], removed: 1 } };
  state.showRecord({ activeGroup: 'default', groups: { default: { values } } });
  // Had the unfit values been copied, the new group could be refused as a whole. It begins with
  // what is shown instead: the saved width of 40 still fits, but the depth of 70 is above 60 and
  // gives way to the default of 28.
  await state.createGroup('left');
  expect(state.activeGroup.value).toBe('left');
  const [width, depth] = state.form.value as FormField[];
  expect([width!.value, depth!.value]).toEqual([40, 28]);
});

test('a new group has what is saved in a unit that the kernel converts', async () => {
  const state = new ParameterState({ preview() {}, keep: async () => undefined, notify: fail });
  const bindings = { '/width': { unit: 'mm', sourceUnitCapability: 'lengths' } };
  const declaration = declarationOf(
    { width: { type: 'double', minimum: 10 } },
    { defaults: { width: 120 }, bindings },
  );
  // Compiled without the unit inference, so the unit comes from the binding alone.
  state.showManifest(await compileParameterManifest(manifestInputOf(declaration)));
  const inches = { '/width': '[in_i]' };
  // The 4 is only valid along with its unit: 4 in are 101.6 mm, but a bare 4 would be below the
  // minimum of 10. A new group that took the value without the unit would change the model or be
  // refused.
  const group = { values: { width: 4 }, units: inches, sourceUnits: inches };
  state.showRecord({ activeGroup: 'default', groups: { default: group } });
  await state.createGroup('left');
  const [width] = state.form.value as FormField[];
  expect(width).toMatchObject({ value: 4, input: { unit: '[in_i]' } });
});

test('the unit in which a length is seen stays with its file, over starts and another name', async () => {
  const storage = new Map<string, string>();
  // A map behind the two methods; a missing key gives null, as in a browser.
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => storage.get(key) ?? null,
    setItem: (key: string, value: string) => storage.set(key, value),
  });
  // Each call builds a new state, as a start of the program does; only what is in the storage
  // connects them.
  const openFile = (path: string, schema = {}) =>
    openField(schema, 120, { inputUnits: keptInputUnits('/parts', path) });
  const unitOf = async (...file: Parameters<typeof openFile>) => {
    const { input } = (await openFile(...file)).field();
    return 'inputUnit' in input ? input.inputUnit : undefined;
  };
  const { state, field } = await openFile('lid.scad');
  await state.chooseUnit(field(), '[in_i]');
  expect(await unitOf('lid.scad')).toBe('[in_i]');
  // The choice is kept by file, so another one in the same folder knows nothing of it.
  expect(await unitOf('box.scad')).toBeUndefined();
  expect(await unitOf('lid.scad', { unit: 'mm' })).toBeUndefined(); // the model says by now what it is
  // The choice moves rather than being copied: afterwards the old name has none.
  moveInputUnits('/parts', 'lid.scad', 'old/lid.scad');
  expect(await unitOf('lid.scad')).toBeUndefined();
  expect(await unitOf('old/lid.scad')).toBe('[in_i]');
});

test('a change in the text is found to be in vain while another value is set beside it', async () => {
  const { state, field, after } = await openField({}, 2);
  // Lives through all the changes below, as it has to compare each form with what it saw before.
  const modelValues = new ModelValues();
  // Plays an edit of the model's text. Without a width the parameter is missing altogether, as
  // while a line is being rewritten.
  const change = async (width?: number) => {
    const properties = width === undefined ? {} : { width: { type: 'double' } };
    state.showManifest(await manifestOf(properties, width === undefined ? {} : { width }));
    return modelValues.follow(state.form.value)?.caption;
  };
  expect(await change(2)).toBeUndefined();
  expect(await change(3)).toBeUndefined();
  await after(state.submit(field(), '8'));
  // The field is at 8 from now on, but the model still says 3, so there is nothing to report.
  expect(await change(3)).toBeUndefined();
  expect(await change()).toBeUndefined(); // half a line
  // The model went from 3 to 4 while the field stays at 8. The 3 has to be remembered across the
  // form without the parameter, or this change would go unnoticed. The same 4 isn't reported
  // twice.
  expect(await change(4)).toBe('Width');
  expect(await change(4)).toBeUndefined();
  // With its own value given up, the field follows the text again, so the 5 takes effect and needs
  // no word.
  await state.followModel(field());
  expect(await change(5)).toBeUndefined();
});

test('a value that was changed beside the model tells what the model says, which decides again when asked', async () => {
  const size = { type: 'array', items: { type: 'double' } };
  const lid = { type: 'object', properties: { wall: { type: 'double' }, size } };
  // Only the wall differs between these models; the list stays [1, 2].
  const modelWith = (wall: number) => manifestOf({ lid }, { lid: { wall, size: [1, 2] } });
  const kept: ParameterOperation[] = [];
  const keep = async (operation: ParameterOperation) => void kept.push(operation);
  const state = new ParameterState({ preview() {}, keep, notify: fail });
  state.showManifest(await modelWith(9));
  // Relies on the order of the properties: the wall first, then the list.
  const fields = () => {
    const [{ entries }] = state.form.value as [FormSection];
    const [wall, sizes] = entries as [FormField, FormSection];
    return { wall, sizes, second: sizes.entries[1] as FormField };
  };
  await state.submit(fields().wall, '12');
  await state.submit(fields().second, '7');
  state.showManifest(await modelWith(15));
  // The wall shows 12 and tells of the 15. The list differs only as a whole, so the section is
  // marked and its entry has no model value of its own.
  expect(fields()).toMatchObject({
    wall: { value: 12, modelValue: 15 },
    sizes: { isOtherList: true },
    second: { value: 7, modelValue: undefined }, // it would become another list without it
  });

  // Gives up the wall alone; the changed list remains among the saved values. The base that goes
  // with the operation is what was in force before it, hence still a wall of 12.
  await state.followModel(fields().wall);
  const changed = { lid: { size: [1, 7] } };
  expect(kept.at(-1)).toMatchObject({ values: changed, base: { lid: { wall: 12, size: [1, 7] } } });
  // Nothing covers the wall any more, so a new default of 16 shows at once.
  state.showManifest(await modelWith(16));
  expect(fields()).toMatchObject({
    wall: { value: 16, modelValue: undefined },
    second: { value: 7 },
  });
  // Undo brings the own value of 12 back although the model has moved on meanwhile, and the field
  // now tells of the 16.
  await state.undo();
  expect(fields().wall).toMatchObject({ value: 12, modelValue: 16 });
  // A list follows the model as a whole: the 7 gives way to the 2 that the model has in second
  // place.
  await state.followModel(fields().sizes);
  expect(fields()).toMatchObject({ second: { value: 2 }, sizes: { isOtherList: false } });
});

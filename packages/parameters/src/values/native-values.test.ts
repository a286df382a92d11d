/*
 * Checks how parameter values move between units: single values and constraints first, then whole
 * groups and input with units in its texts, and last whose word on a unit counts. The tests on
 * fields share one manifest, compiled once before they run, while the conversion tables pass small
 * hand-made bindings and need no manifest. Expected refusals are matched by code, by message or by
 * both.
 */
import type { JsonObject, JsonValue } from '@zorlen/core';
import type { ParameterBinding, ParameterGroup } from '@zorlen/types';
import { quantityKinds, quantityReferences } from '@zorlen/units';
import { expect, test } from 'vitest';
import { compileParameterManifest } from '../manifest.ts';
import { declarationOf, inferred, manifestInputOf } from '../fixtures/declarations.ts';
import {
  admitGroupClaims,
  resolveEffectiveParameterBinding,
  resolveEffectiveParameterProvenance,
} from './effective-binding.ts';
import {
  parameterRecordInputValues,
  producerNativeValues,
  resolveParameterInputValues,
} from './input-values.ts';
import {
  admittedNativeBinding,
  convertedConstraints,
  nativeUnitValue,
  schemaTypesAtPointer,
} from './native-values.ts';

/**
 * The fields differ in what they let a project do. The unit of /depth is only inferred, so a label
 * may replace it; /steps and /gap have a source unit capability, so their numbers may be stored in
 * another unit; /width has a unit but no such capability. The tree refers to itself, which lets
 * pointers go to any depth.
 */
const manifest = await compileParameterManifest(
  manifestInputOf(
    declarationOf(
      {
        width: { type: 'double', unit: 'mm' },
        depth: { type: 'double' },
        steps: { type: 'integer' },
        price: { type: 'decimal' },
        label: { type: 'string' },
        gap: { type: ['double', 'null'] },
        nothing: { type: 'null' },
        holes: {
          type: 'array',
          items: { type: 'object', properties: { depth: { type: 'double' } } },
        },
        tree: { type: { $ref: '#/definitions/Tree' } },
      },
      {
        root: {
          definitions: {
            Tree: {
              type: 'object',
              name: 'Tree',
              properties: {
                label: { type: 'string' },
                next: { type: [{ $ref: '#/definitions/Tree' }, 'null'] },
              },
            },
          },
        },
        bindings: {
          '/depth': { unit: 'mm', provenance: { unit: inferred } },
          '/steps': { unit: 'mm', sourceUnitCapability: 'lengths' },
          '/gap': { unit: 'mm', sourceUnitCapability: 'lengths' },
          '/holes/*/depth': { unit: 'mm' },
        },
      },
    ),
  ),
);

/**
 * Without a representation the result may be a fraction; the second binding also demands a safe
 * integer.
 */
const millimetres = { unit: 'mm' };
const wholeMillimetres = { unit: 'mm', representation: 'safe-integer' } as const;

// A unit in the text wins over the input unit, so '1 cm' gives 10 although mm is passed, while a
// bare '7' takes the cm that is passed and gives 70. Without an input unit the value comes back
// before it is parsed. Whole numbers are checked after conversion, which is why 2.5 cm passes as
// 25.
test.for<
  [
    binding: Partial<ParameterBinding>,
    value: JsonValue,
    unit: string | undefined,
    native: JsonValue,
  ]
>([
  [millimetres, '1 cm', 'mm', 10],
  [millimetres, '7', 'cm', 70],
  [millimetres, 1, 'cm', 10],
  [millimetres, 'as it is', undefined, 'as it is'],
  [wholeMillimetres, 2.5, 'cm', 25],
  [{ representation: 'decimal' }, '1.50', 'mm', '1.50'],
])('for %j, %j in %s is %j', ([binding, value, unit, native]) => {
  expect(nativeUnitValue(binding, value, unit)).toBe(native);
});

// The input unit is mm in each row, so a refusal comes from the binding or the value. '0.15 cm' is
// readable and has the right dimension, but gives 1.5 mm and fails the integer check at the end.
test.for<
  [binding: Partial<ParameterBinding>, value: JsonValue, code: string, message: string | RegExp]
>([
  [
    { representation: 'decimal' },
    1.5,
    'REPRESENTATION_UNSUPPORTED',
    'Decimal data must remain lexical text.',
  ],
  [{}, 1, 'SEMANTICS_UNRESOLVED', 'Unit-bearing input requires admitted native semantics.'],
  [
    millimetres,
    true,
    'REPRESENTATION_UNSUPPORTED',
    'Unit-bearing input requires a finite numeric value.',
  ],
  [
    wholeMillimetres,
    '0.15 cm',
    'REPRESENTATION_UNSUPPORTED',
    'The converted value does not preserve a safe integer.',
  ],
  [millimetres, '3 s', 'DIMENSION_MISMATCH', /dimension/],
  [millimetres, 'wide', 'UNIT_INVALID', /numeric/],
])('for %j, %j in mm is refused with %s', ([binding, value, code, message]) => {
  expect(() => nativeUnitValue(binding, value, 'mm')).toThrow(
    expect.objectContaining({ code, message: expect.stringMatching(message) }),
  );
});

// One item that can't be converted drops the whole list: 'x' takes the enum with it, since a
// shortened list would refuse values that the model allows. The pattern is text and goes too.
test('converts constraints, and steps without the origin of their scale', () => {
  const limits = { minimum: 0, maximum: 1, enum: [1, 'x'], pattern: 'a' };
  expect(convertedConstraints(millimetres, limits, 'cm', 'mm')).toEqual({
    minimum: 0,
    maximum: 10,
  });
  // The reference makes these values points on a scale with an origin, so limits shift by 273.15
  // while a step of 5 stays 5.
  const temperature = {
    unit: 'Cel',
    quantityKind: quantityKinds.temperature,
    space: 'point',
    reference: quantityReferences.thermodynamicAbsoluteZero,
  } as const;
  const warm = { minimum: 20, multipleOf: 5, enum: [20, 25] };
  expect(convertedConstraints(temperature, warm, 'Cel', 'K')).toEqual({
    minimum: 293.15,
    multipleOf: 5,
    enum: [293.15, 298.15],
  });
});

// A pointer without its leading slash finds no types instead of throwing. The binding for
// /holes/3/depth comes from the template with the asterisk, so no such item has to exist. A text
// without a binding is still a single value and gives undefined.
test('tells which places hold a single value', () => {
  expect(schemaTypesAtPointer(manifest, '/tree/next/next/next')).toEqual(['null', 'object']);
  expect(schemaTypesAtPointer(manifest, 'tree')).toEqual([]);
  expect(admittedNativeBinding(manifest, '/holes/3/depth')).toMatchObject({ unit: 'mm' });
  expect(admittedNativeBinding(manifest, '/tree/next/label')).toBeUndefined();
  // These are the root object, a list, an object that may be null, and a place that allows nothing
  // but null.
  for (const pointer of ['', '/holes', '/tree/next', '/nothing']) {
    expect(() => admittedNativeBinding(manifest, pointer)).toThrow(
      expect.objectContaining({ code: 'NON_SCALAR_FIELD' }),
    );
  }
  expect(() => admittedNativeBinding(manifest, '/height')).toThrow(
    'main.ts declares no parameter at /height. Use a pointer that get_parameters lists.',
  );
});

/**
 * By default the units are also the source units, so stored numbers are to be converted. With
 * false they are mere labels and the numbers stay.
 */
const group = (
  values: JsonObject,
  units: Record<string, string>,
  isSource = true,
): ParameterGroup => ({
  values,
  units,
  ...(isSource && { sourceUnits: units }),
});

// Both ways to the model's values must agree: through text, where 2.5 becomes '2.5 cm' and then
// 25, and straight from the stored group. Null passes through both without a unit.
test('gives a record’s values as input, and as the model takes them', () => {
  const stored = group({ steps: 2.5, gap: null, label: 'a' }, { '/steps': 'cm', '/gap': 'cm' });
  const input = parameterRecordInputValues({ activeGroup: 'a', groups: { a: stored } });
  expect(input).toEqual({ steps: '2.5 cm', gap: null, label: 'a' });
  const native = { steps: 25, gap: null, label: 'a' };
  expect(resolveParameterInputValues(manifest, input)).toEqual(native);
  expect(producerNativeValues(manifest, stored, stored.values)).toEqual(native);

  // Only numbers get a unit appended, so a stored text comes back as it was.
  const text = group({ steps: '2' }, { '/steps': 'cm' });
  expect(parameterRecordInputValues({ activeGroup: 'a', groups: { a: text } })).toEqual(
    text.values,
  );
  const labelled = group({ depth: 2 }, { '/depth': 'cm' }, false);
  expect(parameterRecordInputValues({ activeGroup: 'a', groups: { a: labelled } })).toEqual(
    labelled.values,
  );
});

// The item without a depth is skipped, and '3' names no unit, so it is read in the binding's mm.
test('reads texts with units wherever a template leads, and executes no decimal data', () => {
  const holes = [{ depth: '1 cm' }, {}, { depth: '3' }];
  expect(resolveParameterInputValues(manifest, { holes })).toEqual({
    holes: [{ depth: 10 }, {}, { depth: 3 }],
  });
  expect(() => resolveParameterInputValues(manifest, { price: '1.50' })).toThrow(
    'Decimal parameter data is preserved but cannot be executed exactly.',
  );
  // A number isn't read as text, so this one reaches the admission check unchanged and is refused
  // there.
  expect(() => resolveParameterInputValues(manifest, { label: 5 })).toThrow(/label/);
  // The message carries the pointer of the actual item, not the template's, so the user can find
  // the value.
  expect(() => resolveParameterInputValues(manifest, { holes: [{ depth: '1 kg' }] })).toThrow(
    expect.objectContaining({
      code: 'DIMENSION_MISMATCH',
      message: '/holes/0/depth: Units have incompatible dimensions.',
    }),
  );
});

// The binding of /width has a unit but no source unit capability, and that is checked before the
// stored value is looked at.
test('refuses numbers in a unit that the model no longer takes', () => {
  const stored = group({ width: 2 }, { '/width': 'cm' });
  expect(() => producerNativeValues(manifest, stored, stored.values)).toThrow(
    expect.objectContaining({ code: 'SOURCE_UNIT_REBIND_REQUIRED' }),
  );
});

// Each row claims cm for a field whose manifest unit is mm. A label gives way to a derived or
// declared unit but replaces an inferred one, and a source unit is in force even against a
// declared one. The last row shows that an item's pointer finds the provenance kept under its
// template.
test.for<[pointer: string, isSource: boolean, unit: string, origin: string, isAdmitted: boolean]>([
  ['/width', false, 'mm', 'derived', false],
  ['/depth', false, 'cm', 'project', true],
  ['/steps', false, 'mm', 'declared', false],
  ['/steps', true, 'cm', 'project', true],
  ['/holes/0/depth', false, 'mm', 'declared', false],
])(
  'where a project says that %s is in cm (source unit: %s), it is in %s',
  ([pointer, isSource, unit, origin, isAdmitted]) => {
    const claims = group({}, { [pointer]: 'cm' }, isSource);
    const binding = resolveEffectiveParameterBinding(manifest, pointer, claims)!;
    expect(binding.unit).toBe(unit);
    const provenance = resolveEffectiveParameterProvenance(
      manifest,
      pointer,
      binding,
      'unit',
      claims,
    );
    expect(provenance?.origin).toBe(origin);
    const admit = () => admitGroupClaims(manifest, claims);
    // An admitted claim is simply run: if it threw, the test would fail.
    if (isAdmitted) return admit();
    expect(admit).toThrow(
      expect.objectContaining({
        code: 'METADATA_CONFLICT',
        message: `Project unit for ${pointer} conflicts with the explicit parameter declaration.`,
        applicationState: 'known-not-applied',
      }),
    );
  },
);

// With no unit chosen by the group, the provenance from the binding's declaration comes back
// whole, not just its origin.
test('says on what grounds a unit was guessed', () => {
  const binding = resolveEffectiveParameterBinding(manifest, '/depth', { values: {} })!;
  const provenance = resolveEffectiveParameterProvenance(manifest, '/depth', binding, 'unit', {
    values: {},
  });
  expect(provenance).toEqual(inferred);
});

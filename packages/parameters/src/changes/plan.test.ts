/*
 * Runs parameter edits through planning and committing, against one compiled manifest and records
 * built in memory. Most rows give a record and an operation: the record is serialized, resolved
 * into a snapshot and planned, and the outcome is compared with an expected record or refusal. The
 * longer tests feed a proposed entry back in as the next record, and put a stub authority behind
 * the load and the commit. The last tables check the shape of operations and bases without
 * planning anything.
 */
import type { JsonObject, JsonValue } from '@zorlen/core';
import type { CheckedResult, ParameterRecord } from '@zorlen/types';
import { expect, test } from 'vitest';
import { compileParameterManifest } from '../manifest.ts';
import { serializeParameterRecord } from '../record/record.ts';
import { declarationOf, manifestInputOf } from '../fixtures/declarations.ts';
import { commitParameterChange, loadParameterSnapshot, type PreparedChange } from './commit.ts';
import { planParameterChange } from './plan.ts';
import {
  validBase,
  validOperation,
  type ParameterBase,
  type ParameterOperation,
} from './request.ts';
import { resolveParameterSnapshot, type ParameterSnapshot } from './snapshot.ts';

/**
 * The fields differ in what they know of units: width has a bound one, shelf tells it in its
 * title, depth has none, and steps is the one whose source unit may change. The tuple's order is
 * from, to, although its properties are listed the other way round, so /span/1 is the length.
 * Holes and parts have default items; gaps has none.
 */
const manifest = await compileParameterManifest(
  manifestInputOf(
    declarationOf(
      {
        width: { type: 'double', minimum: 1, maximum: 100, unit: 'mm' },
        depth: { type: 'double' },
        shelf: { type: 'double', title: 'Shelf (cm)' },
        steps: { type: 'integer' },
        label: { type: ['string', 'null'] },
        holes: { type: 'array', items: { type: 'object', properties: { d: { type: 'double' } } } },
        span: {
          type: 'tuple',
          tuple: ['from', 'to'],
          properties: { to: { type: 'double', unit: 'mm' }, from: { type: 'string' } },
        },
        counts: { type: 'object', additionalProperties: { type: 'integer' } },
        parts: { type: 'array', items: { type: 'any' } },
        gaps: { type: 'array', items: { type: 'double' } },
      },
      {
        defaults: { width: 10, steps: 30, holes: [{ d: 1 }, { d: 2 }], parts: [{ a: 1 }, 'x'] },
        bindings: { '/steps': { unit: 'mm', sourceUnitCapability: 'lengths' } },
      },
    ),
  ),
);
const target = { authority: 'disk', root: '/project', entry: 'main.ts' };
const path = '.qiv/parameters/main.ts.json';

/**
 * Goes through real bytes, so that planning sees what a stored record would give. Without a record
 * the bytes are null, as for a file that doesn't exist.
 */
function snapshotOf(record?: ParameterRecord): ParameterSnapshot {
  const bytes = record ? serializeParameterRecord(record) : null;
  return resolveParameterSnapshot({ target, manifest, bytes, path });
}

/** A record with the active group "a" and, where it has values, another one called "b". */
function recordOf(values: JsonObject, other?: JsonObject): ParameterRecord {
  // An empty object counts as given, so recordOf({}, {}) has a group "b" without values, while
  // recordOf({}) has no "b" at all.
  return { activeGroup: 'a', groups: { a: { values }, ...(other && { b: { values: other } }) } };
}

/**
 * Without a base the check for stale fields is skipped, so most rows test the operation alone.
 */
function plan(
  record: ParameterRecord | undefined,
  operation: ParameterOperation,
  base?: ParameterBase,
) {
  const request = { requestId: 'r1', operation, base };
  return planParameterChange({ current: snapshotOf(record), request });
}

/**
 * The value is stored as given, with no unit involved. The group can be chosen so that rows can
 * name a missing one or "default".
 */
const set = (pointer: string, value: JsonValue, group = 'a') =>
  ({ kind: 'native-value', group, pointer, value }) as const;
/**
 * The input unit holds for a bare number; a unit in the text wins over it. "2 cm" with mm as the
 * input unit is stored as 20 in a field bound to mm.
 */
const type = (pointer: string, value: string, inputUnit = 'mm') =>
  ({ kind: 'unit-value', group: 'a', pointer, value, inputUnit }) as const;

// Rows give the record before, the operation and the whole record after, so a change to a
// neighbouring field or group fails too. The last expected record is parsed from JSON because
// "__proto__" written as a key in an object literal would set the prototype and not make a group
// of that name.
test.for<[before: ParameterRecord, operation: ParameterOperation, after: ParameterRecord]>([
  [recordOf({ depth: 1 }), set('/width', 20), recordOf({ depth: 1, width: 20 })],
  [recordOf({}), type('/width', '2 cm'), recordOf({ width: 20 })],
  [recordOf({}), type('/shelf', '30', 'cm'), recordOf({ shelf: 30 })],
  [recordOf({}), set('/label', null), recordOf({ label: null })],
  // The rest of the model's default list comes along.
  [recordOf({}), set('/holes/1/d', 5), recordOf({ holes: [{ d: 1 }, { d: 5 }] })],
  [recordOf({ holes: [{ d: 3 }] }), set('/holes/0/d', 5), recordOf({ holes: [{ d: 5 }] })],
  // A list that the model can't take isn't in use.
  [
    recordOf({ holes: [{ d: 'old' }] }),
    set('/holes/1/d', 5),
    recordOf({ holes: [{ d: 1 }, { d: 5 }] }),
  ],
  // It was a number before it became a list, or an object.
  [recordOf({ holes: 3 }), set('/holes/1/d', 5), recordOf({ holes: [{ d: 1 }, { d: 5 }] })],
  [
    recordOf({ counts: 3, depth: 1 }),
    set('/counts/b', 5),
    recordOf({ counts: { b: 5 }, depth: 1 }),
  ],
  [recordOf({}), set('/parts/0/a', 5), recordOf({ parts: [{ a: 5 }, 'x'] })],
  [recordOf({ span: ['a', 3] }), type('/span/1', '5 cm'), recordOf({ span: ['a', 50] })],
  [recordOf({ counts: { a: 1 } }), set('/counts/b', 5), recordOf({ counts: { a: 1, b: 5 } })],
  [
    recordOf({}),
    { kind: 'batch', group: 'a', edits: [set('/width', 20), type('/steps', '4 cm')] },
    recordOf({ width: 20, steps: 40 }),
  ],
  // A field that the model no longer takes stands in nobody's way.
  [recordOf({ width: 'old' }), set('/depth', 1), recordOf({ width: 'old', depth: 1 })],
  [
    recordOf({ width: 5, depth: 1 }),
    { kind: 'replace-group-values', group: 'a', values: { width: 6 }, base: { width: 5 } },
    recordOf({ width: 6, depth: 1 }),
  ],
  [
    recordOf({ width: 5, depth: 1 }),
    { kind: 'replace-group-values', group: 'a', values: { width: 6 } },
    recordOf({ width: 6 }),
  ],
  [recordOf({ width: 5 }), { kind: 'reset-group', group: 'a' }, recordOf({})],
  [
    recordOf({ width: 5 }),
    { kind: 'create-group', group: 'b', values: { width: 6 } },
    recordOf({ width: 5 }, { width: 6 }),
  ],
  [
    recordOf({}, { width: 6 }),
    { kind: 'select-group', group: 'b' },
    { ...recordOf({}, { width: 6 }), activeGroup: 'b' },
  ],
  [recordOf({}, {}), { kind: 'delete-group', group: 'b' }, recordOf({})],
  [
    recordOf({ width: 5 }),
    { kind: 'rename-group', group: 'a', nextGroup: '__proto__' },
    JSON.parse('{"activeGroup":"__proto__","groups":{"__proto__":{"values":{"width":5}}}}'),
  ],
])('makes of %j, by %j: %j', ([before, operation, after]) => {
  // The proposal and the write must hold the same bytes, those of the expected record.
  const prepared = plan(before, operation);
  const data = serializeParameterRecord(after);
  expect(prepared).toMatchObject({ status: 'prepared', proposed: { entry: after, bytes: data } });
  // The write is bound to the bytes that the plan was made from, so it can't replace a record that
  // has changed since.
  const preconditions = [{ path, expected: serializeParameterRecord(before) }];
  expect(prepared).toMatchObject({ write: { path, data, preconditions } });
  // Selecting the group that is active already makes the same record again. The answer "unchanged"
  // shows that the result of the first plan reads and serializes back to the same bytes.
  expect(plan(after, { kind: 'select-group', group: after.activeGroup }).status).toBe('unchanged');
});

// Rows give a record, an operation and the refusal. Some of them pin down where blame falls: with
// an old width saved, the refusal of 2 ** 53 concerns /steps, the field being edited, since that
// number is one above the largest safe integer. In a batch the message begins with the pointer of
// the failing edit.
test.for<
  [record: ParameterRecord, operation: ParameterOperation, code: string, message: string | RegExp]
>([
  [recordOf({}), set('/width', 'wide'), 'INVALID_SCHEMA', '/width: "wide" is not a number'],
  [recordOf({ width: 'old' }), set('/steps', 2 ** 53), 'INVALID_SCHEMA', /safe execution range/],
  [recordOf({}), type('/width', '2 m'), 'INVALID_SCHEMA', /above the maximum 100/],
  [recordOf({}), type('/width', '2 s'), 'DIMENSION_MISMATCH', /dimension/],
  [
    recordOf({}),
    { kind: 'batch', group: 'a', edits: [type('/width', '2'), type('/steps', '2 s')] },
    'DIMENSION_MISMATCH',
    '/steps: Units have incompatible dimensions.',
  ],
  [recordOf({}), type('/shelf', '30', 'mm'), 'SEMANTICS_UNRESOLVED', /only the number, in cm/],
  [recordOf({}), type('/label', '2'), 'SEMANTICS_UNRESOLVED', /semantics/],
  [recordOf({}), set('/height', 1), 'UNKNOWN_FIELD', /get_parameters/],
  [recordOf({ span: ['a', 3] }), set('/span/to', 1), 'UNKNOWN_FIELD', /get_parameters/],
  [recordOf({}), set('/holes', []), 'NON_SCALAR_FIELD', /single value/],
  [recordOf({}), set('/gaps/0', 1), 'INVALID_POINTER', /absent array item/],
  [recordOf({ gaps: { 0: 1 } }), set('/gaps/0', 2), 'INVALID_POINTER', /absent array item/],
  [recordOf({ holes: [{ d: 1 }] }), set('/holes/1/d', 5), 'INVALID_POINTER', /absent array item/],
  [
    recordOf({}),
    { kind: 'create-group', group: 'b', values: { width: 0 } },
    'INVALID_SCHEMA',
    /width/,
  ],
  [
    recordOf({}),
    set('/width', 5, 'toString'),
    'GROUP_NOT_FOUND',
    'Parameter group "toString" does not exist.',
  ],
  [
    recordOf({}, {}),
    { kind: 'create-group', group: 'b' },
    'GROUP_ALREADY_EXISTS',
    'Parameter group "b" already exists.',
  ],
  [
    recordOf({}, {}),
    { kind: 'rename-group', group: 'a', nextGroup: 'b' },
    'GROUP_ALREADY_EXISTS',
    /"b"/,
  ],
  [
    recordOf({}),
    { kind: 'delete-group', group: 'a' },
    'LAST_GROUP_DELETE',
    'The last parameter group cannot be deleted.',
  ],
  [
    recordOf({}, {}),
    { kind: 'delete-group', group: 'a' },
    'ACTIVE_GROUP_DELETE',
    'The active parameter group cannot be deleted.',
  ],
  [
    recordOf({ width: 7 }),
    { kind: 'replace-group-values', group: 'a', values: { width: 6 }, base: { width: 5 } },
    'STALE_MANIFEST',
    'The field changed since this edit began.',
  ],
  [recordOf({}), { kind: 'melt' } as never, 'INVALID_REQUEST', 'Invalid parameter request.'],
])('for %j, refuses %j with %s', ([record, operation, code, message]) => {
  // A plain string is used as a pattern here, so it need only match a part of the message.
  const refusal = { status: 'rejected', code, message: expect.stringMatching(message) };
  // The comparison is exact: a refusal carries a status, a code and a message, and no write or
  // proposal beside them. It is returned, not thrown.
  expect(plan(record, operation)).toEqual(refusal);
});

// The text is a valid label, so the model has no objection. The refusal comes from reading the
// serialized record back before it is offered for writing.
test('refuses a record that would be too large to be read again', () => {
  const values = { label: 'a'.repeat(5_000_000) };
  expect(plan(recordOf({}), { kind: 'create-group', group: 'b', values })).toMatchObject({
    code: 'RECORD_LIMIT',
    message: expect.stringMatching('PARAMETER_RECORD_BYTE_LIMIT'),
  });
});

/**
 * What is in force for /width. The table below leaves out or adds a member to show that either
 * makes the binding a different one.
 */
const binding = { unit: 'mm', representation: 'binary64' } as const;

// With nothing saved, the editor has seen the default, 10. Once 5 is saved, a base of 10 is stale,
// although 10 is still the default. A binding without its representation fails even though unit
// and value agree, because a missing member is compared like the others.
test.for<[record: ParameterRecord, base: Omit<ParameterBase, 'pointer'>, isCurrent: boolean]>([
  [recordOf({ width: 5 }), { value: 5 }, true],
  [recordOf({ width: 5 }), { value: 4 }, false],
  [recordOf({}), { value: 10 }, true], // the model's default
  [recordOf({ width: 5 }), { value: 10 }, false],
  [recordOf({ width: 5 }), { value: 5, binding }, true],
  [recordOf({ width: 5 }), { value: 5, binding: { unit: 'mm' } }, false],
  [recordOf({ width: 5 }), { value: 5, binding: { ...binding, space: 'linear' } }, false],
])('of %j, an editor that saw %j is up to date: %s', ([record, base, isCurrent]) => {
  // The base names the same field as the edit; otherwise the request would be refused as malformed
  // before its values were compared.
  const planned = plan(record, set('/width', 8), { pointer: '/width', ...base });
  expect(planned).toMatchObject(isCurrent ? { status: 'prepared' } : { code: 'STALE_MANIFEST' });
});

/**
 * An operation that changes the unit a field is stored in, for /steps unless another field is
 * named.
 */
const choose = (unit: string, pointer = '/steps') =>
  ({ kind: 'source-unit', group: 'a', pointer, unit }) as const;

// The group claims seconds for a field that the model binds to mm. The 2 that is saved can't be
// converted to a length, so the expected 30 is the model's default, and the claim is gone from the
// source units.
test('a field whose model measures something else by now can be had in its unit again', () => {
  const claim = { '/steps': 's' };
  const group = { values: { steps: 2 }, units: claim, sourceUnits: claim };
  const rebound = plan({ activeGroup: 'a', groups: { a: group } }, choose('mm'));
  expect(rebound).toMatchObject({
    proposed: { entry: { groups: { a: { values: { steps: 30 }, sourceUnits: {} } } } },
  });
});

// Follows one field through several plans, then commits the first of them with no consent, with
// consent to another plan, and with its own.
test('a change of the unit leaves the model its number, and needs consent to exactly this plan', async () => {
  // 25 mm becomes 2.5 cm: the stored number changes together with the claim, and the length stays
  // the same.
  const chosen = plan(recordOf({ steps: 25 }), choose('cm')) as PreparedChange;
  const claim = { '/steps': 'cm' };
  expect(chosen.proposed.entry.groups.a).toEqual({
    values: { steps: 2.5 },
    units: claim,
    sourceUnits: claim,
  });
  // The text is still typed in mm, but the field is stored in cm by now, so "31" is saved as 3.1.
  const typed = plan(chosen.proposed.entry, type('/steps', '31')) as PreparedChange;
  expect(typed.proposed.entry.groups.a?.values).toEqual({ steps: 3.1 });
  // 3.5 mm could be stored as 0.35 cm, but the model takes steps as a whole number of mm and would
  // get 3.5.
  expect(plan(chosen.proposed.entry, type('/steps', '3.5'))).toMatchObject({
    message: 'The converted value does not preserve a safe integer.',
  });
  // The way back turns 3.1 cm into 31. This plan also serves below as one whose fingerprint
  // belongs to something else.
  const back = plan(typed.proposed.entry, choose('mm')) as PreparedChange;
  expect(back.proposed.entry.groups.a?.values).toEqual({ steps: 31 });
  // The model gives depth no unit, so there is nothing to convert from: the choice labels the
  // field and the 2 stays.
  const labelled = plan(recordOf({ depth: 2 }), choose('cm', '/depth')) as PreparedChange;
  expect(labelled.proposed.entry.groups.a).toMatchObject({
    values: { depth: 2 },
    units: { '/depth': 'cm' },
  });
  // Seconds don't fit a field measured in mm. Width is a length in mm as well, but without the
  // capability that steps declares its source unit can't be changed.
  expect(plan(recordOf({}), choose('s'))).toMatchObject({ code: 'DIMENSION_MISMATCH' });
  expect(plan(recordOf({}), choose('cm', '/width'))).toMatchObject({
    code: 'SOURCE_UNIT_REBIND_REQUIRED',
  });

  // Collects the bytes that reach the authority, which shows whether a refused commit stopped
  // before the write.
  const writes: Uint8Array[] = [];
  const commit = (confirmed?: string) =>
    commitParameterChange({
      change: { ...chosen, confirmed },
      signal: new AbortController().signal,
      authority: {
        path: () => path,
        read: async () => null,
        // Returns the bytes that it was given, since the commit compares them with the prepared
        // ones.
        writeChecked: async ({ data }): Promise<CheckedResult> => {
          writes.push(data);
          return { status: 'applied', content: data };
        },
      },
    });
  // The error has to tell the caller that nothing was written, so that asking for consent and
  // trying again is possible.
  const refusal = { code: 'CONFIRMATION_REQUIRED', applicationState: 'known-not-applied' };
  await expect(commit()).rejects.toMatchObject(refusal);
  // A genuine fingerprint of another plan is as useless as none.
  await expect(commit(back.confirmation?.planFingerprint)).rejects.toMatchObject(refusal);
  // Checked before the valid commit, which adds the one write expected further down.
  expect(writes).toEqual([]);
  await commit(chosen.confirmation?.planFingerprint);
  expect(writes).toEqual([chosen.write.data]);
});

// With no file the snapshot still has an active group, "default", without values, so an edit can
// name it. The precondition expects null, which stands for a file that doesn't exist, so a record
// created in the meantime isn't overwritten.
test('a record that does not exist yet is written only where there is still none', () => {
  expect(snapshotOf().entry).toEqual({
    activeGroup: 'default',
    groups: { default: { values: {} } },
  });
  const planned = plan(undefined, set('/width', 8, 'default'));
  expect(planned).toMatchObject({ write: { preconditions: [{ path, expected: null }] } });
});

test('loads the contract before the record, and neither for a bad target or an ended wait', async () => {
  // Both stubs note their call here, which makes the order visible as well as the fact that
  // neither ran.
  const steps: string[] = [];
  const load = (
    options: { target?: typeof target; signal?: AbortSignal; bytes?: Uint8Array } = {},
  ) =>
    loadParameterSnapshot({
      target: options.target ?? target,
      signal: options.signal ?? new AbortController().signal,
      manifest: async () => {
        steps.push('manifest');
        return manifest;
      },
      authority: {
        path: () => path,
        read: async () => {
          steps.push('record');
          return options.bytes ?? null;
        },
        // Loading has no business writing; a call would fail the test.
        writeChecked: () => Promise.reject(new Error('nothing is written')),
      },
    });
  // A root of blanks is as bad as none. The load is async, so even this early check shows up as a
  // rejected promise.
  await expect(load({ target: { ...target, root: ' ' } })).rejects.toThrow(
    new TypeError('Invalid parameter authority target.'),
  );
  // The reason of the signal is passed on unchanged, not wrapped in another error.
  await expect(load({ signal: AbortSignal.abort(new Error('over')) })).rejects.toThrow('over');
  expect(steps).toEqual([]);
  expect(await load()).toEqual(snapshotOf());
  expect(steps).toEqual(['manifest', 'record']);
  // One byte is a file that exists but holds no record. It must not be taken for a missing one,
  // which would load as an empty default group.
  await expect(load({ bytes: new Uint8Array(1) })).rejects.toMatchObject({
    code: 'INVALID_RECORD',
  });
});

/**
 * A value that contains itself can't be written as JSON. The shared list is its counterpart: it
 * occurs twice without a cycle and has to pass, so a check that refuses whatever it has met before
 * would be too strict.
 */
const cycle: Record<string, unknown> = {};
cycle.self = cycle;
const shared = [1];
const asValue = (value: unknown) => ({ kind: 'native-value', group: 'a', pointer: '/a', value });

// The operations are typed as unknown, as they would be when they come from outside. Null is a
// value but undefined is not, a typed amount must be text and not the number 25, and a base may be
// left out but not be null. One bad edit spoils its batch.
test.for<[operation: unknown, isValid: boolean]>([
  [asValue(null), true],
  [asValue({ one: shared, two: shared }), true],
  [asValue(Number.NaN), false],
  [asValue(undefined), false],
  [asValue(new Date()), false],
  [asValue(cycle), false],
  [{ ...asValue(1), group: '' }, false],
  [{ kind: 'unit-value', group: 'a', pointer: '/a', inputUnit: 'mm', value: 25 }, false],
  [{ kind: 'replace-group-values', group: 'a', values: {} }, true],
  [{ kind: 'replace-group-values', group: 'a', values: [] }, false],
  [{ kind: 'replace-group-values', group: 'a', values: {}, base: null }, false],
  [{ kind: 'batch', group: 'a', edits: [asValue(1), asValue(new Map())] }, false],
  [{ kind: 'source-unit', group: 'a', pointer: '/a' }, false],
  [[], false],
])('operation %# (%o) is well formed: %s', ([operation, isValid]) => {
  expect(validOperation(operation)).toBe(isValid);
});

// A base describes the field that the operation edits. It may be absent, but it can't accompany a
// reset, which names no field, and it has to have the same pointer and a value.
test.for<[base: unknown, operation: ParameterOperation, isValid: boolean]>([
  [undefined, { kind: 'reset-group', group: 'a' }, true],
  [{ pointer: '/a', value: 1 }, { kind: 'reset-group', group: 'a' }, false],
  [{ pointer: '/a', value: 1, editor: 'e', binding: { unit: 'mm' } }, set('/a', 1), true],
  [{ pointer: '/b', value: 1 }, set('/a', 1), false],
  [{ pointer: '/a' }, set('/a', 1), false],
  [{ pointer: '/a', value: 1, binding: { symbols: {} } }, set('/a', 1), false],
])('base %j of %j is well formed: %s', ([base, operation, isValid]) => {
  expect(validBase(base, operation)).toBe(isValid);
});

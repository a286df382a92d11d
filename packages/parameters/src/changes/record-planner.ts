/*
 * Computes the record that an operation leads to, without serializing or writing it. Operations on
 * the groups themselves are settled at once; the others go through an edit of one group, which
 * ends in a new group laid over the old one. Field edits and replaced values are then checked
 * against the model, limited to the fields they touch, so an old value elsewhere doesn't block
 * them. Refusals are thrown and reach the caller of the planner as rejections.
 */
import { getOwn, isAtOrBelow, layOver, type JsonValue } from '@zorlen/core';
import type { ParameterGroup, ParameterManifest, ParameterRecord } from '@zorlen/types';
import type { ToldUnit } from '@zorlen/units';
import { resolveParameterBinding } from '../binding-lookup.ts';
import { ParameterEditError, refusalAt } from '../edit-error.ts';
import { admitFieldValues } from '../parameter-values.ts';
import { toldUnitOf, unitWordsOf } from '../told-units/unit-of-field.ts';
import {
  admitGroupClaims,
  resolveEffectiveParameterBinding,
  sourceUnitOf,
} from '../values/effective-binding.ts';
import { projectParameterField } from '../values/field-projection.ts';
import { mergeGroupValues } from '../values/group-merge.ts';
import { producerNativeValues } from '../values/input-values.ts';
import { admittedNativeBinding, nativeUnitValue } from '../values/native-values.ts';
import { changedFieldPointers, setPointer } from '../values/pointers.ts';
import { withoutMember } from '../without-member.ts';
import { withContainers } from './field-containers.ts';
import type { FieldEdit, ParameterOperation, ReplaceGroupValues } from './request.ts';
import type { ParameterSnapshot } from './snapshot.ts';
import { withSourceUnit } from './source-unit.ts';

/** The record after an operation that its groups allow. Throws when the model can't take the change. */
export function planParameterRecord(
  { manifest, entry }: Pick<ParameterSnapshot, 'manifest' | 'entry'>,
  operation: ParameterOperation,
): ParameterRecord {
  const { activeGroup, groups } = entry;
  // The empty group serves create-group. For the other kinds the group rules must have run before,
  // or a misspelt name would quietly make a new group.
  const group = getOwn(groups, operation.group) ?? { values: {} };
  switch (operation.kind) {
    case 'select-group':
      return { ...entry, activeGroup: operation.group };
    case 'delete-group':
      // The active group stays as it is, which relies on the rules having refused to delete that
      // one.
      return { activeGroup, groups: withoutMember(groups, operation.group) };
    case 'rename-group': {
      // The old name is taken out before the new one is put in, so a rename to the same name keeps
      // the group. The computed key makes an own member even of "__proto__".
      const others = withoutMember(groups, operation.group);
      return {
        activeGroup: activeGroup === operation.group ? operation.nextGroup : activeGroup,
        groups: { ...others, [operation.nextGroup]: group },
      };
    }
    default: {
      const edited = editGroup(manifest, group, operation);
      return { activeGroup, groups: { ...groups, [operation.group]: edited } };
    }
  }
}

/**
 * Creating a group counts as an edit as well: one that replaces the values of the empty group
 * supplied above.
 */
type GroupEdit = Exclude<
  ParameterOperation,
  { readonly kind: 'select-group' | 'delete-group' | 'rename-group' }
>;

function editGroup(
  manifest: ParameterManifest,
  group: ParameterGroup,
  operation: GroupEdit,
): ParameterGroup {
  switch (operation.kind) {
    case 'reset-group':
      // The values go, but the units that the group has for its fields stay.
      return { ...group, values: {} };
    case 'source-unit':
      return withSourceUnit(manifest, group, operation);
    case 'create-group':
      return replaceValues(manifest, group, { values: operation.values ?? {} });
    case 'replace-group-values':
      return replaceValues(manifest, group, operation);
    case 'batch':
      return editFields(manifest, group, operation.edits);
    default:
      return editFields(manifest, group, [operation]);
  }
}

function editFields(
  manifest: ParameterManifest,
  group: ParameterGroup,
  edits: readonly FieldEdit[],
): ParameterGroup {
  const fields = edits.map(({ pointer }) => pointer);
  // The objects and lists around the fields have to be there before a member is set. For
  // /holes/1/d with nothing saved, the model's default list comes in first.
  let values = withContainers(manifest, group, fields);
  for (const edit of edits) {
    const { pointer } = edit;
    // Called for its refusal alone; the binding it returns isn't needed here.
    admittedNativeBinding(manifest, pointer);
    try {
      // A typed number is read with the units of the group as it was, which field edits don't
      // change.
      const value = edit.kind === 'native-value' ? edit.value : storedNumber(manifest, group, edit);
      values = setPointer(values, pointer, value);
    } catch (error) {
      // A single edit needs no pointer in its message; in a batch it tells which one failed.
      throw edits.length > 1 ? refusalAt(pointer, error) : error;
    }
  }
  const edited = { ...group, values };
  // Waits until the whole batch is in place, so the edits are judged by the final values.
  admitValues(manifest, edited, fields);
  return edited;
}

/** The number of a typed text, in the unit that the field has in the group. */
function storedNumber(
  manifest: ParameterManifest,
  group: ParameterGroup,
  { pointer, value, inputUnit }: Extract<FieldEdit, { kind: 'unit-value' }>,
): JsonValue {
  const binding = resolveEffectiveParameterBinding(manifest, pointer, group) ?? {};
  const toldUnit = unitToldBeside(manifest, group, pointer);
  if (toldUnit) {
    // It is read from the model's words, which isn't sure enough to convert other units to it.
    if (toldUnit.code !== inputUnit) throw onlyNumber(pointer, toldUnit);
    // Naming the input unit as the field's own leaves the number as typed: "30" for a shelf told
    // in cm is stored as 30.
    return nativeUnitValue({ ...binding, unit: inputUnit }, value, inputUnit);
  }
  const isSourceUnit = sourceUnitOf(group, pointer) !== undefined;
  // A whole number of millimetres may be a fraction of the inches that are stored.
  const stored = isSourceUnit ? { ...binding, representation: 'binary64' as const } : binding;
  // For a field kept in cm whose model counts in mm, "31" typed in mm gives 3.1, which an integer
  // representation would not take.
  return nativeUnitValue(stored, value, inputUnit);
}

function unitToldBeside(
  manifest: ParameterManifest,
  group: ParameterGroup,
  pointer: string,
): ToldUnit | undefined {
  // Saved values lie over the defaults, so the words are looked for in what the group really uses.
  const wordsOn = unitWordsOf(manifest, layOver(manifest.defaults, group.values));
  const projection = projectParameterField(manifest, pointer, group);
  return toldUnitOf(resolveParameterBinding(manifest, pointer), projection, wordsOn(pointer));
}

function onlyNumber(pointer: string, { name }: ToldUnit): ParameterEditError {
  const message = `${pointer} takes no other unit than its own. Give only the number, in ${name}.`;
  return new ParameterEditError('SEMANTICS_UNRESOLVED', message);
}

function replaceValues(
  manifest: ParameterManifest,
  group: ParameterGroup,
  { values: next, base }: Pick<ReplaceGroupValues, 'values' | 'base'>,
): ParameterGroup {
  const { values: current } = group;
  const { defaults } = manifest;
  // With current values of width 5 and depth 1, a base of width 5 and a next of width 6 keep the
  // depth; without the base, depth is dropped and width 6 is all that is left.
  const values = base ? mergeGroupValues({ current, base, next, defaults }) : next;
  const edited = { ...group, values };
  // Compares with the values before, so a field that is carried over unchanged isn't checked
  // again.
  admitValues(manifest, edited, changedFieldPointers(current, values));
  return edited;
}

/** Refuses edited fields that the model can't run with. What stands in the others is not this edit's doing. */
function admitValues(
  manifest: ParameterManifest,
  { values, units, sourceUnits }: ParameterGroup,
  fields: readonly string[],
): void {
  // Keeps the claims at an edited field or below it. Those of other fields may no longer fit the
  // model and would otherwise refuse this edit.
  const ofFields = (table: ParameterGroup['units'] = {}) =>
    Object.fromEntries(
      Object.entries(table).filter(([place]) => fields.some((field) => isAtOrBelow(place, field))),
    );
  const edited = { values, units: ofFields(units), sourceUnits: ofFields(sourceUnits) };
  // The claims are checked first because the next step relies on them to turn stored numbers into
  // the model's: 3.1 in cm becomes 31 in mm, and that is what the field's limits apply to.
  admitGroupClaims(manifest, edited);
  admitFieldValues(manifest, producerNativeValues(manifest, edited, values), fields);
}

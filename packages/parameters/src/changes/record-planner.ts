import {
  formatPointer,
  getOwn,
  isAtOrBelow,
  isPlainRecord,
  parsePointer,
  type JsonObject,
  type JsonValue,
} from '@zorlen/core';
import type { ParameterGroup, ParameterManifest, ParameterRecord } from '@zorlen/types';
import { ParameterEditError, refusalAt } from '../edit-error.ts';
import { admitFieldValues } from '../parameter-values.ts';
import {
  admitGroupClaims,
  resolveEffectiveParameterBinding,
  sourceUnitOf,
} from '../values/effective-binding.ts';
import { mergeGroupValues } from '../values/group-merge.ts';
import { producerNativeValues } from '../values/input-values.ts';
import {
  admittedNativeBinding,
  nativeUnitValue,
  schemaTypesAtPointer,
} from '../values/native-values.ts';
import { changedFieldPointers, setPointer, valueAtPointer } from '../values/pointers.ts';
import { fittingValues } from '../values/saved-values.ts';
import { withoutMember } from '../without-member.ts';
import type { FieldEdit, ParameterOperation, ReplaceGroupValues } from './request.ts';
import type { ParameterSnapshot } from './snapshot.ts';
import { withSourceUnit } from './source-unit.ts';

/** The record after an operation that its groups allow. Throws when the model can't take the change. */
export function planParameterRecord(
  { manifest, entry }: Pick<ParameterSnapshot, 'manifest' | 'entry'>,
  operation: ParameterOperation,
): ParameterRecord {
  const { activeGroup, groups } = entry;
  const group = getOwn(groups, operation.group) ?? { values: {} };
  switch (operation.kind) {
    case 'select-group':
      return { ...entry, activeGroup: operation.group };
    case 'delete-group':
      return { activeGroup, groups: withoutMember(groups, operation.group) };
    case 'rename-group': {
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
  let values = withUsedContainers(manifest, group, fields);
  for (const edit of edits) {
    const { pointer } = edit;
    admittedNativeBinding(manifest, pointer);
    try {
      const value = edit.kind === 'native-value' ? edit.value : storedNumber(manifest, group, edit);
      const stored = withStoredList(values, manifest.defaults, pointer);
      refuseMissingList(manifest, stored, pointer);
      values = setPointer(stored, pointer, value);
    } catch (error) {
      throw edits.length > 1 ? refusalAt(pointer, error) : error;
    }
  }
  const edited = { ...group, values };
  admitValues(manifest, edited, fields);
  return edited;
}

/**
 * The values with a way to the edited fields. A saved value around them that the model can't take is not in use:
 * whoever edits one of its members has seen the model's default, and that edit alone wouldn't mend the others.
 */
function withUsedContainers(
  manifest: ParameterManifest,
  group: ParameterGroup,
  fields: readonly string[],
): JsonObject {
  const stored = fields.map((field) =>
    placesAround(field).filter((place) => valueAtPointer(group.values, place) !== undefined),
  );
  if (stored.every((places) => places.length === 0)) return group.values;
  const used = fittingValues(manifest, { activeGroup: 'edited', groups: { edited: group } }).values;
  const unused = stored.flatMap(
    (places) => places.find((place) => valueAtPointer(used, place) === undefined) ?? [],
  );
  return unused.reduce(
    (values, place) => setPointer(values, place, usableContainer(manifest, group, place)),
    group.values,
  );
}

/** A list begins with the model's own items, an object with no members: those have their defaults. */
function usableContainer(
  manifest: ParameterManifest,
  { values }: ParameterGroup,
  place: string,
): JsonValue {
  const saved = valueAtPointer(values, place)!;
  const byDefault = valueAtPointer(manifest.defaults, place);
  if (Array.isArray(byDefault)) return byDefault;
  // The edit may be what mends an object, or a list that has no default.
  return isPlainRecord(saved) || takesLists(manifest, place) ? saved : {};
}

function takesLists(manifest: ParameterManifest, place: string): boolean {
  const types = schemaTypesAtPointer(manifest, place).filter((type) => type !== 'null');
  return types.length > 0 && types.every((type) => ['array', 'set', 'tuple'].includes(type));
}

/** The number of a typed text, in the unit that the field has in the group. */
function storedNumber(
  manifest: ParameterManifest,
  group: ParameterGroup,
  { pointer, value, inputUnit }: Extract<FieldEdit, { kind: 'unit-value' }>,
): JsonValue {
  const binding = resolveEffectiveParameterBinding(manifest, pointer, group) ?? {};
  const isSourceUnit = sourceUnitOf(group, pointer) !== undefined;
  // A whole number of millimetres may be a fraction of the inches that are stored.
  const stored = isSourceUnit ? { ...binding, representation: 'binary64' as const } : binding;
  return nativeUnitValue(stored, value, inputUnit);
}

/** A list is stored as a whole, so the first edit of an item begins with the model's default list. */
function withStoredList(values: JsonObject, defaults: JsonObject, pointer: string): JsonObject {
  if (listAround(values, pointer) !== undefined) return values;
  const place = listAround(defaults, pointer);
  if (place === undefined || valueAtPointer(values, place) !== undefined) return values;
  return setPointer(values, place, valueAtPointer(defaults, place)!);
}

/** Missing objects around a field are made, but a list that isn't there has no item to edit. */
function refuseMissingList(manifest: ParameterManifest, values: JsonObject, field: string): void {
  const isMissing = placesAround(field).some(
    (place) => !Array.isArray(valueAtPointer(values, place)) && takesLists(manifest, place),
  );
  if (!isMissing) return;
  const message = 'Parameter pointer crosses an absent array item.';
  throw new ParameterEditError('INVALID_POINTER', message);
}

/** The place of the outermost list that a field lies in. */
function listAround(values: JsonObject, field: string): string | undefined {
  return placesAround(field).find((place) => Array.isArray(valueAtPointer(values, place)));
}

/** The places that a field lies in, the outermost first. */
function placesAround(field: string): string[] {
  const segments = parsePointer(field) ?? [];
  return segments.slice(1).map((_, depth) => formatPointer(segments.slice(0, depth + 1)));
}

function replaceValues(
  manifest: ParameterManifest,
  group: ParameterGroup,
  { values: next, base }: Pick<ReplaceGroupValues, 'values' | 'base'>,
): ParameterGroup {
  const { values: current } = group;
  const { defaults } = manifest;
  const values = base ? mergeGroupValues({ current, base, next, defaults }) : next;
  const edited = { ...group, values };
  admitValues(manifest, edited, changedFieldPointers(current, values));
  return edited;
}

/** Refuses edited fields that the model can't run with. What stands in the others is not this edit's doing. */
function admitValues(
  manifest: ParameterManifest,
  { values, units, sourceUnits }: ParameterGroup,
  fields: readonly string[],
): void {
  const ofFields = (table: ParameterGroup['units'] = {}) =>
    Object.fromEntries(
      Object.entries(table).filter(([place]) => fields.some((field) => isAtOrBelow(place, field))),
    );
  const edited = { values, units: ofFields(units), sourceUnits: ofFields(sourceUnits) };
  admitGroupClaims(manifest, edited);
  admitFieldValues(manifest, producerNativeValues(manifest, edited, values), fields);
}

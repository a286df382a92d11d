import {
  getOwn,
  layOver,
  memberAt,
  parsePointer,
  resolvePointer,
  type JsonObject,
  type JsonValue,
} from '@zorlen/core';
import type { ParameterManifest, ParameterRecord } from '@zorlen/types';
import { resolveParameterBinding } from '../binding-lookup.ts';
import { misfitsIn, type Misfit } from '../parameter-values.ts';
import { withoutMember } from '../without-member.ts';
import { admitGroupClaims } from './effective-binding.ts';
import { executableValues, parameterRecordInputValues } from './input-values.ts';
import { convertedConstraints, schemaTypesAtPointer } from './native-values.ts';
import { setPointer, valueAtPointer } from './pointers.ts';

export interface SavedValues {
  /** The values in the model's own units. */
  readonly values: JsonObject;
  /** Why values of the model's parameters were left out. */
  readonly misfits: readonly Misfit[];
}

/**
 * The values in force, as a model can be built with them. Models change after their values were saved: what is
 * left of a removed parameter goes unnoticed, and what no longer fits gives way to the default.
 */
export function savedParameterValues(
  manifest: ParameterManifest,
  record: ParameterRecord,
): SavedValues {
  const group = getOwn(record.groups, record.activeGroup);
  if (group) admitGroupClaims(manifest, group);
  return fittingValues(manifest, record);
}

/** All values that a model runs with, as people see them: in the units that the project chose. */
export function shownParameterValues(
  manifest: ParameterManifest,
  record: ParameterRecord,
): JsonObject {
  const { sourceUnits = {} } = getOwn(record.groups, record.activeGroup) ?? {};
  let shown: JsonObject = layOver(manifest.defaults, fittingValues(manifest, record).values);
  for (const [pointer, unit] of Object.entries(sourceUnits)) {
    const binding = resolveParameterBinding(manifest, pointer);
    const value = valueAtPointer(shown, pointer);
    if (binding?.unit === undefined || value === undefined) continue;
    const converted = convertedConstraints(binding, { value }, binding.unit, unit);
    shown = setPointer(shown, pointer, converted.value ?? value);
  }
  return shown;
}

/** The values that a model takes, whatever units the project claims. */
export function fittingValues(manifest: ParameterManifest, record: ParameterRecord): SavedValues {
  return withoutMisfits(manifest, parameterRecordInputValues(record));
}

/** Leaves out what a model doesn't take, such as values that were chosen before it was changed. */
export function withoutMisfits(manifest: ParameterManifest, input: JsonObject): SavedValues {
  const ignore = () => undefined; // a text that can't be read is among the misfits
  let values = executableValues(manifest, input, ignore);
  const misfits: Misfit[] = [];
  for (const misfit of misfitsIn(manifest, values)) {
    const { instancePointer } = misfit;
    if (resolvePointer(values, instancePointer) === undefined) continue; // it went with another of its list
    const isRemoved = schemaTypesAtPointer(manifest, instancePointer).length === 0;
    if (!isRemoved) misfits.push(misfit);
    values = without(values, parsePointer(instancePointer) ?? [], isRemoved) as JsonObject;
  }
  return { values, misfits };
}

/** The values without what stands at the path. */
function without(
  values: JsonValue,
  [key = '', ...path]: readonly string[],
  isRemoved: boolean,
): JsonValue {
  const member = memberAt(values, key) as JsonValue | undefined;
  if (member === undefined) return values; // it went with another misfit
  if (Array.isArray(values)) return values.with(Number(key), without(member, path, isRemoved));
  const table = values as JsonObject;
  // A list that lacks an item would be another list, so it goes as a whole.
  const isWhole = path.length === 0 || (Array.isArray(member) && !isRemoved);
  return isWhole
    ? withoutMember(table, key)
    : { ...table, [key]: without(member, path, isRemoved) };
}

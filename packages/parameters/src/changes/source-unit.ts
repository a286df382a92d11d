/*
 * Moves the stored number of one field into another unit while keeping the number that the model
 * runs with. The field's binding decides the case: its own unit, a source unit that is converted
 * from, or a mere label where the binding offers no source units. The unit is judged before the
 * group's values are touched, then the stored number is read through its old unit and written in
 * the new one.
 */
import type { JsonValue } from '@zorlen/core';
import type { ParameterBinding, ParameterGroup, ParameterManifest } from '@zorlen/types';
import { admitUnit } from '@zorlen/units';
import { ParameterEditError } from '../edit-error.ts';
import { manifestDeclaresUnit, sourceUnitOf } from '../values/effective-binding.ts';
import { sourceUnitRebindRequired } from '../values/input-values.ts';
import { admittedNativeBinding, nativeUnitValue, successOf } from '../values/native-values.ts';
import { setPointer, valueAtPointer } from '../values/pointers.ts';
import { withoutMember } from '../without-member.ts';
import type { SourceUnitChange } from './request.ts';

/** The group with a field's number in another unit. The model gets the same number as before. */
export function withSourceUnit(
  manifest: ParameterManifest,
  group: ParameterGroup,
  { pointer, unit }: SourceUnitChange,
): ParameterGroup {
  const binding = admittedNativeBinding(manifest, pointer);
  if (!binding || binding.representation === 'decimal') {
    throw new ParameterEditError('SEMANTICS_UNRESOLVED', `${pointer} is no number with a unit.`);
  }
  const isOwnUnit = unit === binding.unit;
  const isSourceUnit = !isOwnUnit && binding.sourceUnitCapability !== undefined;
  // An integer field can need a fraction in another unit, as 5 mm is 0.5 cm, so the chosen binding
  // carries a binary64.
  const chosen = { ...binding, unit, representation: 'binary64' as const };
  if (isSourceUnit) {
    nativeUnitValue(chosen, 1, binding.unit); // refuses a unit of another dimension, whatever is stored
  } else if (!isOwnUnit) {
    // With no source unit to convert through, a unit that the manifest declares can't be swapped;
    // otherwise the unit becomes a label and the number isn't scaled.
    if (manifestDeclaresUnit(manifest, pointer, binding)) throw sourceUnitRebindRequired(pointer);
    successOf(admitUnit(unit));
  }

  let { values } = group;
  const stored = valueAtPointer(values, pointer) ?? null;
  if (stored !== null) {
    // The old unit must be read from the group before its entry is replaced. With a binding in mm,
    // a stored 2 in cm is 20 in force, and choosing m stores 0.02.
    const native = numberInForce(manifest, pointer, binding, stored, sourceUnitOf(group, pointer));
    const value = isSourceUnit ? nativeUnitValue(chosen, native, binding.unit) : native;
    values = setPointer(values, pointer, value);
  }
  // The field's entry leaves both maps first, so going back to the binding's own unit leaves no
  // old unit behind.
  const others = withoutMember(group.units ?? {}, pointer);
  const otherSourceUnits = withoutMember(group.sourceUnits ?? {}, pointer);
  return {
    values,
    units: isOwnUnit ? others : { ...others, [pointer]: unit },
    sourceUnits: isSourceUnit ? { ...otherSourceUnits, [pointer]: unit } : otherSourceUnits,
  };
}

/** The number that the model runs with. When it no longer takes the stored one, that is its default. */
function numberInForce(
  manifest: ParameterManifest,
  pointer: string,
  binding: ParameterBinding,
  stored: JsonValue,
  storedUnit: string | undefined,
): JsonValue {
  try {
    return nativeUnitValue(binding, stored, storedUnit);
  } catch (error) {
    const fallback = valueAtPointer(manifest.defaults, pointer);
    // Without a default there is no number to fall back on, so the original error goes on to the
    // caller.
    if (fallback === undefined) throw error;
    return fallback;
  }
}

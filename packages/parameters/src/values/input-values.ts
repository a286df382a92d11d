import { getOwn, resolvePointer, type JsonObject } from '@zorlen/core';
import type { ParameterGroup, ParameterManifest, ParameterRecord } from '@zorlen/types';
import { formatStoredQuantity } from '@zorlen/units';
import { resolveParameterBinding } from '../binding-lookup.ts';
import { ParameterEditError, refusalAt } from '../edit-error.ts';
import { admitParameterValues } from '../parameter-values.ts';
import { nativeUnitValue, unsupported } from './native-values.ts';
import { concretePointers, setPointer, valueAtPointer } from './pointers.ts';

/** The values in force, as input: a number in a unit of the project's choice becomes text with that unit. */
export function parameterRecordInputValues({ activeGroup, groups }: ParameterRecord): JsonObject {
  const { values = {}, units = {}, sourceUnits = {} } = getOwn(groups, activeGroup) ?? {};
  let input: JsonObject = values;
  for (const pointer of Object.keys(sourceUnits)) {
    const value = valueAtPointer(values, pointer);
    const unit = getOwn(units, pointer);
    if (typeof value !== 'number' || unit === undefined) continue;
    input = setPointer(input, pointer, formatStoredQuantity(value, unit));
  }
  return input;
}

/** The values of a group with every number in the unit that the model's producer declared. */
export function producerNativeValues(
  manifest: ParameterManifest,
  { units = {}, sourceUnits = {} }: ParameterGroup,
  values: JsonObject,
): JsonObject {
  let native = values;
  for (const pointer of Object.keys(sourceUnits)) {
    const binding = resolveParameterBinding(manifest, pointer);
    const unit = getOwn(units, pointer);
    if (binding?.sourceUnitCapability === undefined || unit === undefined) {
      throw sourceUnitRebindRequired(pointer);
    }
    const value = valueAtPointer(native, pointer) ?? null;
    if (value === null) continue; // nothing is nothing in every unit
    native = setPointer(native, pointer, nativeUnitValue(binding, value, unit));
  }
  return native;
}

export function sourceUnitRebindRequired(pointer: string): ParameterEditError {
  const message = `The model takes ${pointer} in its own unit only. Set the field's source unit to that one.`;
  return new ParameterEditError('SOURCE_UNIT_REBIND_REQUIRED', message);
}

/** The values that a model runs with, from input whose texts may name units. */
export function resolveParameterInputValues(
  manifest: ParameterManifest,
  values: JsonObject,
): JsonObject {
  const executable = valuesInModelUnits(manifest, values);
  admitParameterValues(manifest, executable);
  return executable;
}

/** The values with numbers in place of texts. Throws for a text that can't be read. */
export function valuesInModelUnits(manifest: ParameterManifest, values: JsonObject): JsonObject {
  return executableValues(manifest, values, (pointer, error) => {
    throw refusalAt(pointer, error);
  });
}

/** The values with numbers in place of texts. Texts that can't be read are told, and stay as they are. */
export function executableValues(
  manifest: ParameterManifest,
  values: JsonObject,
  onUnreadable: (pointer: string, error: unknown) => void,
): JsonObject {
  let executable = values;
  for (const [template, templateBinding] of Object.entries(manifest.bindings)) {
    if (!mayHoldText(executable, template)) continue;
    for (const pointer of concretePointers(executable, template)) {
      const value = valueAtPointer(executable, pointer);
      if (value === undefined) continue;
      const binding = resolveParameterBinding(manifest, pointer) ?? templateBinding;
      if (binding.representation === 'decimal') {
        throw unsupported('Decimal parameter data is preserved but cannot be executed exactly.');
      }
      if (typeof value !== 'string' || binding.unit === undefined) continue;
      try {
        executable = setPointer(executable, pointer, nativeUnitValue(binding, value, binding.unit));
      } catch (error) {
        onUnreadable(pointer, error);
      }
    }
  }
  return executable;
}

/** Only texts are read, and a list may have many thousands of numbers, which take long to look up. */
function mayHoldText(values: JsonObject, template: string): boolean {
  const [list = ''] = template.split('/*', 1);
  return holdsText(resolvePointer(values, list));
}

function holdsText(value: unknown): boolean {
  if (typeof value !== 'object' || value === null) return typeof value === 'string';
  return Object.values(value).some(holdsText);
}

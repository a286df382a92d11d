import type { JsonValue } from '@zorlen/core';
import { typesOf } from '@zorlen/json-schema';
import type {
  ParameterBinding,
  ParameterManifest,
  ParameterSemantics,
  QuantityResult,
} from '@zorlen/types';
import { convert, createQuantity, parseInput } from '@zorlen/units';
import { resolveParameterBinding } from '../binding-lookup.ts';
import { ParameterEditError } from '../edit-error.ts';
import { parameterFieldAt } from '../parameter-fields.ts';

/** What a conversion has to know of a field. */
type FieldMeaning = Pick<
  ParameterBinding,
  'representation' | Exclude<keyof ParameterSemantics, 'sourceUnitCapability'>
>;

/** The binding of a single value, or nothing when it has none. Other places can't be edited alone. */
export function admittedNativeBinding(
  manifest: ParameterManifest,
  pointer: string,
): ParameterBinding | undefined {
  const binding = resolveParameterBinding(manifest, pointer);
  if (binding) return binding;
  const types = schemaTypesAtPointer(manifest, pointer);
  if (types.length === 0) {
    const message = `${sourceName(manifest)} declares no parameter at ${pointer}. Use a pointer that get_parameters lists.`;
    throw new ParameterEditError('UNKNOWN_FIELD', message);
  }
  if (
    types.every((type) => type === 'null') ||
    types.some((type) => nonScalarSchemaTypes.has(type))
  ) {
    const message = `${pointer} has no single value to edit. Edit its members, or replace the group's values.`;
    throw new ParameterEditError('NON_SCALAR_FIELD', message);
  }
  return undefined;
}

const nonScalarSchemaTypes = new Set(['object', 'array', 'set', 'map', 'tuple', 'choice']);

/** The names of all types that the schema allows at a place in the values. */
export function schemaTypesAtPointer(manifest: ParameterManifest, pointer: string): string[] {
  const places = parameterFieldAt(manifest, pointer)?.places ?? [];
  return places.flatMap(({ node }) => typesOf(node)).filter((type) => typeof type === 'string');
}

/** The model's file, or whoever else has the parameters. */
export function sourceName({ scope }: ParameterManifest): string {
  return scope.kind === 'source' ? scope.entry : scope.provider;
}

/** A value as the model takes it. Texts may name a unit; other values are in the input unit. */
export function nativeUnitValue(
  binding: FieldMeaning,
  value: JsonValue,
  inputUnit?: string,
): JsonValue {
  const { unit, quantityKind: kind, space = 'linear', reference, representation } = binding;
  if (representation === 'decimal') {
    if (typeof value === 'string') return value;
    throw unsupported('Decimal data must remain lexical text.');
  }
  if (inputUnit === undefined) return value;
  if (unit === undefined) {
    const message = 'Unit-bearing input requires admitted native semantics.';
    throw new ParameterEditError('SEMANTICS_UNRESOLVED', message);
  }
  if (typeof value !== 'string' && typeof value !== 'number') {
    throw unsupported('Unit-bearing input requires a finite numeric value.');
  }
  const meaning = { kind, space, reference };
  // 2.5 cm is a whole number of millimetres, so only the result can tell whether it stays one.
  const quantity =
    typeof value === 'string'
      ? successOf(parseInput({ text: value, inputUnit, expectedUnit: unit, ...meaning })).quantity
      : successOf(createQuantity({ value, unit: inputUnit, ...meaning }));
  const native = successOf(convert({ quantity, to: unit })).value;
  if (typeof native !== 'number') {
    throw unsupported('The converted value is not executable as finite binary64.');
  }
  if (representation === 'safe-integer' && !Number.isSafeInteger(native)) {
    throw unsupported('The converted value does not preserve a safe integer.');
  }
  return native;
}

export function successOf<Value>(result: QuantityResult<Value>): Value {
  if (result.status === 'success') return result.value;
  throw new ParameterEditError(result.diagnostic.code, result.diagnostic.message);
}

export function unsupported(message: string): ParameterEditError {
  return new ParameterEditError('REPRESENTATION_UNSUPPORTED', message);
}

/** A field's constraints for values in another unit. Those that can't be converted are left out. */
export function convertedConstraints(
  binding: FieldMeaning,
  constraints: Readonly<Record<string, JsonValue>>,
  from: string,
  to: string,
): Record<string, JsonValue> {
  const value: FieldMeaning = { ...binding, unit: to, representation: 'binary64' };
  // A step has no origin: five degrees Celsius are five kelvins, not 278.
  const { reference, ...steps } = value;
  const step: FieldMeaning = reference === undefined ? value : { ...steps, space: 'difference' };
  const converted = Object.entries(constraints).flatMap(([name, constraint]) => {
    const native = convertedConstraint(name === 'multipleOf' ? step : value, constraint, from);
    return native === undefined ? [] : [[name, native] as const];
  });
  return Object.fromEntries(converted);
}

function convertedConstraint(
  binding: FieldMeaning,
  constraint: JsonValue,
  from: string,
): JsonValue | undefined {
  if (Array.isArray(constraint)) {
    const items = constraint.map((item: JsonValue) => convertedConstraint(binding, item, from));
    return items.every((item) => item !== undefined) ? items : undefined;
  }
  if (typeof constraint !== 'number') return undefined;
  try {
    return nativeUnitValue(binding, constraint, from);
  } catch {
    return undefined; // no such value in the other unit
  }
}

import { formatPointer, type JsonValue } from '@zorlen/core';
import { prepareInstanceCheck } from '@zorlen/json-schema';
import type { ParameterBinding, ParameterDiagnostic } from '@zorlen/types';
import { ParameterAdmissionError } from './admission-error.ts';
import { resolveParameterBinding } from './binding-lookup.ts';
import { rootResource } from './dialect.ts';
import type { SchemaDocuments } from './parameter-fields.ts';

/** A value that the parameter contract doesn't take. */
export interface ValueFault {
  /** JSON pointer into the values. */
  readonly pointer: string;
  readonly message: string;
  /** An integer that fits the schema, but that binary64 can't tell from its neighbours. */
  readonly unsafeInteger?: number;
}

export type ValueCheck = (values: JsonValue) => readonly ValueFault[];

/** Prepares the check of a schema's values. That takes far longer than a check, so keep it. */
export function prepareValueCheck(
  { schema, resources }: SchemaDocuments,
  bindings: Readonly<Record<string, ParameterBinding>>,
): ValueCheck {
  const checkInstance = prepareInstanceCheck(schema, resources);
  const isInteger = (pointer: string) =>
    resolveParameterBinding({ bindings }, pointer)?.representation === 'safe-integer';
  return (values) => [
    ...checkInstance(values).map(({ message, path }) => ({ message, pointer: path.slice(1) })),
    ...unsafeNumbersIn(values)
      .filter(({ pointer }) => isInteger(pointer))
      .map(({ pointer, value }) => ({
        pointer,
        message: 'integer exceeds safe execution range',
        unsafeInteger: value,
      })),
  ];
}

/** Throws a `ParameterAdmissionError` if there are faults. */
export function refuseFaults(faults: readonly ValueFault[]): void {
  const [first, ...others] = faults.map(diagnosticOf);
  if (first) throw new ParameterAdmissionError([first, ...others]);
}

function diagnosticOf({ pointer, message, unsafeInteger }: ValueFault): ParameterDiagnostic {
  return {
    code: 'INVALID_SCHEMA',
    message: `default value: ${message}`,
    resource: rootResource,
    ...(unsafeInteger === undefined
      ? { pointer }
      : { pointer: '', instancePointer: pointer, actual: unsafeInteger }),
  };
}

interface PlacedNumber {
  readonly pointer: string;
  readonly value: number;
}

/** The numbers whose neighbours binary64 can't tell apart. They are rare, so fields are looked up for them alone. */
function unsafeNumbersIn(
  value: JsonValue,
  path: string[] = [],
  found: PlacedNumber[] = [],
): PlacedNumber[] {
  if (typeof value === 'number' && Math.abs(value) > Number.MAX_SAFE_INTEGER) {
    found.push({ pointer: formatPointer(path), value });
  } else if (typeof value === 'object') {
    for (const key in value) {
      path.push(key);
      unsafeNumbersIn((value as Record<string, JsonValue>)[key]!, path, found);
      path.pop();
    }
  }
  return found;
}

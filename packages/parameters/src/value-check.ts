import { formatPointer, type JsonValue } from '@zorlen/core';
import { prepareInstanceCheck, type StructureFinding } from '@zorlen/json-schema';
import type { ParameterBinding, ParameterDiagnostic } from '@zorlen/types';
import { resolveParameterBinding } from './binding-lookup.ts';
import { rootResource } from './dialect.ts';
import type { SchemaDocuments } from './parameter-fields.ts';

/** What is wrong with a set of values; nothing when the parameter contract takes them. */
export type ValueCheck = (values: JsonValue) => readonly ParameterDiagnostic[];

/** Prepares the check of a schema's values. That takes far longer than a check, so keep it. */
export function prepareValueCheck(
  { schema, resources }: SchemaDocuments,
  bindings: Readonly<Record<string, ParameterBinding>>,
): ValueCheck {
  const checkInstance = prepareInstanceCheck(schema, resources);
  return (values) => {
    const findings = checkInstance(values);
    if (findings.length > 0) return findings.map(schemaDiagnostic);
    return unsafeNumbersIn(values)
      .filter(
        ({ pointer }) =>
          resolveParameterBinding({ bindings }, pointer)?.representation === 'safe-integer',
      )
      .map(unsafeIntegerDiagnostic);
  };
}

function schemaDiagnostic({ message, path }: StructureFinding): ParameterDiagnostic {
  return {
    code: 'INVALID_SCHEMA',
    message: `default value: ${message}`,
    resource: rootResource,
    pointer: path.slice(1),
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

function unsafeIntegerDiagnostic({ pointer, value }: PlacedNumber): ParameterDiagnostic {
  return {
    code: 'INVALID_SCHEMA',
    message: 'default value: integer exceeds safe execution range',
    resource: rootResource,
    pointer: '',
    instancePointer: pointer,
    actual: value,
  };
}

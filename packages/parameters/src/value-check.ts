import { resolvePointer, type JsonValue } from '@zorlen/core';
import { prepareInstanceCheck, type StructureFinding } from '@zorlen/json-schema';
import type { ParameterBinding, ParameterDiagnostic } from '@zorlen/types';
import { rootResource } from './dialect.ts';
import type { SchemaDocuments } from './parameter-fields.ts';
import { concretePointers } from './template-pointers.ts';

/** What is wrong with a set of values; nothing when the parameter contract takes them. */
export type ValueCheck = (values: JsonValue) => readonly ParameterDiagnostic[];

/** Prepares the check of a schema's values. That takes far longer than a check, so keep it. */
export function prepareValueCheck(
  { schema, resources }: SchemaDocuments,
  bindings: Readonly<Record<string, ParameterBinding>>,
): ValueCheck {
  const checkInstance = prepareInstanceCheck(schema, resources);
  const integerFields = Object.keys(bindings).filter(
    (pointer) => bindings[pointer]?.representation === 'safe-integer',
  );
  return (values) => {
    const findings = checkInstance(values).filter((finding) => !isRoundingNoise(finding, values));
    if (findings.length > 0) return findings.map(schemaDiagnostic);
    for (const pointer of integerFields.flatMap((field) => concretePointers(values, field))) {
      const value = resolvePointer(values, pointer);
      if (typeof value === 'number' && !Number.isSafeInteger(value)) {
        return [unsafeInteger(pointer, value)];
      }
    }
    return [];
  };
}

/** 0.3 is three times 0.1 for whoever wrote the schema, though not in binary64. */
function isRoundingNoise({ code, message, path }: StructureFinding, values: JsonValue): boolean {
  if (code !== 'INSTANCE_NUMBER_MULTIPLE_OF') return false;
  const step = Number(/ is not a multiple of (\S+)$/.exec(message)?.[1]);
  const value = resolvePointer(values, path.slice(1));
  if (typeof value !== 'number' || !(step > 0)) return false;
  const quotient = value / step;
  const tolerance = 8 * Number.EPSILON * Math.max(1, Math.abs(quotient));
  return Math.abs(quotient - Math.round(quotient)) <= tolerance;
}

function schemaDiagnostic({ message, path }: StructureFinding): ParameterDiagnostic {
  return {
    code: 'INVALID_SCHEMA',
    message: `default value: ${message}`,
    resource: rootResource,
    pointer: path.slice(1),
  };
}

function unsafeInteger(instancePointer: string, actual: number): ParameterDiagnostic {
  return {
    code: 'INVALID_SCHEMA',
    message: 'default value: integer exceeds safe execution range',
    resource: rootResource,
    pointer: '',
    instancePointer,
    actual,
  };
}

import { messageOf, type JsonObject, type JsonValue } from '@zorlen/core';
import type { ParameterManifest } from '@zorlen/types';
import type { KernelResult } from '../../contracts/results.ts';
import { KernelBuildError } from '../../kernel-services/kernel-issues.ts';
import { textsForNumbers, unitlessTextParameter } from './unit-text.ts';

/**
 * The values that a kernel is called with: a text such as "1 [in_i]" becomes a number in its field's unit.
 * Only texts that begin like a number ask for the model's description; most evaluations have none.
 */
export async function executableParameters(
  values: JsonObject,
  describe: () => Promise<KernelResult<ParameterManifest>>,
): Promise<JsonObject> {
  if (!holdsNumericText(values)) return values;
  const described = await describe();
  if (!described.success) throw new KernelBuildError(described.issues);
  const { data: manifest } = described;
  const schema = manifest.legacyProjection;
  if (textsForNumbers(schema, values).length === 0) return values;

  const unitless = await unitlessTextParameter(manifest, schema, values);
  if (unitless) {
    const { pointer, text } = unitless;
    throw refusal(
      `Parameter ${pointer} has no unit, so "${text}" can't be read. Give a number alone.`,
    );
  }
  const { resolveParameterInputValues } = await import('@zorlen/parameters');
  try {
    return resolveParameterInputValues(manifest, values);
  } catch (error) {
    throw refusal(messageOf(error), error);
  }
}

function holdsNumericText(value: JsonValue): boolean {
  if (typeof value === 'string') return /^\s*[+-]?[.,]?\d/.test(value);
  return typeof value === 'object' && value !== null && Object.values(value).some(holdsNumericText);
}

function refusal(message: string, cause?: unknown): KernelBuildError {
  return new KernelBuildError([{ message, code: 'RUNTIME', type: 'runtime', severity: 'error' }], {
    cause,
  });
}

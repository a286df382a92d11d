import { messageOf, type JsonObject, type JsonValue } from '@zorlen/core';
import type { ParameterManifest } from '@zorlen/types';
import type { KernelResult } from '../../contracts/results.ts';
import { KernelBuildError } from '../../kernel-services/kernel-issues.ts';
import { textsForNumbers, unitlessTextParameter } from './unit-text.ts';

/**
 * The values that a kernel is called with, where middleware may have added texts such as "1 [in_i]".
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
  if (textsForNumbers(manifest.legacyProjection, values).length === 0) return values;
  const { resolveParameterInputValues } = await import('@zorlen/parameters');
  await refuseUnitlessTexts(manifest, values);
  return orRefusal(() => resolveParameterInputValues(manifest, values));
}

/** A text such as "1 [in_i]" becomes a number in its field's unit. */
export async function numbersForTexts(
  manifest: ParameterManifest,
  values: JsonObject,
): Promise<JsonObject> {
  const { valuesInModelUnits } = await import('@zorlen/parameters');
  await refuseUnitlessTexts(manifest, values);
  return orRefusal(() => valuesInModelUnits(manifest, values));
}

async function refuseUnitlessTexts(manifest: ParameterManifest, values: JsonObject): Promise<void> {
  const unitless = await unitlessTextParameter(manifest, manifest.legacyProjection, values);
  if (!unitless) return;
  const { pointer, text } = unitless;
  throw refusal(
    `Parameter ${pointer} has no unit, so "${text}" can't be read. Give a number alone.`,
  );
}

function holdsNumericText(value: JsonValue): boolean {
  if (typeof value === 'string') return /^\s*[+-]?[.,]?\d/.test(value);
  return typeof value === 'object' && value !== null && Object.values(value).some(holdsNumericText);
}

/** Whoever asked for the values is at fault, and not the model. */
export function orRefusal<Result>(work: () => Result): Result {
  try {
    return work();
  } catch (error) {
    throw refusal(messageOf(error), error);
  }
}

function refusal(message: string, cause?: unknown): KernelBuildError {
  const issue = {
    message,
    code: 'PARAMETERS_INVALID',
    type: 'runtime',
    severity: 'error',
  } as const;
  return new KernelBuildError([issue], { cause });
}

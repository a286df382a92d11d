import {
  assertBoundedJson,
  isAtOrBelow,
  isPlainRecord,
  layOver,
  type JsonObject,
} from '@zorlen/core';
import type { ParameterDiagnostic, ParameterManifest } from '@zorlen/types';
import { ParameterAdmissionError, refuse } from './admission-error.ts';
import { parameterLimits, rootResource } from './dialect.ts';
import { prepareValueCheck, refuseFaults, type ValueCheck } from './value-check.ts';

/**
 * Throws a `ParameterAdmissionError` unless a model can run with these values. Fields that are left out
 * have their defaults, so the values are judged together with them.
 */
export function admitParameterValues(manifest: ParameterManifest, values: unknown): void {
  assertBoundedJson(values, parameterLimits);
  if (!isPlainRecord(values)) {
    return refuse('INVALID_SCHEMA', 'parameter values must be an object');
  }
  if (Object.keys(values).length === 0) return;
  const check = valueCheckOf(manifest);
  const faults = check(layOver(manifest.defaults, values as JsonObject));
  // Values of another alternative may be complete on their own, but not fit beside the defaults.
  if (faults.length > 0 && check(values as JsonObject).length > 0) refuseFaults(faults);
}

/** Throws when the model can't take one of these fields' values. What the others hold doesn't matter. */
export function admitFieldValues(
  manifest: ParameterManifest,
  values: JsonObject,
  pointers: readonly string[],
): void {
  const [first, ...others] = misfitsIn(manifest, values).filter(({ instancePointer }) =>
    pointers.some((field) => isAtOrBelow(instancePointer, field)),
  );
  if (first) throw new ParameterAdmissionError([first, ...others]);
}

export type Misfit = ParameterDiagnostic & { readonly instancePointer: string };

/** What a model can't take of the values, which may be incomplete. */
export function misfitsIn(manifest: ParameterManifest, values: JsonObject): Misfit[] {
  const faults = valueCheckOf(manifest)(layOver(manifest.defaults, values));
  return faults.map(({ pointer, message }) => ({
    code: 'INVALID_SCHEMA',
    message,
    resource: rootResource,
    pointer: '',
    instancePointer: pointer,
  }));
}

const preparedChecks = new WeakMap<ParameterManifest, ValueCheck>();

function valueCheckOf(manifest: ParameterManifest): ValueCheck {
  const prepared = preparedChecks.get(manifest);
  if (prepared) return prepared;
  const check = prepareValueCheck(manifest, manifest.bindings);
  // Only what can't change any more keeps its check.
  if (Object.isFrozen(manifest)) preparedChecks.set(manifest, check);
  return check;
}

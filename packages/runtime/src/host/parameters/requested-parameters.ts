import { formatPointer, type JsonObject } from '@zorlen/core';
import type { KernelIssue, ParameterManifest } from '@zorlen/types';
import { numbersForTexts, orRefusal } from './executable-parameters.ts';

export interface RequestedParameters {
  /** What is laid over the saved values. */
  readonly fields: JsonObject;
  /** Warnings. */
  readonly issues: readonly KernelIssue[];
  /** Adds to all the others the values that aren't laid over them. Throws if the model doesn't take what was asked for. */
  complete(parameters: JsonObject): Promise<JsonObject>;
}

/**
 * Reads the values that a caller asks for. Models ignore what they don't know and seldom check the rest, so whoever
 * misspells a name would be given another variant of the model as the one that they wanted: such is refused.
 *
 * Who follows a model's edits gives values by the description of some edit before. There, what no longer fits is left
 * out, like saved values.
 */
export async function readRequestedParameters(
  manifest: ParameterManifest,
  requested: JsonObject,
  { followsEdits }: { readonly followsEdits: boolean },
): Promise<RequestedParameters> {
  const {
    admitFieldValues,
    sortRequestedValues,
    unknownParameterError,
    withoutMisfits,
    withValuesAt,
  } = await import('@zorlen/parameters');
  const { fields, places, undeclared, unknown } = sortRequestedValues(manifest, requested);
  const values = await numbersForTexts(manifest, fields);
  if (followsEdits) {
    const fitting = withoutMisfits(manifest, values);
    return {
      fields: fitting.values,
      issues: fitting.misfits.map(({ instancePointer, message }) => ({
        message: `The value of ${instancePointer} is not used: ${message}.`,
        code: 'PARAMETERS_INVALID',
        type: 'runtime',
        severity: 'warning',
      })),
      complete: async (parameters) => ({ ...parameters, ...undeclared }),
    };
  }
  orRefusal(() => {
    if (unknown[0] !== undefined) throw unknownParameterError(manifest, unknown[0]);
  });
  const pointers = [...Object.keys(values).map((name) => formatPointer([name])), ...places.keys()];
  return {
    fields: values,
    issues: [],
    async complete(parameters) {
      const placed = orRefusal(() => withValuesAt(manifest, parameters, places));
      const completed = places.size > 0 ? await numbersForTexts(manifest, placed) : placed;
      orRefusal(() => admitFieldValues(manifest, completed, pointers));
      return { ...completed, ...undeclared };
    },
  };
}

import type { JsonObject } from '@zorlen/core';
import type { KernelFailure } from '../../contracts/results.ts';
import type { EvaluationArtifact } from '../documents/records.ts';
import { resolveCreateOptions } from '../options/option-admission.ts';
import { nativeHandleKeyOf } from './build-identity.ts';
import type { EvaluationSlot } from './evaluation-slot.ts';
import { createEvaluationSlot } from './native-handles.ts';

/**
 * The build that a view or an export shows. That is the evaluation's own, unless their options shape the
 * geometry otherwise: then it is another one, which may still have to be built.
 */
export function selectBuild(
  artifact: EvaluationArtifact,
  chosen: { readonly renderOptions?: JsonObject; readonly exportOptions?: JsonObject },
): { readonly success: true; readonly build: EvaluationSlot } | KernelFailure {
  const { slot, inputs } = artifact;
  const { owner, sources, buildInput } = slot;
  const renderOptions = { ...inputs.evaluateOptions, ...chosen.renderOptions };
  const created = resolveCreateOptions(renderOptions, chosen.exportOptions, owner);
  if (!created.success) return created;

  const key = nativeHandleKeyOf(sources, inputs.parameters, created.input.options);
  const known = [slot, artifact.variant].find((build) => build?.nativeHandleKey === key);
  if (known) return { success: true, build: known };
  artifact.variant = createEvaluationSlot(owner, {
    sources,
    nativeHandleKey: key,
    buildInput: buildInput && { ...buildInput, ...created.input },
  });
  return { success: true, build: artifact.variant };
}

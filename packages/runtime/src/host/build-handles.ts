/*
 * Finds or builds the geometry for a view or an export. The options are merged and resolved first,
 * since they go into the key by which a build is recognised. A build with that key is materialized
 * again; otherwise a variant is built from the evaluation's input and kept on the artifact for the
 * next call.
 */
import type { JsonObject } from '@zorlen/core';
import type { KernelRuntime } from '../contracts/kernel-runtime.ts';
import type { KernelFailure } from '../contracts/results.ts';
import { nativeHandleKeyOf, sourceRevisionOf } from './build-identity.ts';
import type { DocumentWork } from './document-work.ts';
import { entryPathOf } from './geometry-file.ts';
import { createEvaluationSlot, sourceChanged, type MaterializedHandle } from './native-handles.ts';
import { resolveCreateOptions } from './option-admission.ts';
import type { DocumentInputs, EvaluationArtifact } from './state.ts';

/** An evaluation as far as its geometry can be built from it. */
export interface BuildSource {
  readonly inputs: DocumentInputs;
  readonly artifact: EvaluationArtifact;
}

/**
 * The geometry that a view or an export shows. That is the evaluation's own build, unless their options shape
 * it otherwise.
 */
export async function handleFor(
  { handles, revisions }: Pick<DocumentWork, 'handles' | 'revisions'>,
  { inputs, artifact }: BuildSource,
  chosen: { readonly renderOptions?: JsonObject; readonly exportOptions?: JsonObject },
  runtime: KernelRuntime,
): Promise<MaterializedHandle | KernelFailure> {
  const { slot, sources } = artifact;
  const { owner } = slot;
  // Later spreads win: evaluated with { a: 1, b: 2 } and viewed with { b: 3 }, the model gets { a:
  // 1, b: 3 }.
  const renderOptions = { ...inputs.evaluateOptions, ...chosen.renderOptions };
  const created = resolveCreateOptions(renderOptions, chosen.exportOptions, owner);
  if (!created.success) return created;

  const pinned = sourceRevisionOf(entryPathOf(owner.file), sources);
  const key = nativeHandleKeyOf(sources, inputs.parameters, created.input.options);
  const known = [slot, artifact.variant].find((build) => build?.nativeHandleKey === key);
  if (known || !slot.buildInput) return handles.materialize(known ?? slot, runtime, pinned);

  // A new build has to come from the files that were evaluated, so they are compared before the
  // kernel runs.
  if (!(await revisions.pinnedSourceStillMatches(pinned))) return sourceChanged();
  const variant = createEvaluationSlot(owner, key);
  const built = await handles.build(variant, { ...slot.buildInput, ...created.input }, runtime);
  // Binding comes before the check for success, because it also clears the handle of a failed
  // build.
  handles.bindNativeHandleSlots(variant, built);
  if (!built.success) return built;
  // One variant is kept. Asking for options A, then B, then A again builds A twice, as B took its
  // place. A failed build returns above and leaves the former variant.
  artifact.variant = variant;
  return { success: true, handle: variant.live?.handle };
}

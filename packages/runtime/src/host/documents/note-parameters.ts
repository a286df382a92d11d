import type { ParameterManifest } from '@zorlen/types';
import { parameterFactsOf } from '../../observation/parameter-facts.ts';
import { sourceRevisionOf } from '../builds/build-identity.ts';
import type { EvaluationSlot } from '../builds/evaluation-slot.ts';
import { entryPathOf } from '../sources/geometry-file.ts';
import type { DocumentWork } from './document-work.ts';
import type { EvaluationArtifact } from './records.ts';

/**
 * Notes how the parameters of an evaluation are used. That takes a description of the model, which nobody asks for
 * just to observe it: the latest one has to do.
 */
export async function noteParameters(
  { lane, parameters: { latestManifest } }: Pick<DocumentWork, 'lane' | 'parameters'>,
  { slot, inputs }: EvaluationArtifact,
): Promise<void> {
  const notes = lane.running?.root?.notes;
  if (!notes || !latestManifest || !describes(latestManifest, slot)) return;
  const { parameters } = slot.buildInput ?? inputs;
  try {
    notes.parameters = await parameterFactsOf(latestManifest, parameters);
  } catch {
    // What can't be observed isn't told. The model is built all the same.
  }
}

function describes({ scope, identity }: ParameterManifest, slot: EvaluationSlot): boolean {
  const entryPath = entryPathOf(slot.owner.file);
  const { files } = sourceRevisionOf(entryPath, slot.sources);
  return (
    scope.kind === 'source' &&
    scope.entry === entryPath &&
    Object.entries(identity.sourceFiles).every(([path, digest]) => files[path] === digest)
  );
}

import { messageOf, sha256Hex } from '@zorlen/core';
import type { KernelIssue } from '@zorlen/types';
import type { KernelResult } from '../../contracts/results.ts';
import { currentHashes } from '../sources/source-revisions.ts';
import { isCurrent, type Claim } from './currency.ts';
import { writeStage, type DocumentWork } from './document-work.ts';
import type { DocumentInputs, EvaluationArtifact } from './records.ts';

interface Attempt extends Claim {
  readonly transient: boolean;
  readonly inputs: DocumentInputs;
}

/**
 * Brings the files that the model wrote up to date, also when its build was there already. What can't be written is told
 * beside the build.
 */
export async function writeModelFiles(
  work: DocumentWork,
  attempt: Attempt,
  built: KernelResult<EvaluationArtifact>,
): Promise<KernelResult<EvaluationArtifact>> {
  if (!built.success || built.data.writtenFiles.length === 0 || !isToLast(attempt)) return built;
  const { document } = attempt;
  const { writtenFiles } = built.data;
  const paths = writtenFiles.map(({ path }) => path);
  const present = await currentHashes(work.services.filesystem, paths);
  const issues: KernelIssue[] = [];
  for (const { path, content } of writtenFiles) {
    if (present.get(path) === sha256Hex(content)) continue;
    try {
      await writeStage(work, { [path]: content }, document);
    } catch (error) {
      const message = `The model's file "${path}" could not be written: ${messageOf(error)}`;
      issues.push({ message, code: 'RUNTIME', type: 'runtime', severity: 'warning' });
    }
  }
  // The model may have looked for them before. It isn't built again for what it wrote itself.
  document.watchPaths = await work.revisions.hashesOf([...document.watchPaths.keys()]);
  return { ...built, issues: [...built.issues, ...issues] };
}

/** Who only tries other values, such as an agent, doesn't change the project by it. */
function isToLast(attempt: Attempt): boolean {
  const { document, transient, inputs } = attempt;
  const hasSavedValues = Object.keys(inputs.parameters).length === 0;
  return !transient && (document.watch || hasSavedValues) && isCurrent(attempt);
}

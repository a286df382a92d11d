import type { WorkerState } from '../state.ts';
import type { DocumentRecord, Evaluation } from './records.ts';

/** Keeps an evaluation for an export, also one that is still to come: edits don't take it away. */
export interface EvaluationPin {
  readonly evaluation: Promise<Evaluation>;
  release(): void;
}

/**
 * Pins the latest lasting evaluation. `evaluateAgain` is called when something transient took its place, or was the
 * first to see that files have changed.
 */
export function pinLastingEvaluation(
  { pinnedEvaluations }: Pick<WorkerState, 'pinnedEvaluations'>,
  document: DocumentRecord,
  evaluateAgain: () => void,
): EvaluationPin {
  const unpin = (evaluation: Evaluation) => {
    const others = (pinnedEvaluations.get(evaluation) ?? 1) - 1;
    if (others > 0) pinnedEvaluations.set(evaluation, others);
    else pinnedEvaluations.delete(evaluation);
  };
  const { committed, committedInputs } = document;
  const isComing = document.pendingCommitted?.controller.signal.aborted === false;
  if (!isComing && committed?.inputs === committedInputs && hasLatestFiles(committed, document)) {
    pinnedEvaluations.set(committed, (pinnedEvaluations.get(committed) ?? 0) + 1);
    return { evaluation: Promise.resolve(committed), release: () => unpin(committed) };
  }
  if (!isComing) evaluateAgain();
  const pending = document.pendingCommitted!;
  pending.pins += 1;
  return {
    evaluation: pending.completion.promise,
    release() {
      if (pending.evaluation) unpin(pending.evaluation);
      else pending.pins -= 1;
    },
  };
}

function hasLatestFiles({ files }: Evaluation, { watchPaths }: DocumentRecord): boolean {
  return [...files].every(([path, hash]) => (watchPaths.get(path) ?? hash) === hash);
}

import type { RevisionRow } from '@zorlen/revisions/channel';
import { changeWordsOf } from '../project/revision-words.ts';
import type { ProjectHistory } from '../project/project-history.ts';
import { ChangedFiles, type ChangedFile } from './changed-files.tsx';
import { useAnswer } from './use-answer.ts';

interface ReturnHereProps {
  readonly row: RevisionRow;
  readonly history: ProjectHistory;
  /** What a return would change. */
  readonly changes: readonly ChangedFile[] | undefined;
}

/** What differs between the files as they are saved and a point of the history. */
export function useChangesTo(
  revisionId: string | undefined,
  history: ProjectHistory,
): readonly ChangedFile[] | undefined {
  const { headRevisionId: from } = history.status.value ?? {};
  return useAnswer(
    () =>
      from === undefined || revisionId === undefined || from === revisionId
        ? undefined
        : history.ask({ type: 'changes', from, to: revisionId }),
    [history, from, revisionId],
  );
}

/** Offers to return to a point of the history, and tells what that would change. */
export function ReturnHere({ row: { revisionId }, history, changes }: ReturnHereProps) {
  const { headRevisionId, restore } = history.status.value ?? {};
  if (headRevisionId === revisionId || history.isOnNoBranch.value) return null;
  return (
    <div class="return-here">
      <button
        type="button"
        disabled={restore?.busy}
        onClick={() => void history.ask({ type: 'restore', revisionId })}
      >
        Return to this point
      </button>
      <ChangedFiles files={changes} none="All files are the same now." />
    </div>
  );
}

/** Takes back what was done last, which may be a restore. */
export function UndoButton({ history }: Pick<ReturnHereProps, 'history'>) {
  const { restore, headRevisionId } = history.status.value ?? {};
  const last = useAnswer(() => history.ask({ type: 'lastChange' }), [history, headRevisionId]);
  if (!restore) return null;
  return (
    <button
      type="button"
      disabled={restore.busy}
      onClick={() => void history.ask({ type: 'undo' })}
    >
      {last ? `Undo: ${changeWordsOf(last)}` : 'Undo my last change'}
    </button>
  );
}

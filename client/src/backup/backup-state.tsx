import type { Workspace } from '../workspace/workspace.ts';
import { wordsOf } from './words.ts';

/** Tells in the window's bar whether the project is backed up, once it has a backup. */
export function BackupState({ workspace }: { readonly workspace: Workspace }) {
  const { value: status } = workspace.history.status;
  const { short, long, isProblem } = status
    ? wordsOf(status.sync)
    : { short: '', long: '', isProblem: false };
  if (short === '') return null;
  return (
    <button
      id="backup-state"
      type="button"
      class={isProblem ? 'problem' : undefined}
      title={long}
      onClick={() => workspace.openPanel('backup')}
    >
      {short}
    </button>
  );
}

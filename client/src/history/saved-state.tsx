/*
 * Shows two buttons in the window's bar, one for the branch and one for the state of saving. A
 * text that is stuck in an editor takes precedence over the words of the history, since those know
 * only of what is in the files. The same check decides where the click leads: to that text or to
 * the history.
 */
import { fileNameOf } from '@zorlen/core';
import type { TextFile } from '../editor/text-file.ts';
import type { Workspace } from '../workspace/workspace.ts';

/**
 * Tells in the window's bar whether the project is saved, and on which branch, and leads to its history, or to a text that
 * isn't in the files yet.
 */
export function SavedState({ workspace }: { readonly workspace: Workspace }) {
  const { branches, status, words } = workspace.history;
  const { value: stuck } = workspace.texts.stuck;
  const { short, long } = stuck ? { short: 'Not saved', long: reasonFor(stuck) } : words.value;
  const { line } = status.value ?? {};
  return (
    <>
      {line && branches.value.length > 1 && (
        <button
          id="branch-name"
          type="button"
          title={`These are the files of the branch ${line.name}`}
          onClick={() => workspace.openPanel('branches')}
        >
          {line.name}
        </button>
      )}
      <button
        id="saved-state"
        type="button"
        title={long}
        hidden={short === ''}
        onClick={() => (stuck ? workspace.openFile(stuck.path) : workspace.openPanel('history'))}
      >
        {short}
      </button>
    </>
  );
}

/**
 * Gives the reason by the text's state. A conflict without `theirs` is told as a file that is
 * gone, and a conflict with it as a change by another program.
 */
function reasonFor({ path, state }: TextFile): string {
  const what = `What you have typed in “${fileNameOf(path)}” isn’t saved.`;
  if (state.value.name === 'failed') return `${what} ${state.value.problem}`;
  const isGone = state.value.name === 'conflict' && !state.value.theirs;
  return isGone
    ? `${what} The file isn’t there any more.`
    : `${what} Another program has changed the file, too, and you have to choose.`;
}

import type { Workspace } from '../workspace/workspace.ts';

/** Tells in the window's bar whether the project is saved, and leads to its history. */
export function SavedState({ workspace }: { readonly workspace: Workspace }) {
  const { short, long } = workspace.history.words.value;
  return (
    <button
      id="saved-state"
      type="button"
      title={long}
      hidden={short === ''}
      onClick={() => workspace.openPanel('history')}
    >
      {short}
    </button>
  );
}

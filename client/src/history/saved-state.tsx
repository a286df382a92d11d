import type { Workspace } from '../workspace/workspace.ts';

/** Tells in the window's bar whether the project is saved, and on which branch, and leads to its history. */
export function SavedState({ workspace }: { readonly workspace: Workspace }) {
  const { status, words } = workspace.history;
  const { short, long } = words.value;
  const { line, branches = [] } = status.value ?? {};
  return (
    <>
      {line && branches.length > 1 && (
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
        onClick={() => workspace.openPanel('history')}
      >
        {short}
      </button>
    </>
  );
}

/*
 * Shows a saved turn as a folded list of its changed files, with a button that leads to its
 * revision. Once drawn, it also has the workspace show the first of those files, though only if
 * the turn was saved on the branch that the history is on now. The button looks the revision up
 * before it opens the panel, and tells the person when it is gone.
 */
import { modelOfRecord } from '@zorlen/revisions/channel';
import { useEffect } from 'preact/hooks';
import { showNotice } from '../notice/state.ts';
import { nameOfFile } from '../project/revision-words.ts';
import { reasonOf } from '../reason-of.ts';
import type { Workspace } from '../workspace/workspace.ts';
import type { Entry } from './transcript.ts';

interface SavedTurnProps {
  readonly turn: Extract<Entry, { readonly kind: 'saved' }>;
  readonly workspace: Workspace;
}

/** What a turn has changed, and the way to it in the history. */
export function SavedTurn({ turn, workspace }: SavedTurnProps) {
  const { paths, revisionId, branch } = turn;
  const [path = ''] = paths;
  const { history } = workspace;
  // The first model of a project may lie in a folder that nobody has opened.
  const isHere = branch === undefined || branch === history.status.value?.line?.name;
  // Runs again when the history moves to the turn's branch, as isHere then turns true. A failure
  // stays silent here, since no click led to it.
  useEffect(() => {
    if (isHere) workspace.showFirstOf(paths).catch(() => undefined);
  }, [workspace, paths, isHere]);
  const show = async () => {
    const isThere = await history.find(revisionId);
    if (isThere) workspace.openPanel('earlier');
    else showNotice('The history doesn’t have this any more.');
  };
  return (
    <details class="saved">
      <summary>
        <span>Saved</span>{' '}
        <span class="object">
          {paths.length === 1 ? (modelOfRecord(path) ?? path) : `${paths.length} files`}
        </span>{' '}
        {branch !== undefined && <span class="branch">on {branch}</span>}
      </summary>
      <ul>
        {paths.map((one) => (
          <li key={one}>{nameOfFile(one)}</li>
        ))}
      </ul>
      <button
        type="button"
        onClick={() => {
          show().catch((error: unknown) => showNotice(reasonOf(error)));
        }}
      >
        Show what changed
      </button>
    </details>
  );
}

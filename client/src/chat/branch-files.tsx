import type { ProjectHistory } from '../project/project-history.ts';
import type { ChatState } from './state.ts';

interface BranchFilesProps {
  readonly state: ChatState;
  readonly history: ProjectHistory;
}

/** Leads to the files of a chat that works on a branch of its own, and back. */
export function BranchFiles({ state, history }: BranchFilesProps) {
  const { value: branch } = state.branch;
  if (branch === undefined || branch === history.status.value?.line?.name) return null;
  const isSeen = history.otherBranch.value === branch;
  return (
    <p class="branch-files">
      This chat works on {branch}.{' '}
      <button type="button" onClick={() => history.lookAt(isSeen ? undefined : branch)}>
        {isSeen ? 'Back to my files' : 'Show its files'}
      </button>
    </p>
  );
}

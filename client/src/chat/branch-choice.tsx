import { showNotice } from '../notice/state.ts';
import type { ProjectHistory } from '../project/project-history.ts';
import { reasonOf } from '../reason-of.ts';
import type { ChatState } from './state.ts';

interface BranchChoiceProps {
  readonly state: ChatState;
  readonly history: ProjectHistory;
  readonly isWorking: boolean;
}

/** On which branch the agent works. On another one, the files that the person sees stay as they are. */
export function BranchChoice({ state, history, isWorking }: BranchChoiceProps) {
  const { value: status } = history.status;
  const { value: chosen } = state.branch;
  const names = history.branches.value
    .map(({ name }) => name)
    .filter((name) => name !== status?.line?.name);
  if (!state.chat.value) return null; // it would be chosen for none
  if (names.length === 0 && chosen === undefined) return null;
  const isElsewhere = chosen !== undefined && chosen !== status?.line?.name;
  if (isElsewhere && !names.includes(chosen)) names.push(chosen); // it may be gone
  return (
    <select
      aria-label="Branch"
      title="Where the agent works"
      disabled={isWorking}
      value={isElsewhere ? chosen : ''}
      onChange={({ currentTarget: { value } }) => {
        state
          .workOn(value || undefined)
          .catch((error: unknown) => showNotice(`The branch wasn’t chosen. ${reasonOf(error)}`));
      }}
    >
      <option value="">These files</option>
      {names.map((name) => (
        <option key={name}>{name}</option>
      ))}
    </select>
  );
}

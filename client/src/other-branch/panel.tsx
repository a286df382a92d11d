/*
 * Shows the branch that `history.otherBranch` names: the chosen model as it is there, and the
 * files that differ from the person's head revision. The history's status tells whether an agent
 * is at work, which changes the words and what the model's view depends on. Going back clears the
 * name, after which only a hint is left.
 */
import { useEffect } from 'preact/hooks';
import { ChangedFiles } from '../branches/changed-files.tsx';
import { useAnswer } from '../branches/use-answer.ts';
import { ModelInFolder } from '../earlier/model-in-folder.tsx';
import type { PanelProps } from '../panels.ts';

/** Shows the files of another branch, also while an agent works in them. The person's own stay as they are. */
export function Panel({ workspace, scope }: PanelProps) {
  const { history, chosenModel } = workspace;
  const { value: name } = history.otherBranch;
  const { branches = [], headRevisionId: from } = history.status.value ?? {};
  const branch = branches.find((one) => one.name === name);
  // A branch that the status doesn't list yet counts as one without an agent.
  const isAgentThere = (branch?.leaseChatIds.length ?? 0) > 0;
  // A branch that has no local head is compared by its remote one. While neither is known, no
  // changes are asked for.
  const head = branch?.head ?? branch?.remoteHead;
  const changes = useAnswer(
    () =>
      head === undefined
        ? undefined
        : history.ask({ type: 'changes', to: head, ...(from !== undefined && { from }) }),
    [history, from, head],
  );
  const { value: path } = chosenModel;
  // It stands before the early return, because hooks have to run in the same order at each render.
  // When the scope ends, the look at the branch ends with it.
  useEffect(() => scope.own(() => history.lookAt(undefined)), [scope, history]);
  if (name === undefined) return <p class="hint">Choose a branch under “Branches” to see it.</p>;
  return (
    <div id="other-branch">
      <header>
        <p>
          These are the files of <b>{name}</b>
          {isAgentThere && ', where an agent works'}. Yours stay as they are.
        </p>
        <button type="button" onClick={() => history.lookAt(undefined)}>
          Back to my files
        </button>
      </header>
      <div class="model">
        {path === undefined ? (
          <p class="hint">Choose a model to see it as it is there.</p>
        ) : (
          <ModelInFolder
            path={path}
            openFolder={() => history.ask({ type: 'openBranch', branch: name })}
            // The agent's folder has what it changes. Without one, what was saved last is shown.
            values={[history, name, isAgentThere || head]}
            waitingWords="The files are being opened …"
            failure="The model can’t be shown as it is there."
            openPlace={(file, line) => workspace.openPlace(file, line)}
            scope={scope}
          />
        )}
      </div>
      <ChangedFiles
        files={changes}
        words="Different from yours"
        none={
          isAgentThere
            ? 'What the agent changes is saved once it is done.'
            : 'All files are the same there.'
        }
      />
    </div>
  );
}

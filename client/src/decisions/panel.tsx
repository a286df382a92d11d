import { useSignal } from '@preact/signals';
import { useMemo } from 'preact/hooks';
import { isSurelyModelName } from '../model/model-names.ts';
import { showNotice } from '../notice/state.ts';
import type { PanelProps } from '../panels.ts';
import type { Workspace } from '../workspace/workspace.ts';
import { Decisions, type AgentTask, type Side } from './state.ts';
import { TwoShapes } from './two-shapes.tsx';
import { TwoTexts } from './two-texts.tsx';

/** Shows what two sides made of the same files, and has the person decide file by file. */
export function Panel({ workspace, scope }: PanelProps) {
  const { history } = workspace;
  const decisions = useMemo(
    () => new Decisions(history, scope, (task) => void giveToAgent(workspace, task)),
    [history, scope, workspace],
  );
  const chosenPath = useSignal<string | undefined>(undefined);
  const { value: conflict } = decisions.conflict;
  const { resolution } = conflict ?? {};
  if (!conflict) return <p class="hint">Nothing waits for your decision.</p>;
  if (!resolution?.labels) return <p class="hint">Both sides are being read …</p>;

  const { paths, labels, busy, finishing, ready, reason } = resolution;
  const [ours = '', theirs = ''] = labels;
  const shown = paths.find(({ path }) => path === chosenPath.value) ?? paths[0];
  const names: Readonly<Record<Side, string>> = {
    ours: `as in ${ours}`,
    theirs: `as in ${theirs}`,
    editor: 'as you wrote it',
  };
  return (
    <div id="decisions">
      <header>
        <p>
          {ours === theirs
            ? `You edited files that changed in ${ours} meanwhile.`
            : `${ours} and ${theirs} changed the same files, each in its way.`}{' '}
          Nothing changes in {conflict.into} until you have decided about all of them.
        </p>
        <button type="button" disabled={busy} onClick={() => void decisions.askAgent()}>
          Let the agent decide …
        </button>
        <button
          type="button"
          class="main"
          disabled={!ready || busy}
          onClick={() => void decisions.finish()}
        >
          {finishing ? 'Saving …' : 'Save these decisions'}
        </button>
      </header>
      {reason !== undefined && (
        <p class="problem" role="alert">
          {reason}
        </p>
      )}
      <ul class="paths">
        {paths.map(({ path, side }) => (
          <li key={path}>
            <button
              type="button"
              aria-current={path === shown?.path ? 'true' : undefined}
              onClick={() => {
                chosenPath.value = path;
              }}
            >
              {path}
              <span class="side">{side ? names[side] : 'undecided'}</span>
            </button>
          </li>
        ))}
      </ul>
      {shown && isSurelyModelName(shown.path) && decisions.sides.value && (
        <TwoShapes
          key={shown.path}
          path={shown.path}
          labels={ours === theirs ? { ours: 'Yours', theirs: 'Saved' } : { ours, theirs }}
          sides={decisions.sides.value.sides}
          workspace={workspace}
          scope={scope}
        />
      )}
      {shown && (
        <TwoTexts
          key={`${conflict.revisionId} ${shown.path}`}
          path={shown.path}
          keys={shown.keys ?? []}
          labels={{ ours, theirs }}
          sides={decisions.sides.value}
          onChoose={(side, content) => void decisions.choose(shown.path, side, content)}
        />
      )}
    </div>
  );
}

/** The person sends the words, and may add to them. */
async function giveToAgent(workspace: Workspace, { branch, paths }: AgentTask): Promise<void> {
  workspace.openPanel('chat');
  const { beginChat } = await import('../chat/panel.tsx');
  const words = `Two people changed the same lines of ${paths.join(', ')}. Both versions stand there between conflict markers. Decide what fits together, and leave no markers.`;
  beginChat(workspace, branch, words);
  showNotice(`Send this to the agent. Once it is done, merge ${branch} under “Branches”.`);
}

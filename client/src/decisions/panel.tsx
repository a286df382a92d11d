/*
 * Shows the conflict that waits for a decision: its files with the side chosen for each, the
 * shapes of the model and the texts of the shown file. Decisions reads the conflict and sends the
 * choices, while what the person types is kept per workspace, outside the component. Saving is
 * possible once the resolution is ready, nothing is busy and no file is reopened. The agent's way
 * is longer: askAgent only sends a request, and a later event has Decisions call giveToAgent,
 * which opens the chat with the task in words.
 */
import { useSignal } from '@preact/signals';
import { modelOfRecord, type ConflictRead } from '@zorlen/revisions/channel';
import { useMemo } from 'preact/hooks';
import { isSurelyModelName, isWrittenByProgram } from '../model/model-names.ts';
import { showNotice } from '../notice/state.ts';
import type { PanelProps } from '../panels.ts';
import { wordsOfSides } from '../project/side-words.ts';
import { reasonOf } from '../reason-of.ts';
import { ViewerState } from '../viewer/state.ts';
import type { Workspace } from '../workspace/workspace.ts';
import { valuesInWords } from './saved-values.ts';
import { Decisions, type AgentTask } from './state.ts';
import { TwoShapes } from './two-shapes.tsx';
import { TwoTexts } from './two-texts.tsx';
import { WrittenTexts } from './written-texts.ts';

/** What was written is there when the panel opens again. */
const writtenTexts = new WeakMap<Workspace, WrittenTexts>();

/** Shows what two sides made of the same files, and has the person decide file by file. */
export function Panel({ workspace, scope }: PanelProps) {
  const { history } = workspace;
  // Decisions starts effects that live as long as the scope, and one of them reads the conflict.
  // Made anew at each render, they would pile up and read it again and again.
  const decisions = useMemo(
    () => new Decisions(history, scope, (task, sides) => void giveToAgent(workspace, task, sides)),
    [history, scope, workspace],
  );
  // Made once for each workspace. As the map is weak, the texts don't keep a workspace alive that
  // nothing else holds.
  const written = writtenTexts.getOrInsertComputed(
    workspace,
    ({ project }) => new WrittenTexts(project.root),
  );
  // The first viewer is for theirs and the second for ours, the order in which TwoShapes draws the
  // sides.
  const viewers = useMemo(() => [new ViewerState(scope), new ViewerState(scope)] as const, [scope]);
  const chosenPath = useSignal<string | undefined>(undefined);
  const { value: conflict } = decisions.conflict;
  const { resolution } = conflict ?? {};
  if (!conflict) return <p class="hint">Nothing waits for your decision.</p>;
  if (!resolution?.labels) return <p class="hint">Both sides are being read …</p>;

  const { paths, labels, computers, ready, reason } = resolution;
  // The local signal is already set while typed text is being saved, before the request to finish
  // goes out. Without it the buttons would stay enabled during that time.
  const isFinishing = resolution.finishing || decisions.isFinishing.value;
  const isBusy = resolution.busy || isFinishing;
  const [ours = '', theirs = ''] = labels;
  const hasBranches = history.branches.value.length > 1;
  const words = wordsOfSides(resolution);
  // A chosen path that this conflict doesn't have falls back to the first one, so the choice needs
  // no reset when the next conflict comes up.
  const shown = paths.find(({ path }) => path === chosenPath.value) ?? paths[0];
  const read = decisions.sides.value;
  const sides = read?.revisionId === conflict.revisionId ? read : undefined; // not of the one before
  /** What two records of values have apart. Their units are known once the model is seen. */
  const valuesOf = (path: string): string | undefined => {
    const { ours: here, theirs: there } = sides?.files.find((file) => file.path === path) ?? {};
    // Only a record of values that both sides have can be compared. For any other file this gives
    // undefined, and its title is the plain path.
    if (modelOfRecord(path) === undefined || here === undefined || there === undefined) return;
    // The viewers hold the shown model, so its form says nothing about other paths. Those get the
    // units that their records name themselves, or none.
    const form = path === shown?.path ? viewers[0].model.value?.parameters.form.value : undefined;
    const { keys } = paths.find((one) => one.path === path) ?? {};
    // Theirs goes first, as in the shapes and the texts. An empty list of keys would ask for
    // nothing and give no words, so undefined is passed instead, and the default takes in all
    // differences.
    return valuesInWords([there, here], form ?? [], keys?.length ? keys : undefined);
  };
  const titleOf = (path: string): string => {
    const values = valuesOf(path);
    return values === undefined ? path : `${modelOfRecord(path)}: ${values}`;
  };
  // The revision is part of the name, so that a text written for one conflict isn't offered for
  // the same path in the next.
  const nameOf = (path: string) => `${conflict.revisionId} ${path}`;
  // A reopened file counts as undecided in the list and blocks saving, even where the resolution
  // still has a side for it.
  const isReopened = ({ path }: { readonly path: string }) =>
    written.reopened.value.has(nameOf(path));
  const values = shown && valuesOf(shown.path);
  // A record of values leads to the model it belongs to, and any other file to itself. The shapes
  // are shown if these two differ, or if the path is surely that of a model.
  const model = shown && (modelOfRecord(shown.path) ?? shown.path);
  return (
    <div id="decisions">
      <header>
        <p>
          {computers
            ? `Two ${computers.some(({ person }) => person) ? 'people' : 'computers'} changed the same files${hasBranches ? ` of ${ours}` : ''}, each in its way.`
            : ours === theirs
              ? `You edited files that changed${hasBranches ? ` in ${ours}` : ''} meanwhile.`
              : `${ours} and ${theirs} changed the same files, each in its way.`}{' '}
          Nothing changes in {hasBranches ? conflict.into : 'your files'} until you have decided
          about all of them.
        </p>
        <button type="button" disabled={isBusy} onClick={() => void decisions.askAgent()}>
          Let the agent decide …
        </button>
        <button
          type="button"
          class="main"
          disabled={!ready || isBusy || paths.some(isReopened)}
          onClick={() => void decisions.finish()}
        >
          {isFinishing ? 'Saving …' : 'Save these decisions'}
        </button>
      </header>
      {reason !== undefined && (
        <p class="problem" role="alert">
          {reasonOf(reason)}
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
              {titleOf(path)}
              <span class="side">
                {side === undefined || isReopened({ path })
                  ? 'undecided'
                  : side === 'editor'
                    ? 'as you wrote it'
                    : words[side].as}
              </span>
            </button>
          </li>
        ))}
      </ul>
      {model !== undefined && (model !== shown?.path || isSurelyModelName(model)) && sides && (
        <TwoShapes
          key={model}
          viewers={viewers}
          path={model}
          words={words}
          sides={sides.sides}
          workspace={workspace}
          scope={scope}
        />
      )}
      {shown && (
        <TwoTexts
          key={nameOf(shown.path)}
          title={titleOf(shown.path)}
          path={shown.path}
          isUnread={values !== undefined || isWrittenByProgram(shown.path)}
          keys={shown.keys ?? []}
          words={words}
          sides={sides}
          written={written}
          writtenAs={nameOf(shown.path)}
          onChoose={(side, content) => {
            // The name has to be the one given as writtenAs, under which the text was kept.
            written.settle(nameOf(shown.path));
            void decisions.choose(shown.path, side, content);
          }}
        />
      )}
    </div>
  );
}

/** The person sends the words, and may add to them. */
async function giveToAgent(
  workspace: Workspace,
  { branch, paths }: AgentTask,
  sides: ConflictRead | undefined,
): Promise<void> {
  workspace.openPanel('chat');
  const { beginChat } = await import('../chat/panel.tsx');
  beginChat(workspace, branch, taskInWords(paths, sides?.files ?? []));
  showNotice(`Send this to the agent. Once it is done, merge ${branch} under “Branches”.`);
}

/**
 * Sorts the paths by what the agent finds there and writes one sentence for each kind that occurs.
 * With a.scad changed in the same lines and b.stl to be taken whole, the first and the last
 * sentence are joined, and nothing is said of deleted files.
 */
function taskInWords(paths: readonly string[], files: ConflictRead['files']): string {
  const isLacking = (path: string) => files.some((file) => file.path === path && file.lacking);
  const isWhole = (path: string) => files.some((file) => file.path === path && file.chooseOne);
  const lacking = paths.filter(isLacking);
  // A deleted file has its own sentence and is left out here, or the agent would be told that both
  // sides have a version of it.
  const whole = paths.filter((path) => isWhole(path) && !isLacking(path));
  const marked = paths.filter((path) => !isWhole(path));
  const sentences = [
    marked.length > 0 &&
      `Two people changed the same lines of ${marked.join(', ')}. Both versions stand there between conflict markers. Decide what fits together, and leave no markers.`,
    lacking.length > 0 &&
      `One of them deleted ${lacking.join(', ')}, and the other one changed it. It is still there. Delete it if nothing needs it any more.`,
    whole.length > 0 &&
      `Both have a version of their own of ${whole.join(', ')}, and one of them lies there. See whether it fits the rest.`,
  ];
  // A kind without paths has left false in the list, which would otherwise end up as a word in the
  // message.
  return sentences.filter((sentence) => sentence !== false).join(' ');
}

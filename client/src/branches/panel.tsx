/*
 * Shows the branches of a project with what can be done to each, and the merges that wait for a
 * decision. Everything is drawn from the history's signals, so an action only sends its request
 * and the rows follow when the status changes. Opening a row mounts Offers, which asks what a
 * switch and a merge would change. New and changed names both pass through askForName, which turns
 * free words into a name that Git takes.
 */
import { useSignal } from '@preact/signals';
import type { BranchRow, ConflictRow } from '@zorlen/revisions/channel';
import { askForText, askToConfirm, type TextQuestion } from '../dialog/ask.tsx';
import { Menu, MenuEntry } from '../menu/menu.tsx';
import type { PanelProps } from '../panels.ts';
import { changeBranches } from '../project/history-notices.ts';
import type { ProjectHistory } from '../project/project-history.ts';
import { wordsOfSides } from '../project/side-words.ts';
import { branchNamedBy, problemOfName } from './branch-name.ts';
import { ChangedFiles } from './changed-files.tsx';
import { NoBranch } from './no-branch.tsx';
import { useAnswer } from './use-answer.ts';

/**
 * Looked up by branchVerb.operation for the heading, which relies on an operation being set
 * whenever branchVerb is busy.
 */
const doing = {
  merge: 'Merging',
  create: 'Creating',
  discard: 'Discarding',
  rename: 'Renaming',
  switch: 'Switching to',
} as const;

export function Panel({ workspace }: PanelProps) {
  const { history } = workspace;
  const { value: status } = history.status;
  // Has to come before the rest, which reads fields of the status. The history's own words go
  // first, and the fixed sentence fills in where they are empty.
  if (!status) {
    const { long } = history.words.value;
    return <p class="hint">{long || 'This project has no history yet.'}</p>;
  }
  // Replaces the whole list, so no row offers a switch or merge while the files are on no branch.
  if (history.isOnNoBranch.value) {
    return (
      <div id="branches">
        <NoBranch history={history} />
      </div>
    );
  }
  const { branchVerb, conflicts } = status;
  return (
    <div id="branches">
      {conflicts.length > 0 && (
        <section class="waiting">
          <h2>Waiting for your decision</h2>
          <ul>
            {conflicts.toReversed().map((conflict) => (
              <Waiting key={conflict.revisionId} conflict={conflict} />
            ))}
          </ul>
          <button type="button" class="main" onClick={() => workspace.openPanel('decisions')}>
            Decide …
          </button>
        </section>
      )}
      <header class="heading">
        <h2>
          {branchVerb.busy ? `${doing[branchVerb.operation!]} ${branchVerb.branch} …` : 'Branches'}
        </h2>
        <button type="button" disabled={branchVerb.busy} onClick={() => void beginBranch(history)}>
          New branch …
        </button>
      </header>
      <ul>
        {history.branches.value.map((branch) => (
          <Branch
            key={branch.name}
            branch={branch}
            history={history}
            current={status.line?.name}
            isBusy={branchVerb.busy}
          />
        ))}
      </ul>
    </div>
  );
}

/**
 * Names one undecided merge. With "side" as the second label, "main" as into and two paths it
 * reads "side into main: 2 files". Where the sides are computers, or both names are the same, into
 * stands alone. Without a resolution the count is left out too.
 */
function Waiting({ conflict }: { readonly conflict: ConflictRow }) {
  const { into, resolution } = conflict;
  const [, theirs] = resolution?.labels ?? [];
  const count = resolution?.paths.length;
  // Stays falsy unless the resolution tells of computers, and then holds the titles of both sides.
  const computers = resolution?.computers && wordsOfSides(resolution);
  return (
    <li>
      {theirs === undefined || theirs === into || computers ? into : `${theirs} into ${into}`}
      {count !== undefined && `: ${count} ${count === 1 ? 'file' : 'files'}`}
      {computers && (
        <p>
          {computers.ours.title}
          <br />
          {computers.theirs.title}
        </p>
      )}
    </li>
  );
}

/**
 * Shared by a row and its offers. The current name is undefined where the status has no line.
 */
interface BranchProps {
  readonly branch: BranchRow;
  readonly history: ProjectHistory;
  readonly current: string | undefined;
  readonly isBusy: boolean;
}

/**
 * One row of the list. Its open state belongs to the row, which is keyed by the branch name, so a
 * renamed branch starts closed. The current branch shows no offers even if its row was open before
 * the switch.
 */
function Branch({ branch, history, current, isBusy }: BranchProps) {
  const { name } = branch;
  const isOpen = useSignal(false);
  const isCurrent = name === current;
  // A branch without a head of its own here is marked as another device's, and its menu stays
  // disabled.
  const isHere = branch.head !== undefined;
  const rename = async () => {
    const title = `Another name for ${name}`;
    const next = await askForName(history, { title, value: name, action: 'Rename' });
    // Nothing is sent if the person cancels or keeps the old name, as askForName gives undefined
    // for both.
    if (next) await changeBranches(history, { type: 'renameBranch', branch: name, name: next });
  };
  const discard = async () => {
    const isAgreed = await askToConfirm({
      title: `Discard ${name}?`,
      detail: 'What was changed there and is in no other branch is gone then.',
      action: 'Discard',
    });
    if (isAgreed) await changeBranches(history, { type: 'discardBranch', branch: name });
  };
  return (
    <li aria-current={isCurrent ? 'true' : undefined}>
      <div class="row">
        <button
          type="button"
          class="branch"
          aria-expanded={isCurrent ? undefined : isOpen.value}
          disabled={isCurrent}
          onClick={({ detail }) => {
            // The detail counts clicks: the first of a double click has 1 and toggles, the second
            // has 2 and is skipped, so the row doesn't close again at once. A press by keyboard
            // has 0 and toggles too.
            if (detail < 2) isOpen.value = !isOpen.value; // a double click opens it, too
          }}
        >
          {name} {isCurrent && <span class="place">these files</span>}{' '}
          {!isHere && <span class="place">of another device</span>}
        </button>
        <Menu
          label="⋯"
          buttonProps={{ 'aria-label': `More of ${name}`, disabled: isBusy || !isHere }}
        >
          <MenuEntry onChoose={() => void rename()}>Rename …</MenuEntry>
          <MenuEntry disabled={isCurrent} onChoose={() => void discard()}>
            Discard …
          </MenuEntry>
        </Menu>
      </div>
      {isOpen.value && !isCurrent && (
        <Offers branch={branch} history={history} current={current} isBusy={isBusy} />
      )}
    </li>
  );
}

/** What can be done with another branch, and what that would change here. */
function Offers({ branch, history, current = '', isBusy }: BranchProps) {
  // For a branch that is only on another device, the remote head stands in, so its changes can
  // still be shown.
  const { name, head = branch.remoteHead } = branch;
  const here = history.status.value?.headRevisionId;
  // Compares the saved state here with the other head. The list must name all that the question
  // depends on, since useAnswer asks again only when one of these values changes. Until the new
  // answer arrives, the former one stays on the page.
  const switching = useAnswer(
    () =>
      head === undefined
        ? undefined
        : history.ask({ type: 'changes', to: head, ...(here !== undefined && { from: here }) }),
    [history, head, here],
  );
  // The question names only the branch, but its answer also depends on both heads, so they are in
  // the list. The merge is offered once isContained is known to be false, and therefore not while
  // the answer is still awaited.
  const merge = useAnswer(
    () => history.ask({ type: 'previewMerge', branch: name }),
    [history, name, head, here],
  );
  return (
    <div class="offers">
      <button type="button" onClick={() => history.lookAt(name)}>
        Look at its files
      </button>
      {branch.leaseChatIds.length > 0 ? (
        <p>An agent works there. You can switch to it once it is done.</p>
      ) : (
        <button
          type="button"
          disabled={isBusy}
          onClick={() => void changeBranches(history, { type: 'switch', branch: name })}
        >
          Switch to {name}
        </button>
      )}
      <ChangedFiles files={switching} none="The files are the same there." />
      {merge?.isContained === false && (
        <>
          <button
            type="button"
            disabled={isBusy}
            onClick={() => void changeBranches(history, { type: 'mergeBranch', branch: name })}
          >
            Merge into {current}
          </button>
          <ChangedFiles files={merge.changes} none="No file changes by that." />
          {merge.conflicts.length > 0 && (
            <p class="conflicts">You will have to decide about {merge.conflicts.join(', ')}.</p>
          )}
        </>
      )}
    </div>
  );
}

/**
 * The question carries no value, so any text that is typed counts as new and gets checked.
 */
async function beginBranch(history: ProjectHistory): Promise<void> {
  const title = 'What is the new branch about?';
  const branch = await askForName(history, { title, action: 'Begin' });
  if (branch) await changeBranches(history, { type: 'createBranch', branch });
}

/** Has the person name a branch in any words. Gives nothing when they don't, or leave the name as it is. */
async function askForName(
  history: ProjectHistory,
  question: TextQuestion,
): Promise<string | undefined> {
  const isAsBefore = (words: string) => words === question.value;
  // Reads the status at each call, so a branch that appears while the dialog is open counts as
  // well.
  const check = (words: string) => {
    // Must come first: when renaming, the old name is itself among the taken ones and would be
    // refused.
    if (isAsBefore(words)) return undefined;
    const { branches = [] } = history.status.value ?? {};
    const name = branchNamedBy(words);
    // Discarded branches are still in the list, so without this earlier test the person would read
    // that there is such a branch, though it was discarded.
    const isDiscarded = branches.some((one) => one.name === name && one.isDiscarded);
    if (isDiscarded) return 'A discarded branch was called so. Use another name.';
    const taken = branches.map((one) => one.name);
    return problemOfName(name, taken);
  };
  const words = await askForText({ ...question, check });
  // Converts the words just as the check did, so the name that was judged is the one that is used:
  // "Taller roof?" gives "Taller-roof".
  return words === undefined || isAsBefore(words) ? undefined : branchNamedBy(words);
}

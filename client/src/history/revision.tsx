/*
 * Renders the rows of the history and handles what can be done with one of them. `Group` shows a
 * single save directly as a `Revision` and folds several into one row that opens. Which revision
 * is shown is kept in `history.shown`, shared with the panel `earlier`, while a group's open state
 * is its own. Naming a version asks for the text, sends it and then replaces just that row in the
 * list.
 */
import { useSignal } from '@preact/signals';
import { wordsOfFiles, type RevisionRow } from '@zorlen/revisions/channel';
import { publish } from '../backup/publish.tsx';
import { askForText } from '../dialog/ask.tsx';
import { showNotice } from '../notice/state.ts';
import { reasonOf } from '../reason-of.ts';
import type { Workspace } from '../workspace/workspace.ts';
import type { RevisionGroup } from './groups.ts';
import { agentsBeside, authorOf, timeOf, titleOf } from '../project/revision-words.ts';

interface GroupProps {
  /**
   * Has at least one row, newest first: `Group` takes the first as the latest and the last as the
   * oldest without checking.
   */
  readonly group: RevisionGroup;
  /** Several people are in this history. */
  readonly hasAuthor: boolean;
  readonly workspace: Workspace;
}

/** A revision, or one row for saves of the same files. */
export function Group({ group, hasAuthor, workspace }: GroupProps) {
  const isOpen = useSignal(false);
  const [latest] = group;
  const first = group.at(-1)!;
  const props = { hasAuthor, workspace };
  const agents = [...new Set(group.flatMap(agentsBeside))];
  // Set up from the oldest to the latest. Where both give the same words, the set keeps one, so
  // the row says “10:04” and not “10:04 to 10:04”.
  const times = new Set([first, latest].map(({ createdAt }) => timeOf(createdAt)));
  // Stands after `useSignal`, because hooks have to run in each rendering, and a group of one can
  // grow under the same key.
  if (group.length === 1) return <Revision row={latest} {...props} />;
  return (
    <li>
      <button
        type="button"
        class="revision group"
        aria-expanded={isOpen.value}
        onClick={({ detail }) => {
          if (detail < 2) isOpen.value = !isOpen.value; // a double click opens it, too
        }}
      >
        <span class="title">
          {titleOf(latest)}, {group.length} saves
        </span>
        <span class="made">
          {[...times].join(' to ')}
          {hasAuthor && `, ${authorOf(latest)}`}
          {agents.map((words) => `, ${words}`)}
        </span>
      </button>
      {isOpen.value && (
        <ol>
          {group.map((row) => (
            <Revision key={row.revisionId} row={row} {...props} />
          ))}
        </ol>
      )}
    </li>
  );
}

interface RevisionProps extends Omit<GroupProps, 'group'> {
  readonly row: RevisionRow;
}

function Revision({ row, hasAuthor, workspace }: RevisionProps) {
  const { history } = workspace;
  // Compared by id, since the row object in the list can be replaced, as after naming a version.
  const isShown = history.shown.value?.row.revisionId === row.revisionId;
  const [version] = row.versions ?? [];
  const made = [timeOf(row.createdAt)];
  if (hasAuthor) made.push(authorOf(row));
  const files = row.changed && wordsOfFiles(row.changed);
  // Files that the title names already aren't repeated: with the title “plate” and the files
  // “plate” nothing is added.
  if (files && !titleOf(row).includes(files)) made.push(files);
  made.push(...agentsBeside(row));
  return (
    <li>
      <button
        type="button"
        class="revision"
        aria-expanded={isShown}
        onClick={({ detail }) => {
          // The second click of a double click has a `detail` of 2 and would close what the first
          // one opened. A click from the keyboard has 0 and passes.
          if (detail > 1) return;
          // Three cases follow. A row that isn't shown is toggled on and its panel opened. One
          // that is shown in front is toggled off. One whose panel lies behind another is only
          // brought to the front, without toggling.
          const isBehind = isShown && !workspace.dock.isInFront({ kind: 'panel', id: 'earlier' });
          if (!isBehind) {
            history.toggle(row).catch((error: unknown) => showNotice(reasonOf(error)));
          }
          if (!isShown || isBehind) workspace.openPanel('earlier', { keepsFocus: true });
        }}
      >
        <span class="title">
          {version && <b class="version">{`V${version.number} ${version.name}`}</b>}
          {titleOf(row)}
        </span>
        <span class="made">{made.join(', ')}</span>
      </button>
      {isShown && (
        <button type="button" class="name-version" onClick={() => void nameVersion(workspace, row)}>
          {version ? 'Rename this version …' : 'Name this version …'}
        </button>
      )}
      {isShown && version && history.status.value?.cloud && (
        <button
          type="button"
          class="name-version"
          onClick={() => void publish(workspace, row.revisionId)}
        >
          Publish …
        </button>
      )}
    </li>
  );
}

async function nameVersion({ history }: Workspace, row: RevisionRow): Promise<void> {
  const { revisionId, versions: [version] = [] } = row;
  const name = await askForText({
    title: version ? `Another name for V${version.number}` : 'What is this version called?',
    value: version?.name ?? '',
    action: 'Name it',
  });
  // Without an answer from the dialog nothing is sent.
  if (name === undefined) return;
  // A version that exists sends its number along, so the request renames it. Otherwise the message
  // has no number.
  const known = version && { number: version.number };
  try {
    await history.ask({ type: 'nameVersion', revisionId, name, ...known });
    // Reads the row again with its new name and puts it in place, so the list needn't be loaded
    // anew.
    const named = await history.rowOf(revisionId);
    if (named) history.list.replace(named);
  } catch (error) {
    showNotice(`The version has no name yet. ${reasonOf(error)}`);
  }
}

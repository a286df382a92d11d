import type { RevisionRow } from '@zorlen/revisions/channel';
import { UndoButtons } from '../branches/return-here.tsx';
import { askForText } from '../dialog/ask.tsx';
import { showNotice } from '../notice/state.ts';
import type { PanelProps } from '../panels.ts';
import { titleOf, type ProjectHistory } from '../project/project-history.ts';
import { reasonOf } from '../reason-of.ts';
import type { Workspace } from '../workspace/workspace.ts';
import { LargeFilesOffer } from './large-files.tsx';

const times = new Intl.DateTimeFormat(undefined, { dateStyle: 'medium', timeStyle: 'short' });

const signs = { added: '+', modified: '·', deleted: '−' } as const;

export function Panel({ workspace }: PanelProps) {
  const { history } = workspace;
  const { value: rows } = history.rows;
  return (
    <div id="history">
      <header>
        <span class="state">{history.words.value.long}</span>
        <button type="button" onClick={() => void history.save()}>
          Save now
        </button>
        <UndoButtons history={history} />
      </header>
      <LockOffer history={history} />
      <LargeFilesOffer workspace={workspace} />
      <ol>
        {rows?.map((row) => (
          <Revision key={row.revisionId} row={row} workspace={workspace} />
        ))}
      </ol>
      {history.hasMore.value && (
        <button type="button" onClick={() => void history.readMore()}>
          Show more
        </button>
      )}
    </div>
  );
}

/** Git itself never removes the lock of a program that was killed. */
function LockOffer({ history }: { readonly history: ProjectHistory }) {
  const since = history.status.value?.waiting?.since;
  if (since === undefined) return null;
  return (
    <p class="hint">
      If no other program works on this project any more, its lock was left behind.{' '}
      <button type="button" onClick={() => void history.ask({ type: 'removeLock', since })}>
        Remove the lock
      </button>
    </p>
  );
}

function Revision({
  row,
  workspace,
}: {
  readonly row: RevisionRow;
  readonly workspace: Workspace;
}) {
  const { history } = workspace;
  const { value: shown } = history.shown;
  const isShown = shown?.row.revisionId === row.revisionId;
  const [version] = row.versions ?? [];
  const nameVersion = async () => {
    const name = await askForText({
      title: version ? `Another name for V${version.number}` : 'What is this version called?',
      value: version?.name ?? '',
      action: 'Name it',
    });
    if (name === undefined) return;
    const { revisionId } = row;
    const known = version && { number: version.number };
    try {
      await history.ask({ type: 'nameVersion', revisionId, name, ...known });
      await history.read();
    } catch (error) {
      showNotice(`The version has no name yet. ${reasonOf(error)}`);
    }
  };
  return (
    <li>
      <button
        type="button"
        class="revision"
        aria-expanded={isShown}
        onClick={() => {
          void history.show(row);
          if (!isShown) workspace.openPanel('earlier');
        }}
      >
        <span class="title">
          {version && <b class="version">{`V${version.number} ${version.name}`}</b>}
          {titleOf(row)}
        </span>
        <span class="made">
          {authorOf(row)}, {times.format(row.createdAt)}
        </span>
      </button>
      {isShown && (
        <>
          <ul>
            {shown.changes?.map(({ path, kind }) => (
              <li key={path} class={kind}>
                {signs[kind]} {path}
              </li>
            ))}
          </ul>
          <button type="button" class="name-version" onClick={() => void nameVersion()}>
            {version ? 'Rename this version …' : 'Name this version …'}
          </button>
        </>
      )}
    </li>
  );
}

function authorOf({ who }: RevisionRow): string {
  if (who.kind === 'unrecorded') return who.authorName ?? 'Somebody';
  const { identity } = who;
  return identity.kind === 'agent'
    ? `${identity.id} for ${identity.onBehalfOf.name}`
    : identity.name;
}

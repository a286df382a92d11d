import { useSignal } from '@preact/signals';
import { modelOfRecord, type FileChange, type RevisionRow } from '@zorlen/revisions/channel';
import { ReturnHere, UndoButton, useChangesTo } from '../branches/return-here.tsx';
import { useAnswer } from '../branches/use-answer.ts';
import { isSurelyModelName, isWrittenByProgram } from '../model/model-names.ts';
import type { PanelProps } from '../panels.ts';
import type { ProjectHistory, ShownRevision } from '../project/project-history.ts';
import { nameOfFile, titleOf } from '../project/revision-words.ts';
import { ChangedText } from './changed-text.tsx';
import { ModelThen } from './model-then.tsx';

/** Shows the project as it was at the point that is chosen in its history. */
export function Panel({ workspace, scope }: PanelProps) {
  const { history } = workspace;
  const { value: shown } = history.shown;
  const path = useSignal<string | undefined>(undefined);
  const toReturn = useChangesTo(shown?.row.revisionId, history);
  const hasDeleted = shown?.changes?.some(({ kind }) => kind === 'deleted');
  const toBefore = useChangesTo(hasDeleted ? shown?.row.before : undefined, history);
  if (!shown) return <p class="hint">Choose a point in the history to see it here.</p>;

  const { row, changes = [] } = shown;
  const changeOf = (wanted: string | undefined) => changes.find((one) => one.path === wanted);
  /** Whether the file isn't already as it was then, or right before it was deleted. */
  const isToBring = ({ path: changed, kind }: FileChange) =>
    (kind === 'deleted' ? toBefore : toReturn)?.some((one) => one.path === changed);
  const { value: selected } = workspace.chosenModel;
  /** The model that the change is about, if it was there then. */
  const modelIn = ({ path: changed }: FileChange): string | undefined => {
    const model = modelOfRecord(changed) ?? changed;
    const isThere = changeOf(model)?.kind !== 'deleted';
    return isThere && (model !== changed || isSurelyModelName(model)) ? model : undefined;
  };
  const chosen =
    changeOf(path.value) ??
    changeOf(selected) ??
    changes.find((change) => selected !== undefined && modelIn(change) === selected) ??
    changes.find((change) => modelIn(change) !== undefined) ??
    changes[0];
  /** A model that was deleted is seen as "Bring back" would bring it. */
  const deleted =
    chosen?.kind === 'deleted' && isSurelyModelName(chosen.path) ? chosen.path : undefined;
  const model = deleted ?? (chosen && modelIn(chosen)) ?? selected;
  return (
    <div id="earlier">
      <div class="model">
        {model === undefined ? (
          <p class="hint">Choose a model to see it as it was.</p>
        ) : (
          <ModelThen
            history={history}
            revisionId={(deleted && row.before) ?? row.revisionId}
            path={model}
            openPlace={(file, line) => workspace.openPlace(file, line)}
            scope={scope}
          />
        )}
      </div>
      <aside aria-label="What changed">
        <h2>{titleOf(row)}</h2>
        <ReturnHere row={row} history={history} changes={toReturn} />
        {row.revisionId === history.status.value?.headRevisionId && (
          <UndoButton history={history} />
        )}
        {shown.changes?.length === 0 && <p>No file changed.</p>}
        <ul>
          {changes.map((change) => (
            <li key={change.path}>
              <button
                type="button"
                aria-current={change === chosen ? 'true' : undefined}
                onClick={() => {
                  path.value = change.path;
                }}
              >
                {nameOfFile(change.path)} <span class="kind">{kinds[change.kind]}</span>
              </button>
              {isToBring(change) && <BringBack change={change} row={row} history={history} />}
            </li>
          ))}
        </ul>
        {chosen && !isWrittenByProgram(chosen.path) && (
          <Text history={history} shown={shown} path={chosen.path} />
        )}
      </aside>
    </div>
  );
}

interface BringBackProps {
  readonly change: Pick<FileChange, 'path' | 'kind'>;
  readonly row: RevisionRow;
  readonly history: ProjectHistory;
}

/** Offers a single file as it was then, or right before it was deleted. */
function BringBack({ change: { path, kind }, row, history }: BringBackProps) {
  const isDeleted = kind === 'deleted';
  const revisionId = isDeleted ? row.before : row.revisionId;
  if (revisionId === undefined || history.isOnNoBranch.value) return null;
  const words = isDeleted ? 'Bring back' : 'Bring back this file';
  return (
    <button
      type="button"
      class="bring-back"
      aria-label={`${words}: ${path}`}
      disabled={history.status.value?.restore.busy}
      onClick={() => void history.ask({ type: 'restore', revisionId, paths: [path] })}
    >
      {words}
    </button>
  );
}

const kinds = { added: 'new', modified: 'changed', deleted: 'deleted' } as const;

interface TextProps {
  readonly history: ProjectHistory;
  readonly shown: ShownRevision;
  readonly path: string;
}

function Text({ history, shown: { row }, path }: TextProps) {
  const { before } = row;
  const change = useAnswer(
    () =>
      history.ask({
        type: 'compareFile',
        path,
        to: row.revisionId,
        ...(before !== undefined && { from: before }),
      }),
    [history, row.revisionId, before, path],
  );
  return change?.path === path ? <ChangedText {...change} /> : null;
}

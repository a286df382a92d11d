import { useSignal } from '@preact/signals';
import { modelOfRecord, type FileChange, type RevisionRow } from '@zorlen/revisions/channel';
import { ReturnHere, UndoButton, useChangesTo } from '../branches/return-here.tsx';
import { useAnswer } from '../branches/use-answer.ts';
import { isModelName, isSurelyModelName, isWrittenByProgram } from '../model/model-names.ts';
import type { PanelProps } from '../panels.ts';
import { mayExportModel } from '../project/may-export-model.ts';
import type { ProjectHistory, ShownRevision } from '../project/project-history.ts';
import { nameOfFile, titleOf } from '../project/revision-words.ts';
import { ChangedText } from './changed-text.tsx';
import { ModelThen } from './model-then.tsx';

/** Shows the project as it was at the point that is chosen in its history. */
export function Panel(props: PanelProps) {
  const { value: shown } = props.workspace.history.shown;
  if (!shown) return <p class="hint">Choose a point in the history to see it here.</p>;
  return <Point {...props} shown={shown} />;
}

function Point({ workspace, scope, shown }: PanelProps & { readonly shown: ShownRevision }) {
  const { history } = workspace;
  const { row, changes = [] } = shown;
  const path = useSignal<string | undefined>(undefined);
  const toReturn = useChangesTo(row.revisionId, history);
  const hasDeleted = changes.some(({ kind }) => kind === 'deleted');
  const toBefore = useChangesTo(hasDeleted ? row.before : undefined, history);
  const changeOf = (wanted: string | undefined) => changes.find((one) => one.path === wanted);
  /** What isn't as it was then, or right before the file was deleted. */
  const differingFrom = ({ kind }: FileChange) => (kind === 'deleted' ? toBefore : toReturn) ?? [];
  const { value: selected } = workspace.chosenModel;
  const { files: sources = {} } = workspace.model.value?.firstPicture.value?.sources ?? {};
  const wasSelectedThere = !toReturn?.some(
    (change) => change.path === selected && change.kind === 'deleted',
  );
  /** Whether the change is seen in the model that is open. Sizes, for one, have no shapes of their own. */
  const isInSelected = ({ path: changed, kind }: FileChange) =>
    wasSelectedThere && kind !== 'deleted' && Object.hasOwn(sources, changed);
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
    changes.find(isInSelected) ??
    changes.find((change) => modelIn(change) !== undefined) ??
    changes[0];
  const text = useTextOf(chosen?.path, row, history);
  /** A script that the person has chosen here, or deleted. Others may only be helpers of the model that is open. */
  const isScriptModel =
    chosen !== undefined &&
    (chosen.path === path.value || chosen.kind === 'deleted') &&
    isModelName(chosen.path) &&
    mayExportModel(text?.modified ?? text?.original ?? '', chosen.path);
  const isModel = isScriptModel || (chosen !== undefined && isSurelyModelName(chosen.path));
  /** A model that was deleted is seen as "Bring back" would bring it. */
  const deleted = chosen?.kind === 'deleted' && isModel ? chosen.path : undefined;
  const own = isModel ? chosen?.path : chosen && modelIn(chosen);
  const showsSelected = chosen && chosen.path !== path.value && isInSelected(chosen);
  const model = showsSelected ? selected : (own ?? selected);
  const isOfAnother = shown.changes && model !== undefined && model !== (own ?? chosen?.path);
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
              <BringBack
                change={change}
                changes={changes}
                differing={differingFrom(change)}
                row={row}
                history={history}
              />
            </li>
          ))}
        </ul>
        {/* Above the list, it would move the files away from a double click. */}
        {isOfAnother && <p>The picture shows {model}.</p>}
        {text && <ChangedText {...text} />}
      </aside>
    </div>
  );
}

type Change = Pick<FileChange, 'path' | 'kind'>;

interface BringBackProps {
  readonly change: Change;
  /** All that changed at that point. */
  readonly changes: readonly Change[];
  readonly differing: readonly Change[];
  readonly row: RevisionRow;
  readonly history: ProjectHistory;
}

/**
 * Offers a single file as it was then, or right before it was deleted. Of a model, the text alone mends today's one. The
 * values of then give the shape in the picture.
 */
function BringBack({ change, changes, differing, row, history }: BringBackProps) {
  const { path, kind } = change;
  const isDeleted = kind === 'deleted';
  const revisionId = isDeleted ? row.before : row.revisionId;
  if (revisionId === undefined || history.isOnNoBranch.value) return null;
  const offer = (words: string, paths: readonly string[]) => (
    <button
      type="button"
      class="bring-back"
      aria-label={`${words}: ${path}`}
      disabled={history.status.value?.restore.busy}
      onClick={() => void history.ask({ type: 'restore', revisionId, paths: [...paths] })}
    >
      {words}
    </button>
  );
  const record = differing.find((one) => modelOfRecord(one.path) === path);
  const model = modelOfRecord(path);
  // Where only its values changed then, the model has no line of its own.
  const isModelMissed =
    !changes.some((one) => one.path === model) &&
    differing.some((one) => one.path === model && one.kind !== 'deleted');
  return (
    <>
      {differing.some((one) => one.path === path) &&
        offer(isDeleted ? 'Bring back' : 'Bring back this file', [path])}
      {record && offer('Bring back with its values', [path, record.path])}
      {model && isModelMissed && offer('Bring back with its model', [model, path])}
    </>
  );
}

const kinds = { added: 'new', modified: 'changed', deleted: 'deleted' } as const;

/** What changed in the text of a file, once it is read. */
function useTextOf(
  path: string | undefined,
  { revisionId, before }: RevisionRow,
  history: ProjectHistory,
): FileChange | undefined {
  const isRead = path !== undefined && !isWrittenByProgram(path);
  const change = useAnswer(
    () =>
      isRead
        ? history.ask({
            type: 'compareFile',
            path,
            to: revisionId,
            ...(before !== undefined && { from: before }),
          })
        : undefined,
    [history, revisionId, before, isRead && path],
  );
  return isRead && change?.path === path ? change : undefined;
}

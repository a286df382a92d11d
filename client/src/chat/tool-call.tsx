/*
 * Renders one tool call of the agent as a line that can be opened. The result goes through
 * `outcomeOf` for its state, and helpers then pick out what suits the tool: changed files,
 * exported files, test results, answers, a waiting job or pictures. Those pieces decide both what
 * the summary line shows and whether the call starts open. The inside shows changes, tests or a
 * job if there are any, and otherwise falls back to the raw arguments and answer.
 */
import { useSignal } from '@preact/signals';
import type { ToolOutputMessage } from '@zorlen/agent-host/contract';
import { fileChangesOf, toolNames } from '@zorlen/chat/contract';
import { isPlainRecord, type JsonValue, type PlainRecord } from '@zorlen/core';
import { Fragment } from 'preact';
import { useMemo } from 'preact/hooks';
import type { Workspace } from '../workspace/workspace.ts';
import { outcomeOf } from './call-outcome.ts';
import { CallPictures, picturesIn } from './call-pictures.tsx';
import { changedLines } from './changed-lines.ts';
import { FileDiff } from './file-diff.tsx';
import { pathWithValues, valuesOfExport } from './export-values.ts';
import { exportIn, exportSourcesIn, exportWarningsIn, SaveExport } from './save-export.tsx';
import { hasOpenRequirements, TestOutcome, TestResults } from './test-results.tsx';
import { textOfValue, wordsOfCall } from './tool-words.ts';
import type { OutsideCallBlock } from './transcript.ts';

export interface ToolCallProps {
  readonly call: OutsideCallBlock;
  readonly result: ToolOutputMessage | undefined;
  /**
   * Only `outcomeOf` reads this, for the wording of the line.
   */
  readonly progress: JsonValue | undefined;
  /** What the person has answered, if the call asked first. */
  readonly decision: string | undefined;
  /** The run goes on, so that a call without a result has still to end. */
  readonly isRunning: boolean;
  /** Whether it leads to the model that it has built. */
  readonly leadsToModel: boolean;
  readonly chatId: string;
  /**
   * Supplies the project for saving and pictures, opens files and panels, and tells which model is
   * shown now.
   */
  readonly workspace: Workspace;
}

/** One line, which opens to tell what the call has changed, or what came out of it. */
export function ToolCall(props: ToolCallProps) {
  const { call, result, progress, decision, isRunning, leadsToModel, chatId, workspace } = props;
  // Undefined until the first toggle event; from then on its value outweighs the default worked
  // out for `isOpen`.
  const isToggled = useSignal<boolean | undefined>(undefined);
  const words = wordsOfCall(call.name, call.arguments, call.title);
  // Lines are compared again only when the result is another object, not on every render. A failed
  // call gives no changes, so its reason is shown instead of a diff.
  const changes = useMemo(() => (result && !result.isError ? changesIn(result) : []), [result]);
  // Sums over all files of the call: 3 lines added in one and 4 in another give +7.
  const linesWith = (kind: 'added' | 'removed') =>
    changes.reduce((sum, { counted }) => sum + counted[kind], 0);
  const { state, verb, note, reason } = outcomeOf(result, isRunning, {
    progress,
    decision,
  });
  const files = state === 'done' && call.name === toolNames.exportModel ? exportIn(result) : [];
  // Read only when there are files to save, so that a failed or running export shows just its
  // object.
  const values = files.length > 0 ? valuesOfExport(call.arguments) : [];
  // Drops a leading "./" or "/", so "./parts/lid.ts" becomes "parts/lid.ts" and can equal the path
  // of the model in the workspace. The button "Show" is left out when they are equal.
  const built = leadsToModel ? words.object.replace(/^\.?\//, '') : undefined;
  const tests = state === 'done' && call.name === toolNames.testModel ? testsIn(result) : undefined;
  const answers = state === 'done' && call.name === toolNames.askQuestions ? answersIn(result) : [];
  const isJob = state === 'done' && call.name === toolNames.requestJob && isForPerson(result);
  // Without a result, the shared `none` stands in, whose undefined `rest` keeps "Answered" away.
  const { pictures, rest } = useMemo(() => (result ? picturesIn(result) : none), [result]);
  // What isn't met is why somebody looks at all, a program waits for them, and they may have asked for a picture.
  const isForLook = isJob || (pictures.length > 0 && call.name !== toolNames.screenshot);
  // It has to be `??`: a person who closes a failed test run sets false, and with `||` the default
  // would open it again at once.
  const isOpen =
    isToggled.value ?? (isForLook || (tests !== undefined && hasOpenRequirements(tests)));
  // The inside is rendered only while `isOpen` holds, so closed calls cost no diffs or pictures.
  // There, changes come first; tests or a job leave out the raw data; everything else shows it.
  return (
    <details
      class={`call ${state}`}
      open={isOpen}
      onToggle={({ currentTarget }) => (isToggled.value = currentTarget.open)}
    >
      <summary title={words.object}>
        <span class="verb">{words[verb]}</span>
        <span class="object">{[words.object, ...values].join(', ')}</span>
        {answers.length > 0 && <span class="answers">{answers.join(', ')}</span>}
        {changes.length > 0 && (
          <span class="lines">
            <ins aria-label={`${linesOf(linesWith('added'))} added`}>+{linesWith('added')}</ins>{' '}
            <del aria-label={`${linesOf(linesWith('removed'))} removed`}>
              −{linesWith('removed')}
            </del>
          </span>
        )}
        {tests && <TestOutcome output={tests} />}
        {note !== '' && <span class="outcome">{note}</span>}
        {files.length > 0 && (
          <SaveExport
            modelPath={pathWithValues(words.object, values)}
            files={files}
            warnings={exportWarningsIn(result)}
            sources={exportSourcesIn(result)}
            project={workspace.project}
          />
        )}
        {built !== undefined && built !== workspace.model.value?.path && (
          <button type="button" onClick={() => workspace.openFile(built)}>
            Show
          </button>
        )}
      </summary>
      {isOpen && (
        <div class="inside">
          {tests && <TestResults output={tests} />}
          {isJob && (
            <p>
              It starts only once you have accepted it.{' '}
              <button type="button" onClick={() => workspace.openPanel('machines')}>
                Open Machines
              </button>
            </p>
          )}
          {changes.length > 0 ? (
            changes.map(({ path, kind, lines: { before, after } }, index) => (
              <Fragment key={index}>
                {changes.length > 1 && <p>{path}</p>}
                <FileDiff path={path} before={before} after={after} />
                {kind === 'written' && (
                  <button type="button" onClick={() => workspace.openFile(path)}>
                    Open the file
                  </button>
                )}
              </Fragment>
            ))
          ) : tests || isJob ? null : (
            <>
              {reason !== '' && <p class="problem">{reason}</p>}
              {pictures.length > 0 && (
                <CallPictures pictures={pictures} chatId={chatId} project={workspace.project} />
              )}
              <Text title="Given" value={call.arguments} />
              {result && rest !== undefined && hasMoreThan(reason, result) && (
                <Text title="Answered" value={rest} />
              )}
            </>
          )}
        </div>
      )}
    </details>
  );
}

/** The changes that people can see line by line. */
function changesIn({ content }: ToolOutputMessage) {
  // A change without `lines` is dropped here, so a call with only such changes falls back to its
  // raw data. The counts are stored with each change, as the summary needs both sums.
  return fileChangesOf(content).flatMap(({ lines, ...change }) =>
    lines ? { ...change, lines, counted: changedLines(lines.before, lines.after) } : [],
  );
}

const linesOf = (count: number) => (count === 1 ? '1 line' : `${count} lines`);

const none = { pictures: [], rest: undefined } as const;

/** What the person has answered, whose words stand nowhere else. */
function answersIn(result: ToolOutputMessage | undefined): readonly string[] {
  const answers = isPlainRecord(result?.content) ? result.content.answers : undefined;
  const all = Array.isArray(answers) ? answers.filter(isPlainRecord) : [];
  // Given "4 mm" without a source and "Steel" marked as recommended, only "4 mm" reaches the line.
  const given = all.filter(({ source }) => source !== 'recommended'); // what the agent took by itself
  return given.map(({ answer }) => String(answer));
}

function testsIn(result: ToolOutputMessage | undefined): PlainRecord | undefined {
  // Content that isn't a record gives undefined, and the call is then shown like one without
  // tests.
  return isPlainRecord(result?.content) ? result.content : undefined;
}

/** A program waits until the person has looked at it. */
const isForPerson = (result: ToolOutputMessage | undefined) =>
  isPlainRecord(result?.content) && result.content.state === 'awaiting-approval';

function Text({ title, value }: { readonly title: string; readonly value: JsonValue }) {
  const text = textOfValue(value);
  // Empty data gets no section at all, not even its heading.
  if (text === '{}') return null;
  return (
    <section>
      <h3>{title}</h3>
      <pre tabIndex={0}>{text}</pre>
    </section>
  );
}

/** Refusals mostly hold a message alone, which stands there as the reason. */
function hasMoreThan(reason: string, { isError, content }: ToolOutputMessage): boolean {
  // A result that is no error is always worth showing, and so is an error for which no reason was
  // found.
  if (reason === '' || !isError) return true;
  // An error that also carries a text in `output` is shown in full, as the reason alone would hide
  // that text. One with nothing but a message gives false.
  return isPlainRecord(content) && typeof content.output === 'string';
}

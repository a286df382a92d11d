import { useSignal } from '@preact/signals';
import type { AskedApproval } from '@zorlen/agent-host/contract';
import { isPlainRecord, type JsonValue, type PlainRecord } from '@zorlen/core';
import { AskCard } from './ask-card.tsx';
import { FileDiff } from './file-diff.tsx';
import type { ChatState } from './state.ts';
import { wordsOfCall } from './tool-words.ts';
import { visibleText } from './visible-text.ts';

interface OutsideApprovalProps {
  readonly approval: AskedApproval;
  readonly state: ChatState;
}

/** What an outside agent may do only once the person has agreed, with the answers that it offers. */
export function OutsideApproval({ approval, state }: OutsideApprovalProps) {
  const { interruptId, payload } = approval;
  const isAnswered = useSignal(false);
  const call = isPlainRecord(payload.toolCall) ? payload.toolCall : {};
  const changes = (Array.isArray(call.content) ? call.content : []).filter(isChange);
  const input = payload.input ?? call.rawInput;
  const answer = async ({ kind, optionId }: PlainRecord) => {
    isAnswered.value = true;
    const outcome = String(kind).startsWith('allow') ? 'approved' : 'denied';
    await state.decide(interruptId, outcome, String(optionId));
    isAnswered.value = false;
  };
  const question = changes.length > 0 ? 'Allow these changes?' : visibleText(questionOf(approval));
  const { explanation } = payload;
  const reason = typeof explanation === 'string' ? visibleText(explanation) : '';
  const wanted = input === undefined || input === null ? '' : (commandIn(input) ?? textOf(input));
  const files = [...recordsIn(payload.files), ...changes].map(({ path }) =>
    visibleText(String(path)),
  );
  const given = changes.length > 0 ? '' : visibleText(wanted);
  return (
    <AskCard isApproval heard={[question, reason, ...files, given]}>
      <h3>{question}</h3>
      {reason && <p>{reason}</p>}
      <SettingsFiles files={recordsIn(payload.files)} />
      <Changes changes={changes} />
      {given && <pre tabIndex={0}>{given}</pre>}
      <footer>
        {answersOf(recordsIn(payload.options)).map((option, index, { length }) => (
          <button
            key={String(option.optionId)}
            type="button"
            class={index === length - 1 && option.kind === 'allow_once' ? 'main' : undefined}
            disabled={isAnswered.value}
            onClick={() => void answer(option)}
          >
            {visibleText(String(option.name))}
          </button>
        ))}
      </footer>
    </AskCard>
  );
}

function recordsIn(value: unknown): readonly PlainRecord[] {
  return Array.isArray(value) ? value.filter(isPlainRecord) : [];
}

/** Qiv's own tools are told as elsewhere in the chat, whatever the agent calls them. */
function questionOf({ prompt, payload }: AskedApproval): string {
  const { ownTool, input, toolCall } = payload;
  if (typeof ownTool === 'string') {
    const { doing, object } = wordsOfCall(ownTool, input as JsonValue);
    return `Allow ${doing.toLowerCase()} ${object}`.trimEnd() + '?';
  }
  const title = isPlainRecord(toolCall) ? toolCall.title : undefined;
  if (title !== undefined && title === commandIn(input)) return 'Run this command?';
  return typeof title === 'string' ? `${title}?` : prompt;
}

/** From the left to the right. Lasting answers tell all that they allow, and take lines of their own. */
const kinds = ['allow_always', 'reject_always', 'reject_once', 'allow_once'];

function answersOf(options: readonly PlainRecord[]): readonly PlainRecord[] {
  return options.toSorted((a, b) => kinds.indexOf(String(a.kind)) - kinds.indexOf(String(b.kind)));
}

/** What each file of a project would have an agent do. */
function SettingsFiles({ files }: { readonly files: readonly PlainRecord[] }) {
  if (files.length === 0) return null;
  return (
    <dl>
      {files.map(({ path, lines }) => (
        <div key={String(path)}>
          <dt>{visibleText(String(path))}</dt>
          {Array.isArray(lines) && lines.length > 0 && (
            <dd>
              <pre tabIndex={0}>{visibleText(lines.join('\n'))}</pre>
            </dd>
          )}
        </div>
      ))}
    </dl>
  );
}

/** What each file would become. Files of the project are named from there, others by their whole paths. */
function Changes({ changes }: { readonly changes: readonly Change[] }) {
  if (changes.length === 0) return null;
  return (
    <dl>
      {changes.map(({ path, oldText, newText }, index) => (
        <div key={index}>
          <dt>{visibleText(path)}</dt>
          <dd>
            <FileDiff path={path} before={oldText ?? ''} after={newText} />
          </dd>
        </div>
      ))}
    </dl>
  );
}

/** The command, where an agent asks to run one in the project's folder and says nothing more. */
function commandIn(input: unknown): string | undefined {
  if (!isPlainRecord(input) || typeof input.command !== 'string') return undefined;
  return Object.keys(input).length === 1 ? input.command : undefined;
}

const textOf = (input: unknown): string =>
  typeof input === 'string' ? input : JSON.stringify(input, null, 2);

interface Change {
  readonly path: string;
  readonly oldText?: string | null;
  readonly newText: string;
}

function isChange(content: unknown): content is Change {
  return (
    isPlainRecord(content) &&
    content.type === 'diff' &&
    typeof content.path === 'string' &&
    typeof content.newText === 'string'
  );
}

/** The agent goes on once the person has signed in there. */
export function SignIn({
  prompt,
  address,
  onOpen,
}: {
  readonly prompt: string;
  readonly address: string;
  readonly onOpen: (address: string) => void;
}) {
  return (
    <AskCard heard={[visibleText(prompt)]}>
      <h3>{visibleText(prompt)}</h3>
      <pre tabIndex={0}>{visibleText(address)}</pre>
      <footer>
        <button type="button" class="main" onClick={() => onOpen(address)}>
          Open the page
        </button>
      </footer>
    </AskCard>
  );
}

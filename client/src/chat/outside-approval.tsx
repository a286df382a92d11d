import { useSignal } from '@preact/signals';
import type { AskedApproval } from '@zorlen/agent-host/contract';
import { isPlainRecord, type PlainRecord } from '@zorlen/core';
import { FileDiff } from './file-diff.tsx';
import type { ChatState } from './state.ts';
import { visibleText } from './visible-text.ts';

interface OutsideApprovalProps {
  readonly approval: AskedApproval;
  readonly state: ChatState;
}

/** What an outside agent may do only once the person has agreed, with the answers that it offers. */
export function OutsideApproval({ approval, state }: OutsideApprovalProps) {
  const { interruptId, prompt, payload } = approval;
  const isAnswered = useSignal(false);
  const call = isPlainRecord(payload.toolCall) ? payload.toolCall : {};
  const options = (payload.options as readonly unknown[]).filter(isPlainRecord);
  const changes = (Array.isArray(call.content) ? call.content : []).filter(isChange);
  const input = payload.input ?? call.rawInput;
  const answer = async ({ kind, optionId }: PlainRecord) => {
    isAnswered.value = true;
    const outcome = String(kind).startsWith('allow') ? 'approved' : 'denied';
    await state.decide(interruptId, outcome, String(optionId));
    isAnswered.value = false;
  };
  return (
    <section class="ask approval" aria-label="The agent asks">
      <h3>{visibleText(typeof call.title === 'string' ? `${call.title}?` : prompt)}</h3>
      {changes.map(({ path, oldText, newText }, index) => (
        <FileDiff key={index} path={path} before={oldText ?? ''} after={newText} />
      ))}
      {changes.length === 0 && input !== undefined && input !== null && (
        <pre tabIndex={0}>
          {visibleText(typeof input === 'string' ? input : JSON.stringify(input, null, 2))}
        </pre>
      )}
      <footer>
        {options.toReversed().map((option, index, { length }) => (
          <button
            key={String(option.optionId)}
            type="button"
            class={index === length - 1 ? 'main' : undefined}
            disabled={isAnswered.value}
            onClick={() => void answer(option)}
          >
            {visibleText(String(option.name))}
          </button>
        ))}
      </footer>
    </section>
  );
}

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
    <section class="ask" aria-label="The agent asks">
      <h3>{visibleText(prompt)}</h3>
      <pre tabIndex={0}>{visibleText(address)}</pre>
      <footer>
        <button type="button" class="main" onClick={() => onOpen(address)}>
          Open the page
        </button>
      </footer>
    </section>
  );
}

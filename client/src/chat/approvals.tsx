import { useSignal } from '@preact/signals';
import type { AskedApproval } from '@zorlen/agent-host/contract';
import type { JsonValue } from '@zorlen/core';
import type { ChatState } from './state.ts';
import { textOfValue } from './tool-words.ts';

/** What the agent may do only once the person has agreed. All of it is shown. */
export function Approvals({ state }: { readonly state: ChatState }) {
  const asked = state.chat.value?.approvals.value ?? [];
  return asked.map((approval) => (
    <Approval key={approval.interruptId} approval={approval} state={state} />
  ));
}

function Approval({
  approval: { interruptId, prompt, payload },
  state,
}: {
  readonly approval: AskedApproval;
  readonly state: ChatState;
}) {
  const isAnswered = useSignal(false);
  const answer = async (outcome: 'approved' | 'denied') => {
    isAnswered.value = true;
    await state.decide(interruptId, outcome);
    isAnswered.value = false;
  };
  return (
    <section class="ask" aria-label="The agent asks">
      <h3>{prompt}</h3>
      <dl>
        {Object.entries(payload).map(([name, value]) => (
          <div key={name}>
            <dt>{name}</dt>
            <dd>
              <pre tabIndex={0}>{textOfValue(value as JsonValue)}</pre>
            </dd>
          </div>
        ))}
      </dl>
      <footer>
        <button type="button" disabled={isAnswered.value} onClick={() => void answer('denied')}>
          Don’t allow
        </button>
        <button
          type="button"
          class="main"
          disabled={isAnswered.value}
          onClick={() => void answer('approved')}
        >
          Allow
        </button>
      </footer>
    </section>
  );
}

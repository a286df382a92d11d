/*
 * Shows a card for each approval that the chat waits for and hands the person's answer to the
 * chat's state under the approval's interruptId. The form of the payload decides which card it
 * gets: a sign-in, an outside agent's own options, or the list of parts built here. For a shell
 * command in the known form, that list is put in an order that people can judge; for anything else
 * it is the payload, member by member. The same parts go to the screen and to screen readers.
 */
import { useSignal } from '@preact/signals';
import type { AskedApproval } from '@zorlen/agent-host/contract';
import { allowInChatOption, toolNames } from '@zorlen/chat/contract';
import { isPlainRecord } from '@zorlen/core';
import { AskCard } from './ask-card.tsx';
import type { ChatState } from './state.ts';
import { OutsideApproval, SignIn } from './outside-approval.tsx';
import { visibleText } from './visible-text.ts';

/** What the agent may do only once the person has agreed. All of it is shown, however long it is. */
export function Approvals({ state, openPage }: Omit<ApprovalProps, 'approval'>) {
  const asked = state.chat.value?.approvals.value ?? [];
  return asked.map((approval) => (
    <Approval key={approval.interruptId} approval={approval} state={state} openPage={openPage} />
  ));
}

interface ApprovalProps {
  readonly approval: AskedApproval;
  readonly state: ChatState;
  readonly openPage: (address: string) => void;
}

function Approval({ approval, state, openPage }: ApprovalProps) {
  const { toolName, prompt, payload } = approval;
  // A tool's payload may hold a url as well, so the tool name has to be missing before this counts
  // as a sign-in.
  if (toolName === undefined && typeof payload.url === 'string') {
    return <SignIn prompt={prompt} address={payload.url} onOpen={openPage} />;
  }
  // A list of options means that the answers come with the request, so the fixed buttons of
  // OwnApproval wouldn't fit.
  if (Array.isArray(payload.options)) return <OutsideApproval approval={approval} state={state} />;
  return <OwnApproval approval={approval} state={state} />;
}

function OwnApproval({ approval, state }: Omit<ApprovalProps, 'openPage'>) {
  const { interruptId, toolName, prompt, payload } = approval;
  const isAnswered = useSignal(false);
  const answer = async (outcome: 'approved' | 'denied', option?: string) => {
    // Set before the wait, so that a second click while decide runs finds the buttons disabled.
    isAnswered.value = true;
    await state.decide(interruptId, outcome, option);
    isAnswered.value = false;
  };
  // Stays undefined for other tools and for a shell payload of another form. Then the raw payload
  // is listed, the agent's prompt is the question, and the button that allows things for the whole
  // chat is left out.
  const command = toolName === toolNames.shell ? commandIn(payload) : undefined;
  const parts = command ?? Object.entries(payload).map(([name, value]) => [name, textOf(value)]);
  const question = command ? 'Run this command?' : visibleText(prompt);
  // JSON.stringify gives undefined for a missing value, as for a command without a reason, hence
  // the empty text as default here and below.
  const told = parts.map(([name, text = '']) => `${name}: ${visibleText(text)}`);
  return (
    <AskCard isApproval heard={[question, ...told]}>
      <h3>{question}</h3>
      <dl class="parts">
        {parts.map(([name, text = '']) => (
          <div key={name} class={command && Object.hasOwn(opened, name!) ? 'opened' : undefined}>
            <dt>{name}</dt>
            <dd>
              <pre tabIndex={0}>{visibleText(text)}</pre>
            </dd>
          </div>
        ))}
      </dl>
      <footer>
        <button type="button" disabled={isAnswered.value} onClick={() => void answer('denied')}>
          Don’t allow
        </button>
        {command && (
          <button
            type="button"
            title="Until Qiv ends, commands of this chat don’t ask for these folders and hosts again"
            disabled={isAnswered.value}
            onClick={() => void answer('approved', allowInChatOption)}
          >
            Allow in this chat
          </button>
        )}
        <button
          type="button"
          class="main"
          disabled={isAnswered.value}
          onClick={() => void answer('approved')}
        >
          Allow
        </button>
      </footer>
    </AskCard>
  );
}

/** What a command may use beyond the others, by the names that people read. */
const opened = { 'May also change': 'write', 'May reach': 'domains', 'May also read': 'read' };

/**
 * The parts of a command. What an answer opens comes first, as a long command would push it out of sight. Nothing when
 * it has another form.
 */
function commandIn({ command, cwd, access, ...others }: AskedApproval['payload']) {
  if (typeof command !== 'string' || typeof cwd !== 'string' || !isPlainRecord(access)) {
    return undefined;
  }
  // What is taken out here has its own place in the list. Whatever remains is still shown under
  // its own name, so that a new member of the payload can't go unseen.
  const { reason, read: _read, write: _write, domains: _domains, ...more } = access;
  return [
    ...Object.entries(opened).flatMap(([name, key]) => {
      const value = access[key];
      // An empty list opens nothing and gets no line. With write ['/a', '/b'] and domains [], 'May
      // also change' shows two lines and 'May reach' is missing.
      return Array.isArray(value) && value.length === 0 ? [] : [[name, linesOf(value)]];
    }),
    ['Command', command],
    ['In', cwd || 'the project folder'],
    ...Object.entries({ ...more, ...others }).flatMap(([name, value]) =>
      name === 'shell' ? [] : [[name, textOf(value)]],
    ),
    ['The agent says', textOf(reason)],
  ];
}

/**
 * Puts each entry on a line of its own, where textOf would show the list as JSON with brackets and
 * quotes.
 */
function linesOf(value: unknown): string {
  return Array.isArray(value) ? value.map(textOf).join('\n') : textOf(value);
}

function textOf(value: unknown): string {
  return typeof value === 'string' ? value : JSON.stringify(value, null, 2);
}

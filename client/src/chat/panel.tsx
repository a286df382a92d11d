import { effect, useSignal } from '@preact/signals';
import { useEffect, useRef } from 'preact/hooks';
import { account } from '../account/state.ts';
import type { PanelProps } from '../panels.ts';
import type { Workspace } from '../workspace/workspace.ts';
import { AgentNotice } from './agent-settings.tsx';
import { Approvals } from './approvals.tsx';
import { ProjectChats } from './chats.ts';
import { Composer } from './composer.tsx';
import { Heading } from './heading.tsx';
import { Messages } from './messages.tsx';
import { Questions } from './questions.tsx';
import { Setup } from './setup.tsx';
import { snapshotOf } from './snapshot.ts';
import { ChatState } from './state.ts';
import { Todos } from './todos.tsx';
import { UnsentFiles } from './unsent-files.ts';
import { UnsentWords } from './unsent-words.ts';

/** Runs go on without the panel, and what was typed is there when it opens again. */
const states = new WeakMap<Workspace, ChatState>();

function stateOf(workspace: Workspace): ChatState {
  return states.getOrInsertComputed(workspace, ({ project, scope }) => {
    const look = async () => {
      const seen = await snapshotOf(workspace);
      workspace.uncoverView(); // whoever asks for a change wants to see what comes of it
      return seen;
    };
    const unsent = new UnsentWords(project.root);
    const files = new UnsentFiles(project.root);
    return new ChatState(new ProjectChats(project, scope), scope, look, unsent, files);
  });
}

/** Has the tab of the chats tell when an agent waits for the person, also before they have looked there. */
export function watchChats(workspace: Workspace): void {
  const { open } = stateOf(workspace);
  workspace.scope.own(
    effect(() => {
      const activities = Array.from(open.activities.value.values());
      workspace.isAgentWaiting.value = activities.includes('waits');
    }),
  );
}

/** Shows a new chat about a branch, with words that the person can send. */
export function beginChat(workspace: Workspace, branch: string, words: string): void {
  stateOf(workspace).beginOn(branch, words);
}

/** The chats of the project with the agent, who isn't started before somebody looks. */
export function Panel(props: PanelProps) {
  const place = useRef<HTMLElement>(null);
  const isSeen = useSignal(false);
  useEffect(() => {
    const observer = new IntersectionObserver((entries) => {
      if (!entries.some(({ isIntersecting }) => isIntersecting)) return;
      isSeen.value = true;
      observer.disconnect();
    });
    observer.observe(place.current!);
    return () => observer.disconnect();
  }, [isSeen]);
  return (
    <section id="chat" aria-label="Chat" ref={place}>
      {isSeen.value && <Chats {...props} />}
    </section>
  );
}

function Chats({ workspace, scope }: PanelProps) {
  const state = stateOf(workspace);
  const { value: chat } = state.chat;
  const { value: agent } = state.agents.chosen;
  const { value: branch } = state.branch;
  const { line } = workspace.history.status.value ?? {};
  const { phase } = account.value; // who is signed in decides whether models can answer
  useEffect(() => void state.models.read(), [state, phase]);
  useEffect(() => {
    const read = () => {
      void state.models.read();
      void state.agents.read();
      void state.readMode();
    };
    read();
    addEventListener('focus', read, { signal: scope.signal }); // the person may have listed more
  }, [state, scope]);
  return (
    <>
      <Heading state={state} />
      {chat && (
        <Messages
          key={chat.id}
          chat={chat}
          workspace={workspace}
          isElsewhere={branch !== undefined && branch !== line?.name}
          onResume={() => void state.resume()}
        />
      )}
      {chat && <Todos chat={chat} />}
      <Approvals
        state={state}
        openPage={(address) => {
          workspace.openPanel('browser');
          void qivBrowser.command({ kind: 'new-tab', input: address });
        }}
      />
      {chat && (
        <Questions key={`questions of ${chat.id}`} chat={chat} project={workspace.project} />
      )}
      {agent && !state.models.isSettingUp.value ? (
        chat?.session.value?.agentId !== agent.id && <AgentNotice agent={agent} />
      ) : (
        <Setup
          models={state.models}
          agents={(state.agents.list.value ?? []).flatMap((one) =>
            'refusal' in one ? [] : one.displayName,
          )}
          onSaved={() => {
            state.agents.choose(undefined);
            document.querySelector<HTMLElement>('#chat .composer textarea')!.focus();
          }}
        />
      )}
      <p class="problem" role="alert">
        {state.problem.value ?? chat?.problem.value ?? chat?.delay.value}
      </p>
      <Composer state={state} workspace={workspace} />
    </>
  );
}

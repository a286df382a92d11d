import { effect, useSignal } from '@preact/signals';
import { useEffect, useRef } from 'preact/hooks';
import { isPlainRecord } from '@zorlen/core';
import { Scope } from '../scope.ts';
import { Command } from './agent-settings.tsx';

interface AgentSignInProps {
  /** What the chat's log has of the ways to sign in. It allows nothing: Qiv itself knows what to start. */
  readonly offer: unknown;
  readonly root: string;
  /** Absent where nothing waits for it any more. */
  readonly onSignedIn: (() => void) | undefined;
}

/** Signs the person in to the service of an outside agent. */
export function AgentSignIn({ offer, root, onSignedIn }: AgentSignInProps) {
  const isOpen = useSignal(false);
  const problem = useSignal('');
  if (!isPlainRecord(offer) || typeof offer.agentId !== 'string' || !onSignedIn) return null;
  const { agentId, authMethods } = offer;
  if (isOpen.value) {
    return (
      <SignInTerminal
        agentId={agentId}
        root={root}
        onEnd={(reason) => {
          isOpen.value = false;
          problem.value = reason ?? '';
          if (reason === undefined) onSignedIn();
        }}
      />
    );
  }
  return (
    <>
      <button type="button" class="main" onClick={() => (isOpen.value = true)}>
        Sign in
      </button>
      {problem.value && (
        <div class="other-ways" role="alert">
          <p>{problem.value}</p>
          <Commands methods={Array.isArray(authMethods) ? authMethods : []} />
        </div>
      )}
    </>
  );
}

function Commands({ methods }: { readonly methods: readonly unknown[] }) {
  return methods.filter(isPlainRecord).map(({ id, name, terminalCommand }) =>
    typeof terminalCommand === 'string' ? (
      <div key={String(id)}>
        <p>{String(name)}, in a terminal outside of Qiv:</p>
        <Command text={terminalCommand} />
      </div>
    ) : null,
  );
}

interface SignInTerminalProps {
  readonly agentId: string;
  readonly root: string;
  /** Told why the person isn't signed in, or nothing when they are. */
  readonly onEnd: (reason?: string) => void;
}

/** The agent's own program asks there, and mostly opens a page of its maker. */
function SignInTerminal({ agentId, root, onEnd }: SignInTerminalProps) {
  const place = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const scope = new Scope();
    void openTerminal(place.current!, { agentId, root, onEnd }, scope);
    return () => scope.close();
  }, []);
  return <div class="sign-in text" ref={place} />;
}

async function openTerminal(
  element: HTMLElement,
  { agentId, root, onEnd }: SignInTerminalProps,
  scope: Scope,
): Promise<void> {
  const [{ openScreen }, { TerminalState }] = await Promise.all([
    import('../terminal/screen.ts'),
    import('../terminal/state.ts'),
  ]);
  if (scope.isClosed) return;
  let state: InstanceType<typeof TerminalState> | undefined;
  const screen = openScreen(
    element,
    { onInput: (text) => state?.type(text), onResize: (size) => state?.resize(size) },
    scope,
  );
  const connect = (root: string) => qivPage.connectTerminal(root, agentId);
  state = new TerminalState(root, screen, connect, scope);
  void state.start(screen.size);
  screen.focus();
  scope.own(
    effect(() => {
      const { value: view } = state.view;
      if (view.name !== 'ended') return;
      if (view.exitCode === 0) onEnd();
      else if (view.exitCode === undefined) onEnd([view.message, view.recovery].join(' ').trim());
      else onEnd('You aren’t signed in yet.');
    }),
  );
}

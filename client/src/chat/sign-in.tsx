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
  const address = useSignal('');
  useEffect(() => {
    const scope = new Scope();
    const onOutput = (text: string) => (address.value = addressIn(text) ?? '');
    void openTerminal(place.current!, { agentId, root, onEnd, onOutput }, scope);
    return () => scope.close();
  }, []);
  return (
    <>
      <div class="sign-in text" ref={place} />
      {address.value && (
        <a class="other-ways" href={address.value} target="_blank" rel="noreferrer">
          Open the page where you sign in
        </a>
      )}
    </>
  );
}

/** The last web address in what a program has written. The terminal is so narrow that it breaks it over many lines. */
function addressIn(output: string): string | undefined {
  // oxlint-disable-next-line no-control-regex
  const text = output.replaceAll(
    /\u001B(?:\][^\u0007\u001B]*(?:\u0007|\u001B\\)|\[[\d;?]*[A-Za-z])/g,
    ' ',
  );
  return text.match(/https:\/\/[^\s"'<>]+(?=\s)/g)?.at(-1);
}

async function openTerminal(
  element: HTMLElement,
  { agentId, root, onEnd, onOutput }: SignInTerminalProps & { onOutput: (text: string) => void },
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
  let output = '';
  const write: typeof screen.write = (text, drawn) => {
    output += text;
    onOutput(output);
    screen.write(text, drawn);
  };
  state = new TerminalState(root, { ...screen, write }, connect, scope);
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

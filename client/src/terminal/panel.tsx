/*
 * Ties a drawn screen to the state of a shell and puts a bar above them. What is typed and each
 * new size go from the screen to the `TerminalState`, which gets the screen to write on and a way
 * to connect. The bar follows the state's `view` and `question`: it asks for a decision, offers a
 * new start after the shell has ended, or tells what the shell may use.
 */
import { useEffect, useRef, useState } from 'preact/hooks';
import type { TerminalAccess } from '@zorlen/shell-service/terminal';
import { askForText } from '../dialog/ask.tsx';
import { Menu, MenuEntry } from '../menu/menu.tsx';
import type { PanelProps } from '../panels.ts';
import { openScreen, type DrawnScreen } from './screen.ts';
import { TerminalState } from './state.ts';

interface OpenTerminal {
  readonly state: TerminalState;
  readonly screen: DrawnScreen;
}

/** A shell in the project, which sees no more of the computer than the agent's commands do. */
export function Panel({ workspace, scope }: PanelProps) {
  const place = useRef<HTMLDivElement>(null);
  const [open, setOpen] = useState<OpenTerminal>();
  useEffect(() => {
    // Another workspace runs this effect again. The old shell and screen then end with this inner
    // scope, while the panel's own scope stays open for the next ones.
    const inner = scope.open();
    // Screen and state need each other, so the handlers are made while this is still empty. The
    // first fitting in `openScreen` may already report a size; it is dropped here, and `start`
    // gets the size instead.
    let state: TerminalState | undefined;
    const handlers = {
      onInput: (text: string) => state?.type(text),
      onResize: (size: DrawnScreen['size']) => state?.resize(size),
    };
    const screen = openScreen(place.current!, handlers, inner);
    const { root } = workspace.project;
    // Handed over as a function and not as a connection, because a shell that is started again
    // needs a new one.
    state = new TerminalState(root, screen, (root) => qivPage.connectTerminal(root), inner);
    setOpen({ state, screen });
    void state.start(screen.size);
    if (workspace.isAtWorkIn('terminal')) screen.focus();
    return () => inner.close();
  }, [workspace, scope]);
  return (
    <section id="terminal" aria-label="Terminal">
      {open && <Bar {...open} />}
      <div class="screen text" ref={place} />
    </section>
  );
}

const kinds = {
  read: { title: 'Which file or folder should the terminal read?', entry: 'Read a folder …' },
  write: { title: 'Which folder should the terminal write?', entry: 'Write a folder …' },
  domains: { title: 'Which host should the terminal reach?', entry: 'Reach a host …' },
} as const satisfies Record<keyof TerminalAccess, object>;

/**
 * The cast holds because `satisfies` above asks for exactly the keys of `TerminalAccess`; a new
 * kind of access fails to compile until it has its words.
 */
const kindNames = Object.keys(kinds) as (keyof TerminalAccess)[];

function Bar({ state, screen }: OpenTerminal) {
  const { value: view } = state.view;
  const { value: question } = state.question;
  const askFor = async (kind: keyof TerminalAccess) => {
    const name = await askForText({
      title: kinds[kind].title,
      action: 'Ask',
      // Hosts aren't paths, so they are taken as written.
      check: (text) => (kind === 'domains' ? undefined : problemOfPath(text)),
    });
    // Without a name nothing is asked for, but the keys go back to the terminal either way.
    if (name !== undefined) state.askFor(kind, name);
    screen.focus();
  };
  // Comes before the other two bars, so the menu is gone while a question is open and no second
  // request can be made from it.
  if (question) {
    return (
      <div class="bar question" role="alert">
        <p>
          The shell starts again, with what runs in it ended, and has {wordsOf(question.access)}.
        </p>
        <button type="button" onClick={() => state.decide('deny')}>
          Don’t allow
        </button>
        <button type="button" class="main" onClick={() => state.decide('grant')}>
          Allow
        </button>
      </div>
    );
  }
  // The same button serves both cases: `needsSetUp` is passed on to `start`, so a set-up follows
  // from the person's click and not from the refusal itself.
  if (view.name === 'ended') {
    return (
      <div class="bar">
        <p role="status">
          {view.message} {view.recovery}
        </p>
        <button
          type="button"
          class="main"
          onClick={() => void state.start(screen.size, view.needsSetUp)}
        >
          {view.needsSetUp ? 'Set up' : 'Start again'}
        </button>
      </div>
    );
  }
  // A notice takes the place of the words about access. The menu can be used while the shell runs,
  // and not while it starts.
  return (
    <div class="bar">
      <p role="status">
        {view.name === 'starting'
          ? 'Starting …'
          : (view.notice ?? `It may use ${wordsOf(view.access)}.`)}
      </p>
      <Menu label="Give access" buttonProps={{ disabled: view.name !== 'running' }}>
        {kindNames.map((kind) => (
          <MenuEntry key={kind} onChoose={() => void askFor(kind)}>
            {kinds[kind].entry}
          </MenuEntry>
        ))}
      </Menu>
    </div>
  );
}

/** A shell that was started again for a wrong path would have ended what ran in it for nothing. */
function problemOfPath(text: string): string | undefined {
  // Lets `/data`, `C:\work` and `c:/work` through, and stops `data`, `~/data` and `C:work`.
  if (/^(?:\/|[a-z]:[\\/])/i.test(text)) return undefined;
  return 'Write the whole path, beginning with "/".';
}

/**
 * With `/data` to read and nothing else this gives "the project, /data to read, but no network".
 * One host in `domains` is enough for the last words to be left out.
 */
function wordsOf({ read, write, domains }: TerminalAccess): string {
  const parts = [
    'the project',
    ...read.map((path) => `${path} to read`),
    ...write.map((path) => `${path} to write`),
    ...domains,
  ];
  return parts.join(', ') + (domains.length > 0 ? '' : ', but no network');
}

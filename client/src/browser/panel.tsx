/*
 * Draws the browser panel: tabs, address bar, menu, search, the page or a start view, and
 * downloads. One BrowserState, made for the scope of the panel, is shared by all of these; they
 * send commands to it and redraw when its signals change. Keys pass through the panel's shortcuts
 * before the page gets them. The focus is moved with care between address, page and panel, since
 * the shortcuts work only while it is inside.
 */
import { useSignal } from '@preact/signals';
import type { TabState } from '@zorlen/page-channels';
import { useEffect, useMemo, useRef } from 'preact/hooks';
import { hasCommandKey, keyOf } from '../command-key.ts';
import type { PanelProps } from '../panels.ts';
import type { Workspace } from '../workspace/workspace.ts';
import { BrowserMenu } from './browser-menu.tsx';
import { Downloads } from './downloads.tsx';
import { FindBar } from './find-bar.tsx';
import { keysOfPageIn, Page } from './page.tsx';
import { BrowserState } from './state.ts';

/** The web, for data sheets and manuals. */
export function Panel({ workspace, scope }: PanelProps) {
  // Building the state subscribes to the browser and hands its cleanup to the scope, so it must
  // happen once per scope and not at each render.
  const state = useMemo(() => new BrowserState(qivBrowser, scope), [scope]);
  const panel = useRef<HTMLDivElement>(null);
  const address = useRef<HTMLInputElement>(null);
  const { value: tab } = state.tab;
  // A failed page keeps its url but counts as no page, so that Start can show the error.
  const hasPage = Boolean(tab?.url && !tab.error);
  // When a focused element is removed, the browser makes the body active. Checking for that leaves
  // the focus alone where the person has moved it elsewhere.
  useEffect(() => {
    // With its page, the focus would be gone, and the keys of the panel with it.
    if (!hasPage && document.activeElement === document.body) panel.current!.focus();
  }, [hasPage]);
  return (
    <div
      id="browser"
      ref={panel}
      tabIndex={-1}
      onKeyDownCapture={(event) => {
        // Looked up in the capture phase, before the text field of the page sees the key and sends
        // it on. A key without an entry goes its usual way.
        const run = shortcuts[nameOf(event)];
        if (!run) return;
        event.preventDefault();
        event.stopPropagation();
        run(state, address.current!);
      }}
    >
      {state.snapshot.value.tabs.length > 1 && <Tabs state={state} />}
      <div class="bar">
        <Button title="Back" disabled={!tab?.canGoBack} onClick={() => void state.act('back')}>
          ←
        </Button>
        <Button
          title="Forward"
          disabled={!tab?.canGoForward}
          onClick={() => void state.act('forward')}
        >
          →
        </Button>
        {tab?.isLoading ? (
          <Button title="Stop" onClick={() => void state.act('stop')}>
            ✕
          </Button>
        ) : (
          <Button title="Reload" disabled={!tab?.url} onClick={() => void state.act('reload')}>
            ↻
          </Button>
        )}
        <Address
          key={tab?.id}
          state={state}
          field={address}
          workspace={workspace}
          onGo={() => (keysOfPageIn(panel.current!) ?? panel.current!).focus()}
        />
        <BrowserMenu state={state} />
      </div>
      {state.problem.value && (
        <p class="problem" role="alert">
          {state.problem.value}
        </p>
      )}
      {state.wanted.value !== undefined && <FindBar state={state} />}
      {tab?.isLoading && <progress aria-label="Loading" />}
      {tab && hasPage ? (
        <Page key={tab.id} state={state} tabId={tab.id} />
      ) : (
        <Start state={state} />
      )}
      <Downloads state={state} />
    </div>
  );
}

/**
 * The names must be spelled as nameOf builds them: Ctrl before Alt before Shift, then the key. A
 * handler whose command needs a tab does nothing without one, but the key is swallowed all the
 * same.
 */
const shortcuts: Readonly<
  Record<string, (state: BrowserState, address: HTMLInputElement) => void>
> = {
  'Ctrl+l': (_state, address) => {
    address.focus();
    address.select();
  },
  'Ctrl+t': (state) => void state.run({ kind: 'new-tab' }),
  'Ctrl+w': closeTab,
  'Ctrl+F4': closeTab,
  'Ctrl+f': (state) => (state.wanted.value ??= ''),
  'Ctrl+p': (state) => void state.act('print'),
  'Ctrl+r': (state) => void state.act('reload'),
  // With Shift the name is 'Shift+F5', which has no entry, so that key is left to the page.
  F5: (state) => void state.act('reload'),
  'Alt+ArrowLeft': (state) => void state.act('back'),
  'Alt+ArrowRight': (state) => void state.act('forward'),
  'Ctrl++': (state) => void state.zoom(1),
  'Ctrl+=': (state) => void state.zoom(1),
  'Ctrl+-': (state) => void state.zoom(-1),
  'Ctrl+0': (state) => void state.zoom(0),
};

/** Otherwise these keys would close the text that is in front elsewhere. */
function closeTab(state: BrowserState): void {
  const tabId = state.tab.value?.id;
  if (tabId !== undefined) void state.run({ kind: 'close-tab', tabId });
}

/** On a Mac, the command key takes the place of Ctrl. */
function nameOf(event: KeyboardEvent): string {
  const { altKey, shiftKey } = event;
  const key = keyOf(event);
  const held = [hasCommandKey(event) && 'Ctrl+', altKey && 'Alt+'];
  // Shift is left out for '+', which many keyboards give only with Shift: Ctrl, Shift and '+' make
  // 'Ctrl++', while Alt and the left arrow make 'Alt+ArrowLeft'. Keys that aren't held yield false
  // and are filtered out.
  return [...held, shiftKey && key !== '+' && 'Shift+', key].filter(Boolean).join('');
}

/**
 * The title is also the accessible name, as the children are mere signs such as an arrow.
 */
interface ButtonProps {
  readonly title: string;
  readonly disabled?: boolean;
  readonly onClick: () => void;
  readonly children: string;
}

function Button({ title, children, ...props }: ButtonProps) {
  return (
    <button type="button" title={title} aria-label={title} {...props}>
      {children}
    </button>
  );
}

/**
 * Selecting or closing only sends a command. The marked tab changes when the next snapshot brings
 * another activeTabId.
 */
function Tabs({ state }: { readonly state: BrowserState }) {
  const { tabs, activeTabId } = state.snapshot.value;
  return (
    <div class="tabs" role="tablist" aria-label="Pages">
      {tabs.map((tab) => (
        <div key={tab.id} class="tab" aria-current={tab.id === activeTabId}>
          <button
            type="button"
            role="tab"
            aria-selected={tab.id === activeTabId}
            title={tab.url}
            onClick={() => void state.run({ kind: 'select-tab', tabId: tab.id })}
          >
            {titleOf(tab)}
          </button>
          <Button
            title="Close"
            onClick={() => void state.run({ kind: 'close-tab', tabId: tab.id })}
          >
            ×
          </Button>
        </div>
      ))}
    </div>
  );
}

function titleOf({ title, url }: TabState): string {
  // An empty title counts as none, hence || and not ??. URL.parse gives null for what it can't
  // read instead of throwing, so a new tab without an address ends at 'New tab'.
  return title || URL.parse(url)?.host || 'New tab';
}

interface AddressProps {
  readonly state: BrowserState;
  readonly field: { readonly current: HTMLInputElement | null };
  readonly workspace: Workspace;
  readonly onGo: () => void;
}

function Address({ state, field, workspace, onGo }: AddressProps) {
  // Undefined while nothing has been typed, so that the field follows the tab's address, even
  // through redirects. Leaving the field drops the typed text. The panel keys this component by
  // tab, so a text never carries over to another tab.
  const typed = useSignal<string | undefined>(undefined);
  const { value: tab } = state.tab;
  const isEmpty = !tab?.url;
  // A tab without an address can only be used by typing one, but the focus is taken only if the
  // workspace says that the person is at work in the browser.
  useEffect(() => {
    if (isEmpty && workspace.isAtWorkIn('browser')) field.current!.focus();
  }, [isEmpty, field, workspace]);
  return (
    <form
      onSubmit={async (event) => {
        event.preventDefault();
        const { value: input } = field.current!;
        // Blank input is ignored. A refused address stays in the field to be corrected; after an
        // accepted one the focus moves on, and the resulting blur makes the field show the tab's
        // address again.
        if (input.trim() && (await state.go(input))) onGo();
      }}
    >
      <input
        ref={field as never}
        type="text"
        inputmode="url"
        spellcheck={false}
        aria-label="Address"
        placeholder="Address, or what to look for"
        list="browser-history"
        value={typed.value ?? tab?.url ?? ''}
        onInput={({ currentTarget }) => (typed.value = currentTarget.value)}
        onFocus={({ currentTarget }) => currentTarget.select()}
        onBlur={() => (typed.value = undefined)}
      />
      <datalist id="browser-history">
        {state.snapshot.value.history.map(({ url, title }) => (
          <option key={url} value={url}>
            {title}
          </option>
        ))}
      </datalist>
    </form>
  );
}

/**
 * Limits only the start view; the suggestions of the address field offer the entire history of the
 * snapshot.
 */
const MAX_RECENT = 8;

/** Stands where no page can be seen. */
function Start({ state }: { readonly state: BrowserState }) {
  const { value: tab } = state.tab;
  // Comes first, since a failed tab needs its message and a way to retry rather than the recent
  // pages.
  if (tab?.error !== undefined) {
    return (
      <div class="hint">
        <p>{tab.error}</p>
        <button type="button" onClick={() => void state.act('reload')}>
          Reload
        </button>{' '}
        <button type="button" onClick={() => void state.act('external')}>
          Open in your own browser
        </button>
      </div>
    );
  }
  // Takes the front of the history in the order in which the snapshot has it. Choosing an entry
  // loads it in the active tab, or in a new one if there is none.
  const recent = state.snapshot.value.history.slice(0, MAX_RECENT);
  return (
    <ul class="recent">
      {recent.map(({ url, title }) => (
        <li key={url}>
          <button type="button" title={url} onClick={() => void state.go(url)}>
            {title || url}
          </button>
        </li>
      ))}
    </ul>
  );
}

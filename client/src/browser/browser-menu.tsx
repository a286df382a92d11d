/*
 * Builds the "More" menu of the browser panel. Its entries act on the shared BrowserState, mostly
 * by sending a command whose promise is dropped, because a refusal is caught in there and ends up
 * in state.problem. Which entries are disabled or checked follows the signals, so a new snapshot
 * redraws the menu. Only clearing all data asks the person first.
 */
import { askToConfirm } from '../dialog/ask.tsx';
import { Menu, MenuEntry } from '../menu/menu.tsx';
import type { BrowserState } from './state.ts';

/**
 * The keys are the ids that the settings command stores and that are compared with searchEngine to
 * set the check mark; the names are only shown.
 */
const searchEngines = { '': 'DuckDuckGo', google: 'Google', bing: 'Bing' };

export function BrowserMenu({ state }: { readonly state: BrowserState }) {
  const { value: tab } = state.tab;
  // A tab whose page failed keeps its url, so opening it elsewhere stays possible while the other
  // page entries are disabled. A true value also implies a tab, which tab! below relies on.
  const hasPage = Boolean(tab?.url && !tab.error);
  const { searchEngine } = state.snapshot.value.settings;
  return (
    <Menu label="⋯" buttonProps={{ 'aria-label': 'More', title: 'More' }}>
      <MenuEntry onChoose={() => void state.run({ kind: 'new-tab' })}>New tab</MenuEntry>
      <MenuEntry disabled={!hasPage} onChoose={() => (state.wanted.value ??= '')}>
        Find in the page …
      </MenuEntry>
      <MenuEntry disabled={!hasPage} onChoose={() => void state.zoom(1)}>
        Larger
      </MenuEntry>
      <MenuEntry disabled={!hasPage} onChoose={() => void state.zoom(-1)}>
        Smaller
      </MenuEntry>
      <MenuEntry disabled={!hasPage || tab!.isLoading} onChoose={() => void state.act('print')}>
        Print …
      </MenuEntry>
      <MenuEntry disabled={!hasPage} onChoose={() => void state.act('screenshot')}>
        Save a picture of the page …
      </MenuEntry>
      <MenuEntry disabled={!tab?.url} onChoose={() => void state.act('external')}>
        Open in your own browser
      </MenuEntry>
      <hr />
      {Object.entries(searchEngines).map(([id, name]) => (
        <MenuEntry
          key={id}
          isChecked={id === searchEngine}
          onChoose={() => void state.run({ kind: 'settings', settings: { searchEngine: id } })}
        >
          Search with {name}
        </MenuEntry>
      ))}
      <hr />
      <MenuEntry onChoose={() => void state.run({ kind: 'clear-data', scope: 'history' })}>
        Clear the history
      </MenuEntry>
      <MenuEntry onChoose={() => void clearAll(state)}>Clear all browsing data …</MenuEntry>
    </Menu>
  );
}

async function clearAll(state: BrowserState): Promise<void> {
  const isAgreed = await askToConfirm({
    title: 'Clear all browsing data?',
    detail: 'All tabs of the browser close, and sites forget who you are.',
    action: 'Clear it',
  });
  // A refusal doesn't throw here, as run turns it into false and a text in state.problem.
  if (isAgreed) await state.run({ kind: 'clear-data', scope: 'all' });
}

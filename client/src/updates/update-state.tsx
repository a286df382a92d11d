/*
 * Draws the update menu from the shared `updateNews` signal, and again whenever that changes. The
 * phase decides on both the label and the entries. An entry opens a page or sends a request whose
 * answer is dropped here, so the menu moves on when news reaches the signal, not when a request
 * returns.
 */
import type { UpdateNews } from '@zorlen/page-channels';
import { Menu, MenuEntry } from '../menu/menu.tsx';
import { requestUpdate, updateNews } from './state.ts';

/** Tells in the window's bar of a newer Qiv, how far it is, and what can be done with it. */
export function UpdateState() {
  const { value: news } = updateNews;
  const state = news && stateOf(news);
  // Phases without a state, such as "checking", show the menu only if there is an `outdated` text.
  // With both, the state is the label and the text becomes the tooltip and a paragraph.
  const label = state ?? (news?.outdated && 'Start Qiv again');
  if (!news || !label) return null;
  const { phase, message, version, installsWhenReady, releasePage, downloadPage, outdated } = news;
  // A blocked restart keeps its entry, so it can be asked for again.
  const isReady = phase === 'ready' || phase === 'restart-blocked';
  return (
    <Menu
      label={label}
      class="update"
      buttonProps={{ id: 'update-state', title: outdated ?? message }}
    >
      {state && (
        <p>
          {version && <strong>Qiv {version}</strong>}
          {message}
        </p>
      )}
      {outdated && <p>{outdated}</p>}
      {isReady && (
        <MenuEntry onChoose={() => void requestUpdate('install')}>Restart to update</MenuEntry>
      )}
      {phase === 'downloading' && (
        <MenuEntry
          isChecked={installsWhenReady}
          onChoose={() => void requestUpdate(installsWhenReady ? 'cancel' : 'install')}
        >
          Restart as soon as it is ready
        </MenuEntry>
      )}
      {phase === 'available' && downloadPage && (
        <MenuEntry onChoose={() => void open(downloadPage)}>Download it …</MenuEntry>
      )}
      {releasePage && <MenuEntry onChoose={() => void open(releasePage)}>What is new …</MenuEntry>}
    </Menu>
  );
}

/**
 * Without a progress, a download reads "Update: 0 %".
 */
function stateOf({ phase, progress = 0 }: UpdateNews): string | undefined {
  switch (phase) {
    case 'available':
      return 'Update available';
    case 'downloading':
      return `Update: ${progress} %`;
    case 'ready':
    case 'restart-blocked':
      return 'Update ready';
    case 'saving':
    case 'restarting':
      return 'Restarting …';
    default:
      return undefined;
  }
}

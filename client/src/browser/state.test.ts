/*
 * Checks that closing the scope of a BrowserState leaves a watcher behind for downloads still
 * running, which tells their end through the shared notice. Snapshots are emitted by hand in place
 * of a real browser.
 */
import { Topic } from '@zorlen/core';
import type { BrowserSnapshot, DownloadState, QivBrowser } from '@zorlen/page-channels';
import { expect, test } from 'vitest';
import { notice } from '../notice/state.ts';
import { Scope } from '../scope.ts';
import { BrowserState } from './state.ts';

test('how a download ends is told though its panel was closed meanwhile', async () => {
  const snapshots = new Topic<BrowserSnapshot>({ name: 'snapshots' });
  // The position of a state becomes the id, so the second one is always "1.step".
  const tell = (...states: DownloadState['state'][]) =>
    snapshots.emit({
      tabs: [],
      downloads: states.map((state, id) => ({
        id: String(id),
        name: `${id}.step`,
        received: 1,
        total: 2,
        state,
      })),
      settings: { searchEngine: '' },
      history: [],
    });
  const browser = {
    subscribe: (listener: (snapshot: BrowserSnapshot) => void) => snapshots.subscribe(listener),
    // Never settles, so the first snapshot that the state asks for can't overwrite the emitted
    // ones.
    command: () => new Promise(() => {}),
  } as unknown as QivBrowser;
  const scope = new Scope();
  const { snapshot } = new BrowserState(browser, scope);
  tell('interrupted', 'progressing');
  expect(snapshot.value.downloads).toHaveLength(2);
  // Only download 1 is still running now, so only that one is watched.
  scope.close();
  tell('interrupted', 'progressing');
  expect(notice.value).toBeUndefined();
  // Both have broken off, but download 0 had done so before the closing and isn't told again.
  tell('interrupted', 'interrupted');
  expect(notice.value?.message).toBe('The download of “1.step” broke off.');
});

import type { Unsubscribe } from '@zorlen/core';
import type { PageBridge } from '@zorlen/desktop-shell/page';
import {
  browserCommandChannel,
  browserSnapshotChannel,
  browserViewChannel,
} from './browser-channels.ts';
import type { BrowserRequest, BrowserSnapshot } from './browser-channels.ts';

export type { OpenList, ViewInput, ViewNotice } from '@zorlen/desktop-shell/page';

/** The in-app browser, as the global `qivBrowser`. */
export interface QivBrowser {
  command(command: BrowserRequest['command']): Promise<BrowserSnapshot>;
  subscribe(listener: (snapshot: BrowserSnapshot) => void): Unsubscribe;
  /**
   * Hears the port of a tab each time that it is shown under the lease: `ViewNotice`s come from it, and it takes
   * `ViewInput`s. It closes when the tab is hidden.
   */
  onView(leaseId: string, listener: (port: MessagePort) => void): Unsubscribe;
}

export function createBrowserBridge(bridge: PageBridge, pixelRatio: () => number): QivBrowser {
  return {
    command(command) {
      const request: BrowserRequest = { command, pixelRatio: pixelRatio() };
      return bridge.invoke(browserCommandChannel, request) as Promise<BrowserSnapshot>;
    },
    subscribe: (listener) =>
      bridge.on(browserSnapshotChannel, (snapshot) => listener(snapshot as BrowserSnapshot)),
    onView: (leaseId, listener) =>
      bridge.on(browserViewChannel, (shown, [port]) => {
        if (shown === leaseId && port) listener(port);
      }),
  };
}

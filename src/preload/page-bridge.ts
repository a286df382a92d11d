import { bridge } from '@zorlen/desktop-shell/page';
import { readBootstrap } from './bootstrap-argument.ts';
import type { BootstrapArgument } from './bootstrap-argument.ts';
import { pageLoadedChannel, quiesceChannel, quiescedChannel } from './lifecycle-channels.ts';
import type { QuiescedReply, QuiesceRequest } from './lifecycle-channels.ts';
import { createPageRequests } from './request-bridge.ts';
import type { PageRequests } from './request-bridge.ts';

/** What the application offers to the page's scripts, as the global `qivPage`. */
export interface QivPage extends PageRequests {
  readonly bootstrap: BootstrapArgument;
  /** While it is held, closing the window asks the page to save first. */
  holdWindow(hold: boolean): void;
  /** Saves what the page holds before the application ends; answers whether it gave up on something. */
  onQuiesce(save: () => Promise<boolean>): void;
}

export function exposePageBridge(): void {
  let save: (() => Promise<boolean>) | undefined;
  bridge.on(quiesceChannel, async (request) => {
    const { attemptId } = request as QuiesceRequest;
    const forced = (await save?.().catch(() => true)) ?? false; // a page that never told holds nothing
    bridge.send(quiescedChannel, { attemptId, forced } satisfies QuiescedReply);
  });
  addEventListener('load', () => bridge.send(pageLoadedChannel, undefined));
  bridge.expose('qivPage', {
    ...createPageRequests(bridge),
    bootstrap: readBootstrap(bridge.arguments),
    holdWindow: (hold) => bridge.holdWindow(hold),
    onQuiesce: (handler) => {
      save = handler;
    },
  } satisfies QivPage);
}

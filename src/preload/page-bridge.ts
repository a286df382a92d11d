/*
 * Connects the page's own handlers with the questions that come over the bridge. The page hands
 * its handlers over through `qivPage`, they are kept in two variables, and the listeners call
 * whatever is there when a question comes. Until then there is nothing to save and the list is
 * empty.
 */
import { bridge } from '@zorlen/desktop-shell/page';
import type { LastWork } from '@zorlen/desktop-shell/page';
import {
  createPageRequests,
  pageLoadedChannel,
  quiesceChannel,
  quiescedChannel,
  readBootstrap,
} from '@zorlen/page-channels';
import type { QivPage, QuiescedReply, QuiesceRequest } from '@zorlen/page-channels';

/** Gives the page's scripts the global `qivPage`. */
export function exposePageBridge(): void {
  let save: (() => Promise<boolean>) | undefined;
  let listUnsaved: LastWork['listUnsaved'] = async () => [];
  bridge.on(quiesceChannel, async (request) => {
    const { attemptId } = request as QuiesceRequest;
    // A save that rejects counts as forced, so that a reply goes out even then.
    const forced = (await save?.().catch(() => true)) ?? false; // a page that never told holds nothing
    bridge.send(quiescedChannel, { attemptId, forced } satisfies QuiescedReply);
  });
  // Both are wrapped in functions, so that a handler that is set later is still found.
  bridge.onLost({ save: async () => save?.(), listUnsaved: () => listUnsaved() });
  addEventListener('load', () => bridge.send(pageLoadedChannel, undefined));
  bridge.expose('qivPage', {
    ...createPageRequests(bridge),
    bootstrap: readBootstrap(bridge.arguments),
    isInOwnBrowser: bridge.isInOwnBrowser,
    holdWindow: (hold) => bridge.holdWindow(hold),
    onQuiesce: (handler) => {
      save = handler;
    },
    onLost: (handler) => {
      listUnsaved = handler;
    },
  } satisfies QivPage);
}

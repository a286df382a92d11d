import type { LastWork } from '@zorlen/desktop-shell/page';
import type { BootstrapArgument } from './bootstrap-argument.ts';
import type { PageRequests } from './request-bridge.ts';

export type { UnsavedFile } from '@zorlen/desktop-shell/page';

/** What the application offers to the page's scripts, as the global `qivPage`. */
export interface QivPage extends PageRequests {
  readonly bootstrap: BootstrapArgument;
  /** What the page stores there is gone in the next run, apart from `localStorage`. */
  readonly isInOwnBrowser: boolean;
  /** While a page holds the window, closing it asks the page to save first. */
  holdWindow(hold: boolean): void;
  /** Saves what the page holds before the application ends; answers whether it gave up on something. */
  onQuiesce(save: () => Promise<boolean>): void;
  /** Lists the texts that couldn't be saved, once the application has ended. */
  onLost(listUnsaved: LastWork['listUnsaved']): void;
}

import type { QivBrowser, QivPage } from '@zorlen/page-channels';
import type { RuntimeBridge } from '@zorlen/runtime/client';

// What the application's own scripts leave in the page before ours run.
declare global {
  const qivBrowser: QivBrowser;
  const qivPage: QivPage;
  const zorlen: RuntimeBridge;
}

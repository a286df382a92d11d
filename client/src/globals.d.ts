import type { RuntimeBridge } from '@zorlen/runtime/client';
import type { QivBrowser } from '../../src/preload/browser-bridge.ts';
import type { QivPage } from '../../src/preload/page-bridge.ts';

// What the application's own scripts leave in the page before ours run.
declare global {
  const qivBrowser: QivBrowser;
  const qivPage: QivPage;
  const zorlen: RuntimeBridge;
}

import type { RuntimeBridge } from '@zorlen/runtime/client';
import type { QivPage } from '../../src/preload/page-bridge.ts';

// What the application's own scripts leave in the page before ours run.
declare global {
  const qivPage: QivPage;
  const zorlen: RuntimeBridge;
}

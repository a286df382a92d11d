/*
 * Puts the globals for the page's scripts in place; the pixel ratio is passed as a function
 * because it can change.
 */
import { bridge } from '@zorlen/desktop-shell/page';
import { createBrowserBridge } from '@zorlen/page-channels';
import { exposePageBridge } from './page-bridge.ts';
import { exposeRuntimeBridge } from './runtime-bridge.ts';

exposePageBridge();
exposeRuntimeBridge();
bridge.expose(
  'qivBrowser',
  createBrowserBridge(bridge, () => devicePixelRatio),
);

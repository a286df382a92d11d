export { WindowClosedError } from './browser/window-closed-error.ts';
export type {
  Channel,
  Confinement,
  Dialogs,
  Emitter,
  ForkOptions,
  MessageBox,
  PageFiles,
  PortEvents,
  Rectangle,
  SaveDialog,
  Shell,
  ShellPort,
  ShellWindow,
  Splash,
  System,
  Utility,
  WebDownload,
  WebPlace,
  WebView,
  WebViewEvents,
  WebViews,
  WindowEvents,
  WindowOptions,
  WindowState,
} from './contract.ts';
export type { PageBridge } from './page-bridge.ts';
export { openShell } from './shell.ts';
export { singleInstance } from './single-instance.ts';
export { storedPages } from './stored-pages.ts';
export type { StoredPages } from './stored-pages.ts';
export type { ShellOptions } from './windows.ts';

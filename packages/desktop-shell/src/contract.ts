import type { Readable } from 'node:stream';

/** Offers listening in the same way on every object of the shell. */
export interface Emitter<Events extends Record<keyof Events, unknown[]>> {
  on<Name extends keyof Events>(event: Name, handler: (...args: Events[Name]) => void): this;
  once<Name extends keyof Events>(event: Name, handler: (...args: Events[Name]) => void): this;
  off<Name extends keyof Events>(event: Name, handler: (...args: Events[Name]) => void): this;
}

/**
 * One end of a channel between any two processes, worker threads or pages.
 *
 * Messages arrive in order, as structured clones: bytes are copied, ports are handed over. They
 * wait in memory until `start`. What was posted before `close` is still delivered. When the far end
 * closes or dies, `close` comes exactly once, after the last message; a port's own `close()` is
 * silent, and posting to a closed port does nothing. A handler that throws closes the connection: both ends hear `close`.
 */
export interface ShellPort extends Emitter<PortEvents> {
  postMessage(data: unknown, ports?: readonly ShellPort[]): void;
  /** Sends these byte buffers of the data without a copy: nobody may change them from now on. */
  postSteady(data: unknown, ports: readonly ShellPort[], steady: readonly object[]): void;
  start(): void;
  close(): void;
}

export interface PortEvents {
  message: [message: { data: unknown; ports: ShellPort[] }];
  close: [];
}

export interface Channel {
  port1: ShellPort;
  port2: ShellPort;
}

/** What the main process stands on. Its utilities and invited workers import `./utility`. */
export interface Shell {
  createChannel(): Channel;
  forkUtility(entry: string, options: ForkOptions): Utility;
  /**
   * Admits a worker thread: start it with this `workerData`, and it has a parent port. Dismiss it when it has
   * ended: it may never have taken the ports that were posted to it.
   */
  inviteWorker(): { port: ShellPort; workerData: string; dismiss(): void };

  /** Starts the server of the program's pages. The rest of the program names only routes. */
  servePages(options: PageFiles): Promise<{ origin: string }>;
  /**
   * Shows a picture in the first window, which is blank until `openWindow`. It stays there until the page removes the
   * element with the id "splash". Does nothing when the window has a page already, or where no browser was started.
   */
  showSplash(splash: Splash): Promise<void>;
  /** Rejects with a `WindowClosedError` when a person closes the window before its page loads. */
  openWindow(options: WindowOptions): Promise<ShellWindow>;
  /** Answers the pages' `invoke` on a channel; what `answer` throws reaches the page as an error. */
  handle(channel: string, answer: (page: ShellWindow, value: unknown) => unknown): void;
  /** Listens to the pages' `send` on a channel; returns the way to stop. */
  on(channel: string, handler: (page: ShellWindow, value: unknown) => void): () => void;
  /**
   * Puts `headers(url, sent)` in place of the headers that pages send to these origins. Call it
   * before the first window opens.
   */
  rewriteRequests(
    origins: readonly string[],
    headers: (url: string, sent: Record<string, string>) => Promise<Record<string, string>>,
  ): void;

  /** The handler hears each time the process that draws the windows has died. The browser starts another by itself. */
  onGraphicsGone(handler: () => void): void;

  readonly dialogs: Dialogs;
  readonly system: System;
  readonly webViews: WebViews;

  /** Ends the utilities, windows and servers. */
  close(): Promise<void>;
}

export interface ForkOptions {
  /** What the process is called in the system's lists. */
  serviceName: string;
  /** The whole environment; without it the utility gets that of the main process. */
  env?: Record<string, string>;
  execArgv?: readonly string[];
  /** The utility's limits. Without them it may do whatever the person may. */
  confinement?: Confinement;
}

/**
 * What a utility may touch that runs other people's code: folders, which have to be there already, by each path that is
 * used for them, and a temporary folder of its own. It starts no programs and loads no native code, but can still start threads, which it
 * has to give up by itself.
 */
export interface Confinement {
  readonly read: readonly string[];
  readonly write: readonly string[];
  /**
   * Folders that links in its temporary folder lead to. It finds each link by the environment variable of this name, and
   * gives the folder back for good by removing the link, since it can make none. Where the system has no such links, as on
   * Windows for folders on a server, the variable is missing.
   */
  readonly lent?: Readonly<Record<string, string>>;
}

/** A Node.js process of the program. It ends with the main process, however that ends. */
export interface Utility extends Emitter<{ exit: [code: number | null] }> {
  readonly pid: number;
  /** The folder of a confined utility. It is removed with the process. */
  readonly temporaryFolder?: string;
  /** Keeps what is posted until the utility starts its `parentPort`. */
  readonly port: ShellPort;
  /** Like `stderr`, read it from the start or not at all: unread output is thrown away. */
  readonly stdout: Readable;
  /** Ends after `exit` was told, with everything that the utility wrote. */
  readonly stderr: Readable;
  /**
   * Puts `next` into the utility's `sharedWord` if that reads `current`: it hears of it also while its own thread is
   * busy. Both are 32-bit integers.
   */
  exchangeWord(current: number, next: number): void;
  /** Ends the process at once, also in an endless loop; false when it is gone already. */
  kill(): boolean;
}

export interface PageFiles {
  /** The file for a path with its query, as the page asked for it; without one the answer is 404. */
  fileFor(address: string): string | undefined;
  headers(file: string): Record<string, string>;
}

/** What a page will look like in one place of its window. */
export interface Splash {
  /** A data URL. */
  image: string;
  place: Rectangle;
  /** The inner size of the window that it was taken in. Others don't show it. */
  window: { width: number; height: number };
  /** Whether it was taken while the person's colours were dark. It isn't shown among light ones. */
  isDark: boolean;
  /** The colour around it. */
  ground: string;
}

export interface WindowOptions {
  route: string;
  /** The bundled script (a file) that runs in every document before the page's own ones. */
  preload: string;
  /** What the page reads as `arguments` of its bridge. */
  arguments: readonly string[];
  state?: WindowState;
  /**
   * Gives the page a storage of its own, in memory: it sees nothing that other pages stored, and leaves nothing. In a
   * person's own browser it shares theirs.
   */
  isPrivate?: boolean;
}

export interface Rectangle {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface WindowState {
  /** The bounds that the window has, or had last, while neither maximized nor full screen. */
  bounds: Rectangle;
  maximized: boolean;
  fullScreen: boolean;
}

/**
 * A window and the page in it. In a person's own browser the page works too, but nobody can focus,
 * measure or end its window: `focus`, `state` and `terminate` reject there.
 */
export interface ShellWindow extends Emitter<WindowEvents> {
  readonly id: number;
  /** The route that the page shows or showed last. */
  readonly route: string;
  readonly title: string;
  /** Waits for a page that is still loading; throws once the page is gone. */
  post(channel: string, value: unknown, ports?: readonly ShellPort[]): void;
  load(route: string): Promise<void>;
  reload(): Promise<void>;
  focus(): Promise<void>;
  /** Closes the window without asking the page. */
  close(): Promise<void>;
  /** The last known state once the window is closed. */
  state(): Promise<WindowState>;
  /** Ends the page's process, also when it hangs; `gone` follows. */
  terminate(): Promise<void>;
  /** Whether the page is out of reach, perhaps for long: its browser is elsewhere, and went without a word. */
  readonly isLost?: boolean;
  /** Gives another link to the page, which works once. Only pages in a person's own browser have it. */
  newLink?(): string;
}

export interface WindowEvents {
  /** The page's process ended by itself or was ended; a reload brings the page back. */
  gone: [details: { reason: string; exitCode?: number }];
  'load-failed': [
    failure: { errorCode?: number; errorDescription: string; url: string; isMainFrame: boolean },
  ];
  console: [line: { level: string; message: string; sourceId: string; lineNumber: number }];
  unresponsive: [];
  responsive: [];
  /** Another document took the place of the one before; its ports are closed. */
  navigated: [];
  /** The person closes a window whose page keeps it open: let it save, then call `close()`. */
  closing: [];
  /** A lost window was closed by nobody: its browser ended by a fault. */
  closed: [isLost: boolean];
}

export interface Dialogs {
  /** Shows the box and answers the chosen button's index; closing the box answers `cancel`, as does a browser that fails. */
  message(options: MessageBox): Promise<number>;
  folder(options: { startIn?: string }): Promise<string | undefined>;
  /** Chooses a file that is there. */
  file(options: OpenDialog): Promise<string | undefined>;
  save(options: SaveDialog): Promise<string | undefined>;
}

export interface MessageBox {
  type?: 'info' | 'question' | 'warning' | 'error';
  title?: string;
  message: string;
  detail?: string;
  buttons: readonly string[];
  /** The button that Enter presses; the first one unless told. */
  default?: number;
  /** The button that closing means; the last one unless told. */
  cancel?: number;
  /** Closes the box by itself, which answers `cancel`. */
  signal?: AbortSignal;
  /** Where to show it; otherwise any page that answers shows it, or a window of its own. */
  window?: ShellWindow;
}

export interface OpenDialog {
  startIn?: string;
  filters?: readonly FileFilter[];
}

export interface SaveDialog {
  title?: string;
  /** A file name, or a whole path to start at. */
  suggested?: string;
  filters?: readonly FileFilter[];
}

export interface FileFilter {
  name: string;
  /** The endings without their dots. */
  extensions: readonly string[];
}

export interface System {
  copyText(text: string): Promise<void>;
  openExternal(url: string): Promise<void>;
  /** Shows the file in the system's file manager. */
  revealFile(path: string): Promise<void>;
  /** Shows the file in the preview panel of macOS until the returned function is called. */
  previewFile(path: string): () => void;
  /** The names of the printers that can be chosen. */
  printers(): Promise<string[]>;
  print(pdf: Uint8Array, printer: string): Promise<void>;
  /** Keeps the computer awake until the returned function is called. */
  keepAwake(): () => void;
  /** The displays less their bars, the main one first; empty where the system doesn't tell. */
  workAreas(): Promise<Rectangle[]>;
  /** Resident bytes by process; processes that are gone are left out. */
  residentBytes(pids: readonly number[]): Promise<Map<number, number>>;
  /** Starts the program again with these arguments once this process has ended. */
  relaunch(args: readonly string[]): void;
}

/**
 * Pages of the web. A browser without windows draws them, which runs while there are any, and a page of the program
 * shows them.
 */
export interface WebViews {
  /** The first one decides how finely all are drawn. Rejects where no browser can be driven. */
  open(options: { pixelRatio: number }): Promise<WebView>;
  /** Forgets all that sites have stored. Every view has to be closed. */
  clearData(): Promise<void>;
}

export interface WebView extends Emitter<WebViewEvents> {
  readonly place: WebPlace;
  /** Settles when the page comes, and rejects with the browser's reason when it doesn't. */
  load(url: string): Promise<void>;
  go(steps: -1 | 1): Promise<void>;
  reload(): Promise<void>;
  stop(): Promise<void>;
  resize(size: { width: number; height: number; pixelRatio: number }): Promise<void>;
  zoom(factor: number): Promise<void>;
  /** Speaks with whoever shows the view, as `web/view-protocol.ts` tells, until the port closes. */
  show(port: ShellPort): void;
  /** Marks the text; an empty one marks nothing. With `next` it goes on from the last place. */
  find(
    text: string,
    options: { forward: boolean; next: boolean },
  ): Promise<{ current: number; total: number }>;
  /** What is seen of the page, scaled down to the longest side. */
  capture(options: { format: 'png' | 'jpeg'; maxSide?: number }): Promise<Uint8Array>;
  /** Gives a PDF. */
  print(): Promise<Uint8Array>;
  close(): Promise<void>;
}

export interface WebPlace {
  url: string;
  title: string;
  isLoading: boolean;
  canGoBack: boolean;
  canGoForward: boolean;
}

export interface WebViewEvents {
  /** The view shows another place. */
  changed: [];
  /** The page wants to open another one. */
  popup: [url: string];
  /** The page stands still until it has an answer. Nobody listening means yes. */
  question: [question: { kind: string; message: string; answer(accept: boolean): void }];
  'file-wanted': [give: (path: string) => void];
  download: [download: WebDownload];
  closed: [];
}

export interface WebDownload extends Emitter<{ progress: [] }> {
  /** The file's name as the site calls it: it may be anything. */
  readonly name: string;
  readonly received: number;
  /** The size in bytes, or 0 where the site doesn't tell it. */
  readonly total: number;
  readonly state: 'progressing' | 'completed' | 'cancelled' | 'interrupted';
  /** Where the file goes, in place of what is there. It is completed only then. */
  saveAs(path: string): void;
  cancel(): void;
}

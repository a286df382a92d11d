/** A page's way to the main process, for the scripts of `src/preload`. */
export interface PageBridge {
  /** What `openWindow` was given. */
  readonly arguments: readonly string[];
  /** The main process was started with QIV_SHELL_DEBUG set to "1". */
  readonly debug: boolean;
  /** The page is in the person's own browser. What it stores there is gone in the next run, apart from `localStorage`. */
  readonly isInOwnBrowser: boolean;
  invoke(channel: string, value: unknown): Promise<unknown>;
  send(channel: string, value: unknown): void;
  /**
   * Listens to what the main process posts. The ports fire `close` when their far end is gone. They
   * lose that when the page transfers them, so hand them on as objects: in an event made with
   * `new MessageEvent('message', { data, ports })`, not by `postMessage`.
   */
  on(channel: string, handler: (value: unknown, ports: readonly MessagePort[]) => void): () => void;
  /** Gives the page's own scripts a read-only global. */
  expose(name: string, value: unknown): void;
  /** While a page has something to save, closing its window asks the main process first. */
  holdWindow(hold: boolean): void;
  onLost(work: LastWork): void;
}

/** What is left to do for a page whose connection has ended. */
export interface LastWork {
  /** Called before the page loads anew, or once the program has ended: what the page keeps in the browser is there then. */
  save(): Promise<unknown>;
  /** Called after it where the program has ended. From then on, the page keeps nothing more. */
  listUnsaved(): Promise<readonly UnsavedFile[]>;
}

/** What couldn't be saved, for the person to save it by the browser. */
export interface UnsavedFile {
  readonly path: string;
  readonly content: Uint8Array<ArrayBuffer>;
  /** Removes it from the browser's storage. */
  forget(): Promise<void>;
}

export type { Splash } from './contract.ts';
export type { OpenList, ViewInput, ViewNotice } from './web/view-protocol.ts';

/** The bridge of the page in which a script of `src/preload` runs; nothing anywhere else. */
export const bridge = (globalThis as unknown as { qivShell: PageBridge }).qivShell;

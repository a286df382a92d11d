import type { Notice, Report } from '../ports/notices.ts';

/** What a page's bridge tells the main process. */
export type FromPage =
  | Report
  | { type: 'invoke'; id: number; channel: string; value: unknown }
  | { type: 'send'; channel: string; value: unknown }
  | { type: 'place'; route: string; title: string }
  | { type: 'pong' };

/** What the main process tells a page's bridge. */
export type ToPage =
  | Notice
  | { type: 'answer'; id: number; value: unknown }
  | { type: 'refusal'; id: number; message: string }
  | { type: 'post'; channel: string; value: unknown } // ports come beside it
  | { type: 'ping' }
  | { type: 'replaced' }; // by another document, which has the window from now on

/** What a page learns when it swaps its key for a new one. */
export interface Boot {
  key: string;
  document: string; // the ticket of this document's connection, good once
  arguments: readonly string[];
  debug: boolean;
  preload: string; // its address
  /** Tells this program from another one that has taken its port. The page never sends it. */
  proof: string;
  /** The person has gone on in a tab that another link opened. */
  isElsewhere: boolean;
  /** Only for pages in the person's own browser. */
  storage?: CarriedStorage;
}

/** What `localStorage` is to begin with, in a run of the program where it is empty. */
export interface CarriedStorage {
  readonly run: string;
  readonly values: Readonly<Record<string, string>>;
}

// What the main process asks of a page itself, with `askPage`.

export interface BoxContent {
  message: string;
  detail?: string;
  buttons: readonly string[];
  default?: number;
  /** The button that the Escape key stands for. Without one, it closes the box without an answer. */
  escape?: number;
}

/** A folder to choose, or with `fileName` a file to save. */
export interface PathQuestion {
  title: string;
  startIn: string;
  /** A file is to be saved, by this name at first. */
  fileName?: string;
  /** A file with one of these endings is to be opened. */
  endings?: string[];
}

export interface ChosenPath {
  folder: string;
  fileName: string;
}

export interface FolderListing {
  path: string;
  parent: string;
  folders: string[]; // their names
  files: string[];
}

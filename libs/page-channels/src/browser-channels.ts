import type { BrowserCommand, BrowserSettings } from './browser-commands.ts';

export const browserCommandChannel = 'qiv:browser-command';
export interface BrowserRequest {
  readonly command: BrowserCommand;
  /** The ratio of the screen that shows the page. */
  readonly pixelRatio: number;
}

/** This channel brings a snapshot after each change. */
export const browserSnapshotChannel = 'qiv:browser-snapshot';

/** What the in-app browser has for a window. */
export interface BrowserSnapshot {
  readonly tabs: readonly TabState[];
  readonly activeTabId?: string | undefined;
  readonly downloads: readonly DownloadState[];
  readonly settings: BrowserSettings;
  /** The pages that were visited, the last one first. */
  readonly history: readonly BrowserVisit[];
  /** The picture is only in the answer to "capture-preview", and only if the tab stayed at its page. */
  readonly preview?: BrowserPreview;
}

export interface TabState {
  readonly id: string;
  /** The address is empty before the first page. */
  readonly url: string;
  readonly title: string;
  readonly isLoading: boolean;
  readonly canGoBack: boolean;
  readonly canGoForward: boolean;
  readonly error?: string | undefined;
  readonly zoom: number;
  /** The place that was found last, counted from 1, among all. */
  readonly matches?: { readonly current: number; readonly total: number } | undefined;
}

export interface DownloadState {
  readonly id: string;
  readonly name: string;
  readonly received: number;
  /** The size in bytes, or 0 where the site doesn't tell it. */
  readonly total: number;
  readonly state: 'progressing' | 'completed' | 'cancelled' | 'interrupted';
}

export interface BrowserVisit {
  readonly url: string;
  readonly title: string;
}

export interface BrowserPreview {
  readonly tabId: string;
  readonly url: string;
  readonly dataUrl: string;
}

/** This channel brings the id of a lease and the port on which its tab is shown. */
export const browserViewChannel = 'qiv:browser-view';

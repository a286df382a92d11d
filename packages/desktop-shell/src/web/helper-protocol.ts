import type { OpenList } from './view-protocol.ts';

// The helper is a script in every page of the web. It has a world of its own there: it sees the document, and the
// page's scripts don't see it.

/** What the helper tells its view. */
export type HelperNotice =
  | { readonly type: 'cursor'; readonly cursor: string }
  | { readonly type: 'list'; readonly list: OpenList };

/** What the view has the helper do. */
export interface WebHelper {
  /** Chooses an option of the list that is open. */
  choose(option: number): void;
  /** Goes on from the last place with `next`. Without a text, nothing is marked any more. */
  find(text: string, forward: boolean, next: boolean): FoundText;
  zoom(factor: number): void;
}

export interface FoundText {
  /** The place counts from 1, and is 0 where the text isn't found. */
  readonly current: number;
  readonly total: number;
}

// What passes on the port between a view of the web and the page that shows it. Places are in the page's own pixels,
// from the view's top left corner.

/** What the page tells of the person. */
export type ViewInput =
  | {
      readonly type: 'mouse';
      readonly event: 'down' | 'up' | 'move';
      readonly x: number;
      readonly y: number;
      readonly button: 'none' | 'left' | 'middle' | 'right' | 'back' | 'forward';
      /** Those that are held, as `MouseEvent` has them. */
      readonly buttons: number;
      readonly clickCount: number;
      readonly modifiers: number;
    }
  | {
      readonly type: 'wheel';
      readonly x: number;
      readonly y: number;
      readonly deltaX: number;
      readonly deltaY: number;
      readonly modifiers: number;
    }
  | {
      readonly type: 'key';
      readonly event: 'down' | 'up';
      readonly key: string;
      readonly code: string;
      readonly keyCode: number;
      readonly location: number;
      readonly repeat: boolean;
      readonly modifiers: number;
    }
  /** Pasted, or composed of several keys. */
  | { readonly type: 'text'; readonly text: string }
  /** Being composed: it may still change. */
  | { readonly type: 'compose'; readonly text: string }
  | { readonly type: 'copy'; readonly cut: boolean }
  /** An option of the open list, by its number. */
  | { readonly type: 'choose'; readonly option: number }
  /** The last frame is on the screen, and the next one may come. */
  | { readonly type: 'drawn' };

/** As the debugging protocol has them. */
export const viewModifiers = { alt: 1, ctrl: 2, meta: 4, shift: 8 } as const;

/** What the page shows. */
export type ViewNotice =
  | { readonly type: 'frame'; readonly jpeg: Uint8Array<ArrayBuffer> }
  /** As CSS names it. */
  | { readonly type: 'cursor'; readonly cursor: string }
  | { readonly type: 'list'; readonly list: OpenList }
  /** What "copy" has found; the page puts it on the person's clipboard. */
  | { readonly type: 'copied'; readonly text: string };

/** A drop-down list that the person has opened, which the browser itself would draw in a window of its own. */
export interface OpenList {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
  readonly chosen: number;
  readonly options: readonly {
    readonly label: string;
    readonly group?: string;
    readonly disabled: boolean;
  }[];
}

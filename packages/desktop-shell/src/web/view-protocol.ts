// What passes on the port between a view of the web and the page that shows it. Places are in the page's own pixels,
// from the view's top left corner.

/** The keys that are held, by the names that events have for them. */
export interface ViewModifiers {
  readonly altKey: boolean;
  readonly ctrlKey: boolean;
  readonly metaKey: boolean;
  readonly shiftKey: boolean;
}

/** What the page tells of the person. */
export type ViewInput =
  | ({
      readonly type: 'mouse';
      readonly event: 'down' | 'up' | 'move';
      readonly x: number;
      readonly y: number;
      /** The button that was pressed or released. */
      readonly button: 'none' | 'left' | 'middle' | 'right' | 'back' | 'forward';
      /** The buttons that are held, as `MouseEvent` has them. */
      readonly buttons: number;
      readonly clickCount: number;
    } & ViewModifiers)
  | ({
      readonly type: 'wheel';
      readonly x: number;
      readonly y: number;
      readonly deltaX: number;
      readonly deltaY: number;
    } & ViewModifiers)
  | ({
      readonly type: 'key';
      readonly event: 'down' | 'up';
      readonly key: string;
      readonly code: string;
      readonly keyCode: number;
      readonly location: number;
      readonly repeat: boolean;
    } & ViewModifiers)
  /** Text that was pasted, or composed of several keys. */
  | { readonly type: 'text'; readonly text: string }
  /** Text that is being composed: it may still change. */
  | { readonly type: 'compose'; readonly text: string }
  | { readonly type: 'copy'; readonly cut: boolean }
  /** An option of the open list, by its number. */
  | { readonly type: 'choose'; readonly option: number }
  /** The last frame is on the screen, and the next one may come. */
  | { readonly type: 'drawn' };

/** What the page shows. */
export type ViewNotice =
  | {
      readonly type: 'frame';
      readonly jpeg: Uint8Array<ArrayBuffer>;
      /** The width in the pixels of the view, which may be fewer than those of the picture. */
      readonly width: number;
    }
  /** The mouse pointer, as CSS names it. */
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

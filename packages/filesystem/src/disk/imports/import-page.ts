export interface ImportRow {
  readonly name: string;
  readonly kind: 'symlink' | 'dir' | 'file' | 'other';
  /** The size of a file; 0 for anything else. */
  readonly size: number;
  readonly mtimeMs: number;
}

export interface ImportPage {
  readonly rows: readonly ImportRow[];
  /** Whether there are entries after those of the page. */
  readonly more: boolean;
}

export interface ImportRange {
  readonly position: number;
  readonly maximumBytes: number;
}

export type ProjectControlFrame =
  | { readonly type: 'trusted-roots'; readonly roots: readonly string[] }
  | { readonly type: 'import-grants'; readonly grants: readonly PublishedImportGrant[] };

/** The person has saved files where they chose, which may be in a project. The paths are absolute. */
export interface SavedFiles {
  readonly type: 'files-saved';
  readonly paths: readonly string[];
}

/** A file or folder that a person chose to import from, and the page that may do so. */
export interface PublishedImportGrant {
  readonly grant: string;
  readonly path: string;
  readonly kind: 'directory' | 'file';
  /** The file's numbers in decimal digits: they are larger than a number holds exactly. */
  readonly identity: { readonly dev: string; readonly ino: string };
  readonly owner: string;
}

export interface CheckoutFrame {
  readonly type: 'checkout-registered' | 'checkout-released';
  readonly workspaceRoot: string;
  readonly projectRoot: string;
}

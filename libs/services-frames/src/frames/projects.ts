export type ProjectControlFrame =
  | { readonly type: 'trusted-roots'; readonly roots: readonly string[] }
  | { readonly type: 'import-grants'; readonly grants: readonly PublishedImportGrant[] };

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

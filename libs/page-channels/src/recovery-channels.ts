/** What a person may have moved aside at the next start, in the order in which it is done. */
export const resettableStores = [
  'folder-list',
  'window-layout',
  'local-database',
  'caches',
] as const;
export type ResettableStore = (typeof resettableStores)[number];

export const simpleRecoveryActions = [
  'cancel-auto-install',
  'install-update',
  'check-for-updates',
  'download-qiv',
  'show-logs',
  'copy-diagnostics',
] as const;

/** What the recovery page asks for. */
export type RecoveryAction =
  | { readonly type: 'restart'; readonly mode: 'normal' | 'safe' }
  | { readonly type: 'reset'; readonly store: ResettableStore }
  | { readonly type: (typeof simpleRecoveryActions)[number] };

/** What the recovery page shows. */
export interface RecoveryState {
  /** The person opened the window from a menu, and nothing need be wrong. */
  readonly isFromMenu: boolean;
  readonly update: RecoveryUpdate;
  readonly pendingResets: readonly ResettableStore[];
  /** Whether there is a page to download Qiv from. */
  readonly canDownload: boolean;
}

export interface RecoveryUpdate {
  readonly status: string;
  readonly canCheck: boolean;
  /** An update can be installed now. */
  readonly canInstall: boolean;
  /** The words about an update that is going to be installed by itself. */
  readonly autoInstall?: string;
}

// Only the page of the recovery window is answered here.
export const recoveryStateChannel = 'qiv:recovery-state';
export const recoveryActionChannel = 'qiv:recovery-action';
export const recoveryChangeChannel = 'qiv:recovery-change';

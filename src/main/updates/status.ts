import type { UpdateNews, UpdatePhase } from '@zorlen/page-channels';

/** A release that is newer than this copy. */
export interface UpdateOffer {
  readonly version: string;
  readonly tag: string;
  readonly releasePage?: string;
}

/** The one release that a copy takes whose way to update is being tried. */
export interface ExpectedUpdate {
  readonly version: string;
  readonly tag: string;
  readonly sourceCommit: string;
}

/** What finds and installs releases, whichever way this copy was installed. */
export interface Updater {
  news(): UpdateNews;
  phase(): UpdatePhase;
  /** Settles with the check, also one that runs already. It never rejects: the news tell what failed. */
  check(): Promise<void>;
  /** Saves the person's work, installs the release and restarts; before it is ready, as soon as it is. */
  install(): Promise<void>;
  /** Takes back an install that waits for its release. */
  cancelInstall(): void;
  close(): void;
}

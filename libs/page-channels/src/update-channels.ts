export type UpdatePhase =
  | 'available' // for the person to download, since this copy can't
  | 'checking'
  | 'current'
  | 'disabled'
  | 'downloading'
  | 'error'
  | 'move-required'
  | 'offline'
  | 'ready'
  | 'restart-blocked' // the application stayed open; the release is still ready
  | 'restarting'
  | 'saving'
  | 'system-managed';

/** How it goes with updates. */
export interface UpdateStatus {
  /** The number rises by one with each status. */
  readonly revision: number;
  readonly phase: UpdatePhase;
  /** The version of the release on offer. `releasePage` tells of it. */
  readonly version?: string;
  readonly releasePage?: string;
  /** The page for a download by hand, where there is one. */
  readonly downloadPage?: string;
  readonly detail?: string;
  /** Why this copy can't be updated until a person does something. */
  readonly blockedReason?: string;
}

/** The status with its sentence for people. */
export interface UpdateNews extends UpdateStatus {
  readonly message: string;
  /** The update is going to be installed as soon as it is ready. */
  readonly installsWhenReady: boolean;
  /** The part of the release that is downloaded already, in hundredths. */
  readonly progress?: number;
  /** What a person has to do, since the program's files aren't those any more that run. */
  readonly outdated?: string;
}

export const updateNewsChannel = 'qiv:update-news';

/** Answers the latest news, after the request if there is one. */
export const updatesChannel = 'qiv:updates';
export type UpdateRequest = 'cancel' | 'check' | 'install' | undefined;

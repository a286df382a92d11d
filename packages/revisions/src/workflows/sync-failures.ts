/** Why a backup isn't up to date, for the person and for what comes next. */
export interface SyncFailure {
  readonly message: string;
  /** What they can do about it. */
  readonly reason: 'offline' | 'signIn' | 'access' | 'missing' | 'storage' | 'unknown';
  /** Somebody has to do something first. It is tried again all the same, but seldom. */
  readonly needsPerson: boolean;
  /** The remote is left alone for so many milliseconds, whatever is saved meanwhile. */
  readonly pause?: number;
}

/** What a remote or Git refused. */
export interface SyncRefusal {
  readonly reason: string;
  readonly code?: string | undefined;
  readonly error?: unknown;
}

const reasons: Readonly<Record<string, SyncFailure['reason']>> = {
  REMOTE_UNAUTHENTICATED: 'signIn',
  REMOTE_REAUTHORIZATION_REQUIRED: 'signIn',
  REMOTE_FORBIDDEN: 'access',
  REMOTE_NOT_FOUND: 'missing',
  REMOTE_TOO_LARGE: 'storage',
  REMOTE_UNAVAILABLE: 'offline',
  REMOTE_RATE_LIMITED: 'offline',
  DISK_FULL: 'storage',
};

const reasonsForPeople: readonly SyncFailure['reason'][] = [
  'signIn',
  'access',
  'missing',
  'storage',
];

/** Hosts lock out whoever is refused again and again. */
const refusedPause = 5 * 60_000; // milliseconds

export function failureOf({ reason: message, code = '', error }: SyncRefusal): SyncFailure {
  const reason = reasons[code] ?? 'unknown';
  const needsPerson = reasonsForPeople.includes(reason) || code === 'INVALID_TRANSPORT';
  const { retryAfterMilliseconds: asked } = (error ?? {}) as {
    readonly retryAfterMilliseconds?: unknown;
  };
  const pause = typeof asked === 'number' ? asked : needsPerson ? refusedPause : undefined;
  return { message, reason, needsPerson, ...(pause !== undefined && { pause }) };
}

const firstRetry = 5000; // milliseconds
const longestRetry = 5 * 60_000;

/** How long to wait after so many tries in a row. */
export function retryAfter(tries: number): number {
  return Math.min(longestRetry, firstRetry * 2 ** (tries - 1));
}

/** What a remote lacks since Git LFS is missing there or here. */
export interface LargeFilesLeft {
  /** The host, as people call it. */
  readonly remote: string;
  readonly paths: readonly string[];
  /** Which computer has them. Absent where nobody has noted it. */
  readonly computer?: string | undefined;
  /** That computer is the one without Git LFS, and not the host. */
  readonly isUnsent?: boolean;
}

export function wordsOfLargeFiles({
  remote,
  paths,
  computer = 'the computer that saved it',
  isUnsent = false,
}: LargeFilesLeft): string {
  const [first = '', second, ...further] = paths;
  const names =
    further.length > 0 ? `${first}, ${second} and ${further.length} more` : paths.join(' and ');
  const verb = paths.length === 1 ? 'is' : 'are';
  const place = `The new ${names} ${verb} only on ${computer}`;
  return isUnsent ? `${place}. ${needsGitLfs}` : `${remote} takes no large files. ${place}.`;
}

const needsGitLfs =
  'Install Git LFS there to send large files. It is free: git-lfs.com, or “git-lfs” among the packages of your Linux.';

/** Why a backup isn't up to date, for the person and for what comes next. */
export interface SyncFailure {
  readonly message: string;
  /** What they can do about it. */
  readonly reason: 'offline' | 'signIn' | 'access' | 'missing' | 'storage' | 'unknown';
  /** Trying again by itself would help nobody. */
  readonly isFinal: boolean;
  /** The remote asked to be left alone for so many milliseconds. */
  readonly wait?: number;
  readonly isWait: boolean;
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
  ENGINE_FAILED: 'offline',
};

const finalReasons: readonly SyncFailure['reason'][] = ['signIn', 'access', 'missing', 'storage'];

export function failureOf({ reason: message, code = '', error }: SyncRefusal): SyncFailure {
  const reason = reasons[code] ?? 'unknown';
  const wait = (error as { readonly retryAfterMilliseconds?: unknown } | undefined)
    ?.retryAfterMilliseconds;
  return {
    message,
    reason,
    isFinal: finalReasons.includes(reason) || code === 'INVALID_TRANSPORT',
    isWait: typeof wait === 'number',
    ...(typeof wait === 'number' && { wait }),
  };
}

const firstRetry = 5000; // milliseconds
const longestRetry = 5 * 60_000;

export function retryAfter(failures: number): number {
  return Math.min(longestRetry, firstRetry * 2 ** (failures - 1));
}

// What remotes answer, read from what Git and git-lfs print.

import { RevisionPortError, type RemoteRefusalCode } from '../contract/errors.ts';

export interface StderrRefusal {
  readonly status?: number;
  /** What the server says, for people. */
  readonly message?: string;
  /** A line of it that is for programs. */
  readonly detail?: string;
}

/** What a remote's refusal looks like in Git's words. Empty when none is to be seen. */
export function gitStderrRefusal(stderr: string): StderrRefusal {
  const said = stderr
    .split(/\r?\n/)
    .filter((line) => line.startsWith('remote: '))
    .map((line) => line.slice('remote: '.length).trim())
    .filter((line) => line !== '' && !gitHookSideband.test(line));
  const detail = said.find((line) => refusalCodeLine.test(line));
  const message = said.filter((line) => line !== detail).join(' ');
  const status = statusOf(stderr);
  return {
    ...(status !== undefined && { status }),
    ...(message !== '' && { message }),
    ...(detail !== undefined && { detail }),
  };
}

/** Progress of the server, and the frames that its hooks draw around their words. */
const gitHookSideband =
  /^(?:[-=*#~_|+]+|(?:Counting|Compressing|Enumerating|Resolving|Total|Finding)\b.*|hooks?\/?\S*:.*)$/i;

/** A line for programs, such as "GIT_LFS_QUOTA_EXCEEDED" or "GH001: Large files detected." */
const refusalCodeLine = /^[A-Z][A-Z0-9]*(?:_[A-Z0-9]+)+\b|^[A-Z]+\d+:/;

function statusOf(stderr: string): number | undefined {
  const match =
    /(?:The requested URL returned error|RPC failed; HTTP|error: HTTP)[: ]\s*(\d{3})/.exec(stderr);
  if (match) return Number(match[1]);
  if (/could not read (?:Username|Password) for|Authentication (?:failed|required)/.test(stderr))
    return 401;
  if (/repository (?:.* )?not found/i.test(stderr)) return 404;
  return undefined;
}

/** Git doesn't print how long a server wants to be left alone. */
const defaultRateLimitWait = 60_000; // milliseconds

/** Returns nothing when the remote has refused nothing: then the failure is another. */
export function remoteRefusalOf(stderr: string, remote = 'remote'): RevisionPortError | undefined {
  const { status, message } = gitStderrRefusal(stderr);
  if (status === undefined) return undefined;
  const [code, text] = refusals[status] ?? defaultRefusal(status);
  return new RevisionPortError(code, message ?? text.replace('<remote>', remote), {
    status,
    cause: new Error(stderr.trim()),
    retryAfterMilliseconds: status === 429 ? defaultRateLimitWait : undefined,
  });
}

const missing = [
  'REMOTE_NOT_FOUND',
  'The repository of <remote> was not found. Check its address and your access.',
] as const;

const refusals: Readonly<Record<number, readonly [RemoteRefusalCode, string]>> = {
  401: ['REMOTE_UNAUTHENTICATED', 'Sign in to <remote> again.'],
  403: ['REMOTE_FORBIDDEN', 'This account may not do that on <remote>.'],
  404: missing,
  410: missing,
  413: ['REMOTE_TOO_LARGE', 'That is more than <remote> takes at once.'],
  429: ['REMOTE_RATE_LIMITED', '<remote> was asked too often. Qiv tries again in a while.'],
};

function defaultRefusal(status: number): readonly [RemoteRefusalCode, string] {
  return status >= 500
    ? ['REMOTE_UNAVAILABLE', '<remote> has a problem of its own. Try again later.']
    : ['REMOTE_REJECTED', '<remote> refused the request.'];
}

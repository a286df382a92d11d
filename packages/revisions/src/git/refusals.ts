// What remotes answer, and why they can't be reached, read from what Git and git-lfs print.

import { isAbsolute } from 'node:path';
import {
  RevisionPortError,
  type RemoteRefusalCode,
  type RevisionErrorCode,
} from '../contract/errors.ts';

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
    .split(/[\r\n]+/) // progress takes the place of its own line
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
  if (unauthenticated.test(stderr)) return 401;
  if (/^batch response: Authorization error/m.test(stderr)) return 403;
  if (/repository (?:.* )?not found/i.test(stderr)) return 404;
  return undefined;
}

const unauthenticated =
  /could not read (?:Username|Password) for|unable to get password|Authentication (?:failed|required)|Git credentials for .* not found/;

/** What the systems themselves say. */
const fullDisk =
  /no space left on device|disk quota exceeded|unable to write (?:loose object|sha1) file/i;

const fullStorage =
  /\b413\b|GIT_LFS_QUOTA_EXCEEDED|entity too large|storage quota|storage plan|no space left/i;

/** Whether the remote has no more room, by whatever it says. */
export function isStorageRefusal(text: string): boolean {
  return fullDisk.test(text) || fullStorage.test(text);
}

/**
 * Hosts without Git LFS don't know its command over SSH, and have nothing at its address over HTTP. Where the whole
 * repository is missing, whoever asks for its refs hears of that.
 */
export function takesNoLargeFiles(said: string): boolean {
  const isUnknownCommand = /(?:^|: )batch request: .*exit status (?!255\b)\d+/ms; // 255: there is no connection
  const isUnknownAddress =
    /(?:^|: )batch response: (?:Repository or object not found|Not Found|Not Implemented|Expected JSON type|Git LFS is not enabled|.*from HTTP (?:404|405|501))/im;
  return isUnknownCommand.test(said) || isUnknownAddress.test(said);
}

/** Whether Git has no Git LFS on this computer, by what it says. */
export function lacksGitLfs(said: string): boolean {
  return said.includes("'lfs' is not a git command");
}

/** Returns what a remote says in words for people. */
export function plainReason(said: string, remote: string): string {
  return fullDisk.test(said)
    ? `There is no space left in ${remote}.`
    : said.replace('<remote>', remote);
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

const moved = [
  'REMOTE_NOT_FOUND',
  '<remote> has this repository at another address now. Connect that one. It mostly ends in “.git”.',
] as const;

const refusals: Readonly<Record<number, readonly [RemoteRefusalCode, string]>> = {
  301: moved,
  302: moved,
  307: moved,
  308: moved,
  401: ['REMOTE_UNAUTHENTICATED', 'Sign in to <remote> again.'],
  403: ['REMOTE_FORBIDDEN', 'This account may not do that on <remote>.'],
  404: missing,
  410: missing,
  413: ['REMOTE_TOO_LARGE', 'That is more than <remote> takes at once.'],
  429: ['REMOTE_RATE_LIMITED', '<remote> was asked too often.'],
};

function defaultRefusal(status: number): readonly [RemoteRefusalCode, string] {
  return status >= 500
    ? ['REMOTE_UNAVAILABLE', '<remote> has a problem of its own. Try again later.']
    : ['REMOTE_REJECTED', '<remote> refused the request.'];
}

/**
 * Git opens no folder of another account, as where a person's files came from another computer. Of the two ways out it names only
 * the one for folders that are shared.
 */
export function foreignOwnerIn(stderr: string): string | undefined {
  const path = /dubious ownership in repository at ('.+')/.exec(stderr)?.[1];
  const sharing = /git config --global --add safe\.directory .+/.exec(stderr)?.[0];
  if (path === undefined || sharing === undefined) return undefined;
  return `Git doesn’t open ${path}, since it belongs to another account. In a terminal, sudo chown -R "$USER" ${path} makes it yours, as after a move from another computer, and ${sharing} lets you share it.`;
}

/** Why nothing came back from the remote. Returns nothing where the failure is another. */
export function connectionFailureOf(stderr: string, remote: string): RevisionPortError | undefined {
  const foreign = foreignOwnerIn(stderr);
  if (foreign !== undefined) {
    const message = isAbsolute(remote) ? foreign : `At ${remote}: ${foreign}`;
    return new RevisionPortError('REMOTE_REJECTED', message, { cause: new Error(stderr.trim()) });
  }
  const [, code, text] = connectionFailures.find(([said]) => said.test(stderr)) ?? [];
  if (!code || text === undefined) return undefined;
  const cause = new Error(stderr.trim());
  return new RevisionPortError(code, text.replace('<remote>', remote), { cause });
}

const connectionFailures: readonly (readonly [RegExp, RevisionErrorCode, string])[] = [
  [
    new RegExp(`^(?!remote: ).*(?:${fullDisk.source})`, 'im'), // this computer's own
    'DISK_FULL',
    'The disk is full.',
  ],
  [
    /Permission denied \(/,
    'REMOTE_UNAUTHENTICATED',
    '<remote> doesn’t know your SSH key. The https address of the repository works with a name and a password.',
  ],
  [
    /Host key verification failed/,
    'REMOTE_UNAUTHENTICATED',
    'Your SSH doesn’t know <remote>, or not with this key. Connect to it in a terminal first.',
  ],
  [
    /certificate/,
    'REMOTE_REJECTED',
    'The connection to <remote> isn’t safe: its certificate is not valid.',
  ],
  [
    /does not appear to be a git repository|not a git repository/,
    'REMOTE_UNAVAILABLE',
    'There is no repository at <remote>. Is its disk connected, and the address right?',
  ],
  [
    /unable to access|unable to connect|Could not read from remote|hung up|early EOF|unexpected disconnect/,
    'REMOTE_UNAVAILABLE',
    'Nobody answers at <remote>, or the address is wrong.',
  ],
];

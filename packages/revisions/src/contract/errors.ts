import { CodedError } from '@zorlen/core';
import type { LfsPointer } from './tree.ts';

export type RevisionErrorCode =
  /** Git could not be started. */
  | 'ENGINE_UNAVAILABLE'
  | 'ENGINE_FAILED'
  /** The folder's repository can't keep the revisions of a project. */
  | 'INVALID_REPOSITORY'
  /** A remote's name, address or ref that is unsafe to use or never leaves this computer. */
  | 'INVALID_TRANSPORT'
  | 'UNKNOWN_REVISION'
  | 'CHECKOUT_CONFLICT'
  /** Neither this computer nor a remote has the object. */
  | 'MISSING_LARGE_OBJECT'
  | 'UNSUPPORTED_OPERATION'
  /** This computer has no more room for what comes from a remote. */
  | 'DISK_FULL'
  | 'BRANCH_RENAME_LINKED'
  | 'BRANCH_RENAME_PUSHED'
  | RemoteRefusalCode;

/** What a remote answered. */
export type RemoteRefusalCode =
  | 'REMOTE_REJECTED'
  | 'REMOTE_NOT_FOUND'
  | 'REMOTE_UNAUTHENTICATED'
  | 'REMOTE_FORBIDDEN'
  | 'REMOTE_RATE_LIMITED'
  | 'REMOTE_TOO_LARGE'
  | 'REMOTE_UNAVAILABLE'
  | 'REMOTE_REAUTHORIZATION_REQUIRED';

export interface RevisionErrorDetails extends ErrorOptions {
  /** The HTTP status that a remote answered with. */
  readonly status?: number | undefined;
  readonly retryAfterMilliseconds?: number | undefined;
}

/** The message can be shown and logged: it holds neither addresses with passwords nor command lines. */
export class RevisionPortError extends CodedError {
  declare readonly code: RevisionErrorCode;
  readonly status?: number;
  /** How long a remote asked to be left alone. It is a wait, not a failure. */
  readonly retryAfterMilliseconds?: number;

  constructor(
    code: RevisionErrorCode,
    message: string,
    { cause, status, retryAfterMilliseconds }: RevisionErrorDetails = {},
  ) {
    super(code, message, cause === undefined ? undefined : { cause });
    if (status !== undefined) this.status = status;
    if (retryAfterMilliseconds !== undefined) this.retryAfterMilliseconds = retryAfterMilliseconds;
  }
}

/** Somebody has written the files just then. It can be tried again at once. */
export class FilesBusyError extends RevisionPortError {
  constructor(message: string) {
    super('CHECKOUT_CONFLICT', message);
    this.name = 'FilesBusyError';
  }
}

/** Somebody has cleaned up the store, and with it files that no revision had yet. They have to be read again. */
export class MissingContentsError extends RevisionPortError {
  constructor() {
    super('ENGINE_FAILED', 'The store lost files that were about to be saved.');
    this.name = 'MissingContentsError';
  }
}

/** The backup lacks large objects. A remote that the person hasn't agreed to may have them. */
export class LargeObjectsElsewhereError extends RevisionPortError {
  /** The address of that remote. */
  readonly url: string;

  constructor(url: string) {
    super('MISSING_LARGE_OBJECT', 'Large files of this project are still to be fetched.');
    this.name = 'LargeObjectsElsewhereError';
    this.url = url;
  }
}

/** A remote that takes no large files can't give any either. */
export class NoLargeObjectsError extends RevisionPortError {
  /** What people call the remote. */
  readonly remote: string;
  readonly missing: readonly LfsPointer[];

  constructor(remote: string, missing: readonly LfsPointer[]) {
    super('MISSING_LARGE_OBJECT', `${remote} takes no large files, and has none of this project.`);
    this.name = 'NoLargeObjectsError';
    this.remote = remote;
    this.missing = missing;
  }
}

/** The remote has no room for the large files of these revisions. */
export class LfsQuotaError extends RevisionPortError {
  /** The largest files first. */
  readonly paths: readonly string[];

  constructor(message: string, paths: readonly string[]) {
    super('REMOTE_TOO_LARGE', message);
    this.name = 'LfsQuotaError';
    this.paths = paths;
  }
}

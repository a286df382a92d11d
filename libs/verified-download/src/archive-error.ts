import { CodedError } from '@zorlen/core';

export type ArchiveErrorCode =
  | 'DOWNLOAD_FAILED'
  | 'INTEGRITY_MISMATCH'
  | 'EXTRACTION_REFUSED'
  | 'UNSUPPORTED_FEATURE';

export type ArchiveErrorReason =
  // Downloads
  | 'transport'
  | 'http-status'
  | 'byte-length'
  | 'redirect'
  // Integrity
  | 'digest'
  // Extraction
  | 'limit'
  | 'duplicate-path'
  | 'unsafe-path'
  | 'escaping-link'
  | 'malformed'
  // Members of zip archives
  | 'encryption'
  | 'zip-symlink'
  | 'compression-method';

interface ArchiveErrorOptions extends ErrorOptions {
  readonly reason: ArchiveErrorReason;
  readonly path?: string;
  readonly detail?: string;
}

/** Why a file could not be had, or an archive not be unpacked. */
export class ArchiveError extends CodedError {
  declare readonly code: ArchiveErrorCode;
  readonly reason: ArchiveErrorReason;
  /** The address, the file or the archive's member. */
  readonly path?: string;
  /** The cause in a few words. Callers tell it in place of the message. */
  readonly detail?: string;

  constructor(
    code: ArchiveErrorCode,
    message: string,
    { reason, path, detail, ...options }: ArchiveErrorOptions,
  ) {
    super(code, message, options);
    this.reason = reason;
    if (path !== undefined) this.path = path;
    if (detail !== undefined) this.detail = detail;
  }
}

/** The error of an archive that is broken, too large or not to be trusted. The path is the member's. */
export function refused(
  reason: ArchiveErrorReason,
  message: string,
  path?: string,
  cause?: unknown,
): ArchiveError {
  const place = path === undefined ? {} : { path };
  return new ArchiveError('EXTRACTION_REFUSED', message, { reason, ...place, cause });
}

/*
 * Fetches a file into memory and returns its bytes if they match the pinned integrity. `download`
 * repeats single attempts while their failures are transient, with a growing pause between them.
 * An attempt reports failure as a value that says whether another try makes sense, whereas an
 * abort by the caller is thrown and ends everything. The digest is compared after the last
 * attempt, so a mismatch isn't retried.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { messageOf } from '@zorlen/core';
import { ArchiveError, type ArchiveErrorReason } from './archive-error.ts';
import { readBoundedStream } from './bounded-stream.ts';
import { integrityMatches } from './integrity.ts';
import { stallWatch } from './stall-watch.ts';
import { transportCause } from './transport-cause.ts';

export interface FetchVerifiedInput {
  readonly url: string;
  /** One or more pins such as "sha512-…", with blanks between them. */
  readonly integrity: string;
  /** What the file must have exactly. */
  readonly byteLength?: number;
  /** What the file may have at most, where the exact length isn't known. */
  readonly maximumBytes?: number;
  /** Without it, redirects are followed wherever they lead. */
  readonly redirect?: RedirectPolicy;
  readonly fetch?: typeof globalThis.fetch;
  readonly signal: AbortSignal;
}

export interface RedirectPolicy {
  /** How many redirects are followed. */
  readonly maximum: number;
  /**
   * Asked about the target of a redirect, not about the first address.
   */
  readonly allow: (url: URL) => boolean;
}

const attempts = 4;
const firstPauseMilliseconds = 100; // doubled before each further attempt
const stallTimeoutMilliseconds = 30_000;

/** Downloads a file that is known by its digest. Whatever fails is an `ArchiveError`, unless the signal aborts. */
export async function fetchVerified(input: FetchVerifiedInput): Promise<Uint8Array> {
  const { url, integrity } = input;
  const bytes = await download(input);
  if (integrityMatches(bytes, integrity)) return bytes;
  const message = `${url} does not match its pinned integrity.`;
  throw new ArchiveError('INTEGRITY_MISMATCH', message, { reason: 'digest', path: url });
}

type Attempt =
  | { readonly bytes: Uint8Array }
  | { readonly failure: ArchiveError; readonly isTransient: boolean };

async function download(input: FetchVerifiedInput): Promise<Uint8Array> {
  for (let attempt = 1; ; attempt += 1) {
    const outcome = await tryOnce(input, attempt);
    if ('bytes' in outcome) return outcome.bytes;
    if (!outcome.isTransient || attempt === attempts) throw outcome.failure;
    // The pauses are 100, 200 and 400 milliseconds, and the fourth failure is thrown.
    const pause = firstPauseMilliseconds * 2 ** (attempt - 1);
    // An abort ends the pause early. Its rejection is swallowed here so that the next line throws
    // the signal's own reason.
    await wait(pause, undefined, { signal: input.signal }).catch(() => undefined);
    input.signal.throwIfAborted();
  }
}

async function tryOnce(input: FetchVerifiedInput, attempt: number): Promise<Attempt> {
  const { url, byteLength, maximumBytes = Infinity, signal } = input;
  signal.throwIfAborted();
  const stall = stallWatch(stallTimeoutMilliseconds);
  try {
    const response = await request(input, AbortSignal.any([signal, stall.signal]));
    const { ok, body, status } = response;
    if (!ok || !body) {
      await body?.cancel();
      const failure = downloadFailed(url, 'http-status', `HTTP ${status}`);
      // Too many requests and server errors may pass; other statuses would come again.
      return { failure, isTransient: status === 429 || status >= 500 };
    }
    // The exact length, where known, is also the maximum, so a longer body is cut off while it is
    // read.
    const bytes = await readBoundedStream(body, byteLength ?? maximumBytes, stall.progress);
    if (byteLength === undefined || bytes.length === byteLength) return { bytes };
    const detail = `${bytes.length} of ${byteLength} bytes`;
    return { failure: downloadFailed(url, 'byte-length', detail), isTransient: true };
  } catch (error) {
    // Comes first, so that the caller's abort isn't wrapped as a failed download or retried.
    signal.throwIfAborted();
    if (error instanceof ArchiveError && error.code === 'DOWNLOAD_FAILED') {
      return { failure: error, isTransient: error.reason !== 'redirect' };
    }
    // Passing a mere maximum is final. Passing a known exact length counts as a transport fault
    // and is tried again, like a body that is too short.
    const isTooLarge =
      byteLength === undefined && error instanceof ArchiveError && error.reason === 'limit';
    const cause =
      error instanceof ArchiveError
        ? error
        : stall.signal.aborted
          ? stall.signal.reason
          : transportCause(error, attempt, attempts);
    const reason = isTooLarge ? 'limit' : 'transport';
    const failure = downloadFailed(url, reason, messageOf(cause), error);
    return { failure, isTransient: !isTooLarge };
  } finally {
    stall.stop();
  }
}

/**
 * Without a policy, `fetch` follows redirects itself. With one, they are followed by hand, so that
 * each target is checked before it is requested.
 */
async function request(
  { url, redirect, fetch = globalThis.fetch }: FetchVerifiedInput,
  signal: AbortSignal,
): Promise<Response> {
  if (!redirect) return fetch(url, { signal, credentials: 'omit' });
  let current = new URL(url);
  for (let hop = 0; ; hop += 1) {
    const options = { signal, credentials: 'omit', redirect: 'manual' } as const;
    const response = await fetch(current, options);
    const location = response.headers.get('location');
    if (response.status < 300 || response.status >= 400 || location === null) return response;
    await response.body?.cancel();
    // Resolved against the current address, as a location may be relative.
    const next = new URL(location, current);
    // With a maximum of 2, hops 0 and 1 are followed and a third redirect is refused.
    if (hop >= redirect.maximum || next.protocol !== 'https:' || !redirect.allow(next)) {
      throw downloadFailed(url, 'redirect', `redirect to ${next.origin} refused`);
    }
    current = next;
  }
}

function downloadFailed(
  url: string,
  reason: ArchiveErrorReason,
  detail: string,
  cause?: unknown,
): ArchiveError {
  const message = `${url} could not be downloaded: ${detail}.`;
  return new ArchiveError('DOWNLOAD_FAILED', message, { reason, path: url, detail, cause });
}

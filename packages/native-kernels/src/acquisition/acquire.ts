/*
 * Tries the candidates for a pinned file one after another until one gives bytes that match the
 * pin. A candidate is read from disk or downloaded, and both ways end with the bytes and their
 * SHA-256 key. What didn't come from the store is put there before it is returned. A failed
 * candidate is noted and the next one gets its turn, except after an abort or a
 * `PreparationError`, which end the search. If none is left, the collected failures decide which
 * error the caller sees.
 */
import { hash } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { messageOf } from '@zorlen/core';
import {
  ArchiveError,
  fetchVerified,
  integrityMatches,
  type RedirectPolicy,
} from '@zorlen/verified-download';
import { PreparationError, type DependencyFile } from '../contract.ts';
import { publishBlob, recordSource, type SourceRecord } from '../store/blobs.ts';
import { candidatesOf, mirrorBase, pathOf, type AcquisitionCandidate } from './candidates.ts';
import type { AcquisitionContext } from './context.ts';
import { megabytes } from './megabytes.ts';
import { seedIndexName } from './seed-index.ts';

export interface AcquiredFile {
  readonly bytes: Uint8Array;
  /** The SHA-256 of the bytes. */
  readonly key: string;
  /**
   * Where this call got the bytes. For a file that was kept earlier, this is the store, not the
   * place it first came from.
   */
  readonly acquiredFrom: SourceRecord;
}

/** No source on this computer has the file, and no other may be asked. */
export class OfflineMiss extends Error {
  constructor(name: string) {
    super(`${name} is in no source this host may use without the network.`);
    this.name = 'OfflineMiss';
  }
}

const MOST_REDIRECTS = 5;
// The bytes are checked against their pin, so it doesn't matter whose server a release redirects to.
const originRedirect: RedirectPolicy = { maximum: MOST_REDIRECTS, allow: () => true };

interface Failure {
  readonly location: string;
  readonly error: unknown;
}

/** Gets a pinned file from the first place that has it, and keeps it for later. */
export async function acquireDependencyFile(
  file: DependencyFile,
  context: AcquisitionContext,
): Promise<AcquiredFile> {
  const { layout, staging, signal, offline } = context;
  const failures: Failure[] = [];
  for (const candidate of await candidatesOf(file, context)) {
    signal.throwIfAborted();
    try {
      const acquired = await fromCandidate(candidate, file, context);
      // A stored blob needs no second copy. For the rest, the blob is written before the record of
      // its source. An error in either step counts as a failure of this candidate, and the next
      // one is tried.
      if (candidate.kind !== 'store') {
        const { bytes, key, acquiredFrom } = acquired;
        await publishBlob(layout, { bytes, key, integrity: file.integrity, staging });
        await recordSource(layout, key, acquiredFrom);
      }
      return acquired;
    } catch (error) {
      // An abort shows up as an ordinary error of the read or download. Without this check it
      // would be listed as a failed source.
      signal.throwIfAborted();
      if (error instanceof PreparationError) throw error;
      failures.push({ location: locationOf(candidate, context), error });
    }
  }
  // A source with wrong bytes is more than a miss, so even offline it goes on to `failureOf`,
  // which names that source.
  if (offline && !failures.some(isMismatch)) throw new OfflineMiss(file.name);
  // There was nothing to try at all, as with a mirror that allows no fallback and whose index
  // lacks the file. A failure is made up for the index, so that the message has a location to
  // name.
  if (failures.length === 0) {
    const error = new ArchiveError('DOWNLOAD_FAILED', 'the mirror does not index this pin', {
      reason: 'http-status',
      detail: 'not indexed',
    });
    failures.push({ location: `${mirrorBase(context)}${seedIndexName}`, error });
  }
  throw failureOf(file, failures);
}

async function fromCandidate(
  candidate: AcquisitionCandidate,
  file: DependencyFile,
  context: AcquisitionContext,
): Promise<AcquiredFile> {
  const path = pathOf(candidate, context);
  if (path !== undefined) {
    // Blobs of the store, a seed or a mirror are named by their key, so that is checked too. A
    // file from a package has only its pin.
    const expectedKey = 'key' in candidate ? candidate.key : undefined;
    const read = await readVerified({ path, expectedKey }, file, context);
    return { ...read, acquiredFrom: sourceOf(candidate, path) };
  }
  // Only origins and mirrors on the network have no path, and both have a URL.
  const { url } = candidate as Extract<AcquisitionCandidate, { url: string }>;
  const acquiredFrom = sourceOf(candidate, url);
  if (candidate.kind !== 'mirror') {
    return { ...(await download({ url, redirect: originRedirect }, file, context)), acquiredFrom };
  }
  const { origin } = new URL(url);
  // A mirror may redirect only within its own scheme, host and port, unlike a release, which may
  // lead to another server.
  const allow = (next: URL) => next.origin === origin;
  const redirect = { maximum: MOST_REDIRECTS, allow };
  const downloaded = await download({ url, redirect }, file, context);
  // The download was already checked against the pin. This also holds the mirror to its index: the
  // blob must have the key by which it was requested.
  if (downloaded.key === candidate.key) return { ...downloaded, acquiredFrom };
  const message = `${url} does not hold the blob its name promises.`;
  throw new ArchiveError('INTEGRITY_MISMATCH', message, { reason: 'digest', path: url });
}

function sourceOf(candidate: AcquisitionCandidate, location: string): SourceRecord {
  switch (candidate.kind) {
    case 'store':
      // Relative to the store, so the record doesn't depend on where the store lies.
      return { kind: 'store', location: `blobs/sha256/${candidate.key}` };
    case 'mirror':
      return { kind: 'mirror', location: candidate.url };
    case 'package':
      // A package counts as an origin in the record, though it is read from disk.
      return { kind: 'origin', location };
    default:
      return { kind: candidate.kind, location };
  }
}

function locationOf(candidate: AcquisitionCandidate, context: AcquisitionContext): string {
  // The kinds without a URL are store, seed and package, and `pathOf` has a path for each of them.
  return 'url' in candidate ? candidate.url : pathOf(candidate, context)!;
}

type Bytes = Pick<AcquiredFile, 'bytes' | 'key'>;

async function readVerified(
  { path, expectedKey }: { readonly path: string; readonly expectedKey: string | undefined },
  { name, integrity, byteLength }: DependencyFile,
  { signal, onPhase }: AcquisitionContext,
): Promise<Bytes> {
  // A file that isn't there rejects here with the error of the file system. That is an ordinary
  // failure, not a mismatch.
  const bytes = await readFile(path, { signal });
  onPhase('verifying');
  const key = hash('sha256', bytes);
  // Length, key and pin must all agree. A file of 99 bytes with a pin of 100 fails at the first
  // test, before its integrity is computed.
  const isPinned =
    bytes.length === byteLength &&
    (expectedKey === undefined || expectedKey === key) &&
    integrityMatches(bytes, integrity);
  if (isPinned) return { bytes, key };
  const message = `${path} does not match the pin of ${name}.`;
  throw new ArchiveError('INTEGRITY_MISMATCH', message, { reason: 'digest', path });
}

async function download(
  { url, redirect }: { readonly url: string; readonly redirect: RedirectPolicy },
  { integrity, byteLength }: DependencyFile,
  context: AcquisitionContext,
): Promise<Bytes> {
  const { signal, onPhase } = context;
  onPhase('downloading');
  const fetch = countingFetch(context);
  const bytes = await fetchVerified({ url, integrity, byteLength, redirect, fetch, signal });
  onPhase('verifying');
  // The key is computed here, because the pin may be in another form than the plain SHA-256 that
  // names a blob.
  return { bytes, key: hash('sha256', bytes) };
}

function countingFetch({
  fetch,
  onBytes,
}: Pick<AcquisitionContext, 'fetch' | 'onBytes'>): typeof globalThis.fetch {
  // `onBytes` gets the length of each chunk as it passes, not a running total. Responses with an
  // error status or without a body go through uncounted.
  return async (input, options) => {
    const response = await fetch(input, options);
    if (!response.ok || !response.body) return response;
    const counter = new TransformStream<Uint8Array, Uint8Array>({
      transform(chunk, controller) {
        onBytes(chunk.length);
        controller.enqueue(chunk);
      },
    });
    // Passing the old response as the options keeps its status and headers. The new one has an
    // empty `url`.
    return new Response(response.body.pipeThrough(counter), response);
  };
}

function isMismatch({ error }: Failure): boolean {
  return error instanceof ArchiveError && error.code === 'INTEGRITY_MISMATCH';
}

function failureOf({ name, byteLength }: DependencyFile, failures: readonly Failure[]) {
  // One mismatch outweighs all other failures, wherever it stands in the list, because trying
  // again won't make wrong bytes right.
  const mismatch = failures.find(isMismatch);
  if (mismatch) {
    const message = `${name} from ${mismatch.location} does not match its pinned integrity. Nothing was written; the mirror, the seed or the pin is wrong.`;
    return new PreparationError('INTEGRITY_MISMATCH', message, { cause: mismatch.error });
  }
  const attempts = failures
    .map(({ location, error }) => `${location} (${detailOf(error)})`)
    .join(', ');
  const message = `Could not download ${name} (${megabytes(byteLength)}) from ${attempts}. Verified dependency files are kept, so preparing again fetches only what is missing.`;
  // The message lists every attempt, but only the last error is kept as the cause.
  return new PreparationError('DOWNLOAD_FAILED', message, { cause: failures.at(-1)?.error });
}

function detailOf(error: unknown): string {
  return (error instanceof ArchiveError && error.detail) || messageOf(error);
}

/*
 * Turns an engine's id into a response with its WebAssembly bytes, from an HTTP host or from local
 * files, once their length and SHA-256 digest match the expected ones. Both locators look up the
 * digests first, then get the bytes, and end in the same check. The host locator also unpacks
 * gzipped engines, which are checked before and after. A bad base address throws when the locator
 * is created, while other failures reject the call for an engine. Nothing is kept between calls,
 * so each one reads its engine anew.
 */
import { readFile } from 'node:fs/promises';
import { promisify } from 'node:util';
import { gunzip } from 'node:zlib';
import { getOwn, sha256Hex } from '@zorlen/core';
import { lentNetwork } from '@zorlen/runtime/kernel-services';
import {
  deliveryError,
  enginesNotPrepared,
  type DeliveryFailure,
  type EngineLocation,
} from './engine-errors.ts';

export interface EnginesConfiguration {
  /** The engines' folder: its path ends in "/". */
  readonly baseUrl: string;
  /** "digest": engines lie there packed, under their digests. Else they lie side by side as they are. */
  readonly layout?: string | undefined;
}

export interface FileFacts {
  readonly byteLength: number;
  /** Hexadecimal. */
  readonly sha256: string;
}

/** What the files of each engine must be, by the engine's id. */
export type EngineDigests = Readonly<
  Record<string, { readonly gzip: FileFacts; readonly wasm: FileFacts }>
>;

/** Gives an engine's module as an answer that can be compiled while it is read. */
export type EngineLocator = (id: string) => Promise<Response>;

/** Fetches engines from one host, and gives only bytes that are known. */
export function createEngineLocator({
  engines: { baseUrl, layout },
  digests,
}: {
  readonly engines: EnginesConfiguration;
  readonly digests: EngineDigests;
}): EngineLocator {
  // Resolved once and outside the returned function, so that a bad address is told at creation.
  const base = resolveEngineBase(baseUrl);
  return async (id) => {
    const known = findDigests(digests, id);
    const isPacked = layout === 'digest';
    const path = isPacked ? `blobs/sha256/${known.gzip.sha256}` : `${id}_bg.wasm`;
    const where = { format: id, url: new URL(path, base) };
    const fetched = await fetchBytes(where);
    const bytes = isPacked ? await unpack(where, fetched, known.gzip) : fetched;
    // Packed engines are checked here a second time, now by the digest of their unpacked bytes.
    return admitEngine(where, bytes, known);
  };
}

/** Finds engines among the files that the application brings. They have to be the same as those of hosts. */
export function createFileLocator({
  files,
  digests,
}: {
  readonly files: Readonly<Record<string, string>>;
  readonly digests: EngineDigests;
}): EngineLocator {
  return async (id) => {
    const known = findDigests(digests, id);
    // Each id that the digests name needs an entry in the files, given as a URL and not as a plain
    // path.
    const where = { format: id, url: new URL(files[id]!) };
    return admitEngine(where, await readFile(where.url), known);
  };
}

function findDigests(digests: EngineDigests, id: string): EngineDigests[string] {
  // Only own keys count, so an id such as "toString" isn't taken for an engine.
  const known = getOwn(digests, id);
  if (known) return known;
  throw enginesNotPrepared(`morphex-ts/digests names no ${id} engine`);
}

function admitEngine(
  where: EngineLocation,
  bytes: Uint8Array<ArrayBuffer>,
  { wasm }: EngineDigests[string],
): Response {
  verify(where, 'wasm', bytes, wasm);
  // WebAssembly.compileStreaming rejects answers of another content type.
  return new Response(bytes, { headers: { 'Content-Type': 'application/wasm' } });
}

function resolveEngineBase(baseUrl: string): URL {
  // Browsers have a location to resolve relative addresses against. Where there is none, as in
  // Node.js, "engines" alone is no URL.
  const { location } = globalThis as { readonly location?: { readonly href: string } };
  const url = URL.parse(baseUrl, location?.href);
  const quoted = JSON.stringify(baseUrl);
  if (!url) throw enginesNotPrepared(`engines.baseUrl ${quoted} is not a URL`);
  const { protocol, username, password, search, hash, pathname } = url;
  const isFolder =
    ['http:', 'https:'].includes(protocol) &&
    [username, password, search, hash].every((part) => part === '') &&
    pathname.endsWith('/');
  if (isFolder) return url;
  throw enginesNotPrepared(
    `engines.baseUrl ${quoted} must be an http(s) directory URL without credentials, query or fragment`,
  );
}

async function fetchBytes(where: EngineLocation): Promise<Uint8Array<ArrayBuffer>> {
  const fail = (failure: DeliveryFailure, cause?: unknown): never => {
    throw deliveryError(where, failure, cause === undefined ? {} : { cause });
  };
  // As this never returns, it can stand in catch without changing the type of the awaited value.
  const unreachable = (cause: unknown) => fail({ engineFailure: 'unreachable' }, cause);
  const request = lentNetwork()?.fetch ?? fetch;
  // With "manual", a redirect comes back as an answer to be refused instead of being followed.
  const response = await request(where.url, { redirect: 'manual' }).catch(unreachable);
  const { status, type, redirected } = response;
  if (redirected || type === 'opaqueredirect' || (status >= 300 && status < 400)) {
    // Browsers hide the status of a redirect behind 0, which is left out of the failure. Node.js
    // tells it, such as 302.
    fail({ engineFailure: 'redirect', ...(status !== 0 && { status }) });
  }
  // Other successes such as 204 or 206 don't bring the whole file either.
  if (status !== 200) fail({ engineFailure: 'status', status });
  return new Uint8Array(await response.arrayBuffer().catch(unreachable));
}

async function unpack(
  where: EngineLocation,
  packed: Uint8Array,
  expected: FileFacts,
): Promise<Uint8Array<ArrayBuffer>> {
  // Must come before gunzip, so that only bytes with the expected digest are unpacked.
  verify(where, 'gzip', packed, expected);
  try {
    return new Uint8Array(await promisify(gunzip)(packed));
  } catch (cause) {
    const failure = { engineFailure: 'integrity', check: 'gunzip', file: 'gzip' } as const;
    throw deliveryError(where, failure, { cause });
  }
}

function verify(
  where: EngineLocation,
  file: 'gzip' | 'wasm',
  bytes: Uint8Array,
  { byteLength, sha256 }: FileFacts,
): void {
  // The length is compared first: if it differs, no digest is computed, and the error names the
  // simpler reason.
  const check =
    bytes.length !== byteLength
      ? 'byteLength'
      : sha256Hex(bytes) !== sha256.toLowerCase()
        ? 'sha256'
        : undefined;
  if (check) throw deliveryError(where, { engineFailure: 'integrity', check, file });
}

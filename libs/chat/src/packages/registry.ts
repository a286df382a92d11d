import { setTimeout as wait } from 'node:timers/promises';
import { createSerialQueue, getOwn, isPlainRecord, unreachableError } from '@zorlen/core';
import { readBoundedStream } from '@zorlen/verified-download';
import type { Packument } from './packument.ts';

const publicRegistry = 'https://registry.npmjs.org/';

/** Where packages come from. */
export interface PackageRegistry {
  /** What is known of a package, if there is one. It fails only when the signal aborts. */
  packument(
    name: string,
    signal: AbortSignal,
  ): Promise<{ readonly packument: Packument | undefined } | { readonly error: unknown }>;
  isRegistryAddress(address: string): boolean;
  /** Where to fetch an archive from: people with different mirrors share a lock. */
  downloadAddressOf(resolved: string): string;
}

const MAX_DOCUMENT_BYTES = 256 * 1024 * 1024; // some packages have thousands of versions
const TIMEOUT_MILLISECONDS = 60_000;
const MOST_REQUESTS = 24; // at once
const attempts = 3;
const PAUSE_MILLISECONDS = 200;

/** The npm registry, or the one that people have set in its place. It asks once for each package. */
export function createNpmRegistry(address = publicRegistry): PackageRegistry {
  const base = address.endsWith('/') ? address : `${address}/`;
  const lanes = Array.from({ length: MOST_REQUESTS }, createSerialQueue);
  const answers = new Map<string, ReturnType<PackageRegistry['packument']>>();
  return {
    packument: (name, signal) =>
      answers.getOrInsertComputed(name, () =>
        lanes[answers.size % MOST_REQUESTS]!(() => readPackument(urlOf(name), signal)),
      ),
    isRegistryAddress: (resolved) =>
      resolved.startsWith(publicRegistry) || resolved.startsWith(base),
    downloadAddressOf: (resolved) =>
      resolved.startsWith(publicRegistry) ? base + resolved.slice(publicRegistry.length) : resolved,
  };

  function urlOf(name: string): URL {
    return new URL(name.replace('/', '%2f'), base);
  }
}

async function readPackument(
  url: URL,
  signal: AbortSignal,
): Promise<{ readonly packument: Packument | undefined } | { readonly error: unknown }> {
  for (let attempt = 1; ; attempt += 1) {
    try {
      return { packument: await fetchPackument(url, signal) };
    } catch (error) {
      signal.throwIfAborted();
      if (attempt === attempts) {
        return { error: error instanceof TypeError ? unreachableError(url, error) : error };
      }
    }
    await wait(PAUSE_MILLISECONDS * attempt, undefined, { signal });
  }
}

async function fetchPackument(url: URL, signal: AbortSignal): Promise<Packument | undefined> {
  const { ok, status, body } = await fetch(url, {
    // The short form has all that an installation needs.
    headers: { accept: 'application/vnd.npm.install-v1+json, application/json;q=0.9' },
    credentials: 'omit',
    signal: AbortSignal.any([signal, AbortSignal.timeout(TIMEOUT_MILLISECONDS)]),
  });
  if (!ok || !body) {
    await body?.cancel();
    if (status === 404) return undefined;
    throw new Error(`The registry answered HTTP ${status}.`);
  }
  const bytes = await readBoundedStream(body, MAX_DOCUMENT_BYTES);
  const document: unknown = JSON.parse(new TextDecoder().decode(bytes));
  if (!isPlainRecord(document)) throw new Error('The registry’s answer is no package document.');
  const recordAt = (key: string) => {
    const value = getOwn(document, key);
    return isPlainRecord(value) ? value : {};
  };
  return { versions: recordAt('versions'), 'dist-tags': recordAt('dist-tags') };
}

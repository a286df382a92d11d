import { concatBytes, unreachableError } from '@zorlen/core';

/**
 * Downloaded code runs with all rights of the person, so nobody on the way may be able to change it. A
 * server on the same machine needs no encryption.
 */
export function assertSafeSource(url: string): void {
  const { hostname, protocol } = new URL(url);
  const isLocal = ['localhost', '127.0.0.1', '[::1]'].includes(hostname);
  if (protocol === 'https:' || (protocol === 'http:' && isLocal)) return;
  throw new Error(`Modules are loaded over HTTPS only, not from '${url}'.`);
}

export async function requestModule(
  url: string | URL,
  signal: AbortSignal,
  redirect: 'follow' | 'manual' = 'follow',
): Promise<Response> {
  try {
    return await fetch(url, { signal, redirect });
  } catch (error) {
    signal.throwIfAborted();
    throw unreachableError(url, error);
  }
}

export interface DownloadTerms {
  readonly maximumBytes: number;
  /** The messages for an answer that is longer, and for one that is none; its status follows the latter. */
  readonly excess: string;
  readonly failure: string;
}

/** Reads the module that a server answers, and tells where it is after any redirects. */
export async function readModule(
  response: Response,
  requestedUrl: string,
  { maximumBytes, excess, failure }: DownloadTerms,
): Promise<{ readonly contents: Uint8Array; readonly url: string }> {
  if (!response.ok) {
    await response.body?.cancel();
    throw new Error(`${failure} ${response.status} ${response.statusText}`);
  }
  const url = response.url || requestedUrl;
  assertSafeSource(url);
  return { contents: await readBody(response, maximumBytes, excess), url };
}

/** Fails as soon as the body is longer than allowed, or its length is announced to be. */
async function readBody(
  response: Response,
  maximumBytes: number,
  excess: string,
): Promise<Uint8Array> {
  if (Number(response.headers.get('content-length')) > maximumBytes) {
    await response.body?.cancel();
    throw new Error(excess);
  }
  const chunks: Uint8Array[] = [];
  let length = 0;
  for await (const chunk of response.body ?? []) {
    length += chunk.length;
    if (length > maximumBytes) throw new Error(excess); // leaving the loop ends the download
    chunks.push(chunk);
  }
  return concatBytes(chunks);
}

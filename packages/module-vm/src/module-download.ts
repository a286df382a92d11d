import { after, concatBytes, messageOf } from '@zorlen/core';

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

/**
 * Gives a download up when nothing has come for so long. All of it may take as long as the person's connection needs.
 */
export class Patience {
  readonly signal: AbortSignal;
  readonly #silence = new AbortController();
  readonly #milliseconds: number;
  #callOff = (): void => undefined;

  constructor(milliseconds: number, signal: AbortSignal) {
    this.#milliseconds = milliseconds;
    this.signal = AbortSignal.any([signal, this.#silence.signal]);
  }

  renew(): void {
    this.#callOff();
    const reason = `The server has sent nothing for ${this.#milliseconds / 1000} seconds.`;
    this.#callOff = after(this.#milliseconds, () => this.#silence.abort(new Error(reason)));
  }
}

/** Tells why no answer came, where `fetch` only says that it failed. */
export async function requestModule(url: string | URL, patience: Patience): Promise<Response> {
  const { signal } = patience;
  patience.renew();
  try {
    return await fetch(url, { signal });
  } catch (error) {
    signal.throwIfAborted();
    const { cause = error } = error as Error;
    // A server with several addresses fails with an error for each, and none for all.
    const reason: unknown = cause instanceof AggregateError ? cause.errors[0] : cause;
    throw new Error(messageOf(reason), { cause: error });
  }
}

export interface DownloadTerms {
  readonly patience: Patience;
  readonly maximumBytes: number;
  /** The messages for an answer that is longer, and for one that is none; its status follows the latter. */
  readonly excess: string;
  readonly failure: string;
}

/** Reads the module that a server answers, and tells where it is after any redirects. */
export async function readModule(
  response: Response,
  requestedUrl: string,
  { failure, ...terms }: DownloadTerms,
): Promise<{ readonly contents: Uint8Array; readonly url: string }> {
  if (!response.ok) {
    await response.body?.cancel();
    throw new Error(`${failure} ${response.status} ${response.statusText}`);
  }
  const url = response.url || requestedUrl;
  assertSafeSource(url);
  return { contents: await readBody(response, terms), url };
}

/** Fails as soon as the body is longer than allowed, or its length is announced to be. */
async function readBody(
  response: Response,
  { patience, maximumBytes, excess }: Omit<DownloadTerms, 'failure'>,
): Promise<Uint8Array> {
  if (Number(response.headers.get('content-length')) > maximumBytes) {
    await response.body?.cancel();
    throw new Error(excess);
  }
  const chunks: Uint8Array[] = [];
  let length = 0;
  for await (const chunk of response.body ?? []) {
    patience.renew();
    length += chunk.length;
    if (length > maximumBytes) throw new Error(excess); // leaving the loop ends the download
    chunks.push(chunk);
  }
  return concatBytes(chunks);
}

import { concatBytes } from '@zorlen/core';

/**
 * Downloaded code runs with all rights of the person, so nobody on the way may be able to change it. A
 * server on the same machine needs no encryption.
 */
export function assertSafeSource(url: URL): void {
  const isLocal = ['localhost', '127.0.0.1', '[::1]'].includes(url.hostname);
  if (url.protocol === 'https:' || (url.protocol === 'http:' && isLocal)) return;
  throw new Error(`Modules are loaded over HTTPS only, not from '${url.href}'.`);
}

export interface DownloadLimit {
  readonly maximumBytes: number;
  readonly refusal: string;
}

/** Reads a response's body. Fails as soon as it is longer than allowed, or says that it will be. */
export async function readBody(
  response: Response,
  { maximumBytes, refusal }: DownloadLimit,
): Promise<Uint8Array> {
  if (Number(response.headers.get('content-length')) > maximumBytes) {
    await response.body?.cancel();
    throw new Error(refusal);
  }
  const chunks: Uint8Array[] = [];
  let length = 0;
  for await (const chunk of response.body ?? []) {
    length += chunk.length;
    if (length > maximumBytes) throw new Error(refusal); // leaving the loop ends the download
    chunks.push(chunk);
  }
  return concatBytes(chunks);
}

/*
 * Resolves an imported URL to a remote source, and downloads it in a later step. Resolving sends
 * no request: it checks the address and picks the intent. Loading follows redirects by hand and
 * then reads the last response up to a size limit. Admission is asked here for redirect targets
 * only; that of the first URL is left to the caller.
 */
import { assertSafeSource, readModule, requestModule } from '../module-download.ts';
import { intentOf } from './intents.ts';
import { assertAdmitted, type AdmitsOrigin } from './foreign-code.ts';
import type { ImportAttributes, LoadedSource, RemoteSource } from './source-resolution.ts';

const remoteMaximumBytes = 16 * 1024 * 1024; // far above any module, and small enough to hold
const remoteTimeoutMilliseconds = 15_000;

const maximumRedirects = 20; // as many as browsers follow

interface RemoteRequest {
  readonly signal: AbortSignal;
  readonly admitsOrigin?: AdmitsOrigin | undefined;
}

export function resolveRemoteModule(url: URL, attributes?: ImportAttributes): RemoteSource {
  assertSafeSource(url.href);
  const intent = intentOf(url.pathname, attributes, 'script'); // "/three@0.180.0" has no extension
  return { kind: 'remote', id: url.href, url: url.href, intent };
}

export async function loadRemoteModule(
  { url, intent }: RemoteSource,
  { signal, admitsOrigin }: RemoteRequest,
): Promise<LoadedSource> {
  // One limit for the whole load: the redirects and the reading of the body share these 15
  // seconds.
  const timeout = AbortSignal.timeout(remoteTimeoutMilliseconds);
  const request = { signal: AbortSignal.any([signal, timeout]), admitsOrigin };
  const { response, address } = await followRedirects(url, request);
  const module = await readModule(response, address, {
    maximumBytes: remoteMaximumBytes,
    excess: `Remote module '${url}' exceeds ${remoteMaximumBytes} bytes.`,
    failure: `Failed to fetch '${url}':`,
  });
  // A redirect moves the module's own imports along.
  return { contents: module.contents, intent, resolveDirectory: module.url };
}

/** A server that the person has allowed may send us to another one, which they haven't. */
async function followRedirects(
  url: string,
  { signal, admitsOrigin }: RemoteRequest,
): Promise<{ readonly response: Response; readonly address: string }> {
  let address = url;
  // Allows 21 requests, the first and 20 redirects; if the last one redirects as well, the loop
  // ends in the error below.
  for (let redirects = 0; redirects <= maximumRedirects; redirects += 1) {
    const response = await requestModule(address, signal, 'manual');
    const location = response.headers.get('location');
    if (response.status < 300 || response.status >= 400 || location === null) {
      return { response, address };
    }
    // The body of a redirect isn't needed, and left unread it could keep the connection busy.
    await response.body?.cancel();
    const next = new URL(location, address);
    assertSafeSource(next.href);
    // Has to come before the next round, whose request would already tell the new host the
    // address.
    await assertAdmitted(next, address, admitsOrigin);
    address = next.href;
  }
  throw new Error(`'${url}' redirects without end.`);
}

import { waitAtMost } from '@zorlen/core';
import type { Shell } from '@zorlen/desktop-shell';

export interface HeaderInjectionOptions {
  /** The maker's services; requests to anyone else stay as the page sent them. */
  readonly allowedOrigins: readonly string[];
  /** The bearer token of the signed-in user. */
  token(): string | undefined;
  /** Tells the services which program calls. */
  readonly clientHeader: string;
  /** Settles once the stored credential was read, found or not. */
  readonly ready?: Promise<unknown>;
}

/** A request that starts with the application waits this long for the stored credential. */
const credentialWaitMilliseconds = 10_000;

/** Sends the pages' requests to the maker's services in the name of the signed-in user. */
export function installQivHeaderInjection(
  shell: Pick<Shell, 'rewriteRequests'>,
  options: HeaderInjectionOptions,
): void {
  const credentialRead = Promise.resolve(options.ready).catch(() => undefined);
  shell.rewriteRequests(options.allowedOrigins, async (url, sent) => {
    await waitAtMost(credentialWaitMilliseconds, credentialRead);
    return injectQivHeaders(url, sent, options);
  });
}

function injectQivHeaders(
  url: string,
  requestHeaders: Record<string, string>,
  { allowedOrigins, token, clientHeader }: HeaderInjectionOptions,
): Record<string, string> {
  const origin = URL.parse(url)?.origin;
  if (origin === undefined || !allowedOrigins.includes(origin)) return requestHeaders;
  const own = Object.entries(requestHeaders).filter(
    ([name]) => !managedRequestHeaders.has(name.toLowerCase()),
  );
  const credential = token();
  return {
    ...Object.fromEntries(own),
    'qiv-client': clientHeader,
    ...(credential && { authorization: `Bearer ${credential}` }),
  };
}

const managedRequestHeaders: ReadonlySet<string> = new Set(['qiv-client', 'authorization']);

import { every, isPlainRecord, messageOf } from '@zorlen/core';
import type { DiagnosticsLog } from '@zorlen/diagnostics-log';
import type { ZooProxyCredentialFrame } from '@zorlen/types';

export interface ZooProxyTokenOptions {
  readonly fetch?: typeof globalThis.fetch;
  readonly log?: DiagnosticsLog['log'];
  /** Gives the credential to the kernel hosts. */
  readonly publish: (frame: ZooProxyCredentialFrame) => void;
  /** Where the remote modelling engine is reached. */
  readonly proxyUrl: string;
  /** The account service, which gives the tokens. */
  readonly apiUrl: string;
  /** Returns the token of the person who is signed in now. */
  readonly sessionToken: () => string | undefined;
  readonly refreshInterval?: number;
}

export interface ZooProxyTokenSource {
  /** Has to be called when somebody may have signed in or out. Settles when a new session has its token, or none. */
  update(): Promise<void>;
  dispose(): void;
}

const REFRESH_MILLISECONDS = 5 * 60 * 1000; // the tokens live longer

/** Keeps a short-lived token for the remote modelling engine, so that kernel hosts never see the person's own. */
export function createZooProxyTokenSource({
  fetch = globalThis.fetch,
  log = () => undefined,
  publish,
  proxyUrl,
  apiUrl,
  sessionToken,
  refreshInterval = REFRESH_MILLISECONDS,
}: ZooProxyTokenOptions): ZooProxyTokenSource {
  /** The session that the token was asked for, once that was done. */
  let minted: { readonly session: string | undefined } | undefined;
  let published: string | undefined;
  let stopRefreshing = () => {};

  const publishCredential = (token?: string) => {
    published = token;
    publish({ type: 'zoo-proxy-credential', url: proxyUrl, ...(token !== undefined && { token }) });
  };

  const mint = async (session: string): Promise<void> => {
    const isCurrent = () => minted?.session === session && sessionToken() === session;
    if (!isCurrent()) return;
    try {
      const response = await fetch(new URL('/v1/kernels/zoo/tokens', apiUrl), {
        method: 'POST',
        headers: { authorization: `Bearer ${session}` },
      });
      const { status, ok } = response;
      const answer: unknown = ok ? await response.json() : await response.body?.cancel();
      if (!isCurrent()) return;
      if (status === 401) {
        log('info', 'zoo-token.session-rejected');
        return publishCredential();
      }
      if (!ok) return log('warn', 'zoo-token.mint-failed', { status });
      const token = isPlainRecord(answer) ? answer['token'] : undefined;
      if (typeof token !== 'string') {
        return log('warn', 'zoo-token.mint-failed', { status, reason: 'no token in response' });
      }
      log('info', 'zoo-token.minted');
      return publishCredential(token);
    } catch (error) {
      return log('warn', 'zoo-token.mint-failed', { message: messageOf(error) });
    }
  };

  return {
    async update() {
      const session = sessionToken();
      if (minted && minted.session === session) return;
      minted = { session };
      stopRefreshing();
      if (session === undefined) return publishCredential();
      if (published !== undefined) publishCredential(); // nobody works with another person's token
      stopRefreshing = every(refreshInterval, () => void mint(session));
      await mint(session);
    },
    dispose() {
      minted = undefined;
      stopRefreshing();
    },
  };
}

import { isPlainRecord } from '@zorlen/core';

/** Where the maker's services sign people in, below their address. */
const paths = {
  /** The page for a person's browser. It ends with a link to `qiv://auth/callback`. */
  page: '/sign-in/desktop',
  /** Gives a session for the one-time token of that link. */
  exchange: '/v1/auth/desktop/sessions',
  /** The session whose token asks. */
  session: '/v1/auth/session',
};

const PATIENCE_MILLISECONDS = 30_000;

/** A person's sign-in. Its token changes each time, the account never. */
export interface Session {
  readonly token: string;
  readonly account: string;
  /** What people call the account, such as their mail address. */
  readonly name: string;
}

export interface AccountService {
  pageFor(sought: { readonly state: string; readonly challenge: string }): string;
  /** Rejects with a sentence for the person. */
  exchange(proof: { readonly oneTimeToken: string; readonly verifier: string }): Promise<Session>;
  endSession(token: string): Promise<void>;
}

export function accountServiceAt(origin: string): AccountService {
  const ask = (path: string, request: RequestInit) =>
    fetch(new URL(path, origin), {
      ...request,
      redirect: 'error', // what is sent is for this service alone
      signal: AbortSignal.timeout(PATIENCE_MILLISECONDS),
    });
  return {
    pageFor({ state, challenge }) {
      const page = new URL(paths.page, origin);
      const query = { state, code_challenge: challenge, code_challenge_method: 'S256' };
      page.search = new URLSearchParams(query).toString();
      return page.href;
    },
    async exchange({ oneTimeToken, verifier }) {
      const body = JSON.stringify({ ott: oneTimeToken, code_verifier: verifier });
      const headers = { 'content-type': 'application/json' };
      const response = await ask(paths.exchange, { method: 'POST', headers, body }).catch(
        (cause: unknown) => {
          throw new Error('The service that signs people in can’t be reached.', { cause });
        },
      );
      const answer: unknown = await response.json().catch(() => undefined);
      const session = response.ok ? sessionIn(answer) : undefined;
      if (session) return session;
      throw new Error(`The service didn’t sign you in (it answered ${response.status}).`);
    },
    async endSession(token) {
      const headers = { authorization: `Bearer ${token}` };
      const response = await ask(paths.session, { method: 'DELETE', headers });
      await response.body?.cancel();
    },
  };
}

function sessionIn(answer: unknown): Session | undefined {
  const { token, account } = isPlainRecord(answer) ? answer : {};
  const { id, name = id } = isPlainRecord(account) ? account : {};
  const isSound = isToken(token) && typeof id === 'string' && id !== '' && typeof name === 'string';
  return isSound ? { token, account: id, name } : undefined;
}

/** No header takes other characters, and the error would tell them to the log. */
export function isToken(value: unknown): value is string {
  return typeof value === 'string' && /^[\x21-\x7e]+$/.test(value);
}

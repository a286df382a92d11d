import { createHash, randomBytes } from 'node:crypto';
import { after, messageOf, Topic } from '@zorlen/core';
import type { Unsubscribe } from '@zorlen/core';
import type { DiagnosticsLog } from '@zorlen/diagnostics-log';
import type { SecretVault } from '@zorlen/machine-host/secret-vault';
import type { AccountState } from '@zorlen/page-channels';
import { accountServiceAt, isToken } from './account-service.ts';
import type { Session } from './account-service.ts';

/** The person's account at the maker's services. */
export interface SignIn {
  /** Settles once the stored session was read, found or not. */
  readonly ready: Promise<void>;
  session(): Session | undefined;
  token(): string | undefined;
  state(): AccountState;
  /** Tells each change of `state`. */
  onChange(handler: () => void): Unsubscribe;
  /** Has the person sign in with their own browser. */
  begin(): Promise<void>;
  /** Waits no longer for the browser. */
  cancel(): void;
  /** The browser comes back from the page. False: not from the one that is waited for. */
  handleCallback(callback: {
    readonly oneTimeToken: string;
    readonly state: string;
  }): Promise<boolean>;
  signOut(): Promise<void>;
}

export interface SignInOptions {
  /** The maker's services. Without them nobody can sign in. */
  readonly apiOrigin: string | undefined;
  readonly vault: SecretVault;
  readonly log: Pick<DiagnosticsLog, 'log'>;
  /** Opens the page in the person's own browser. */
  readonly openPage: (address: string) => Promise<void>;
  /** Has the system bring the link to this copy of Qiv with which the page ends. */
  readonly registerLinks: () => Promise<void>;
}

/** A page that is waited for. Any program can claim our links, and only we know the verifier. */
interface Attempt {
  readonly address: string;
  readonly state: string;
  readonly verifier: string;
  /** Its one link has come. */
  isAnswered: boolean;
  stopWaiting(): void;
}

const vaultEntry = 'account/session';
const MINUTES_TO_SIGN_IN = 10;

export function createSignIn(options: SignInOptions): SignIn {
  const { apiOrigin, vault, log, openPage, registerLinks } = options;
  const service = apiOrigin === undefined ? undefined : accountServiceAt(apiOrigin);
  const warn = (event: string) => (error: unknown) =>
    log.log('warn', event, { message: messageOf(error) });
  const changed = new Topic<void>({ name: 'sign-in', onError: warn('auth.listener-failed') });
  let session: Session | undefined;
  let attempt: Attempt | undefined;
  let problem: string | undefined;

  const readStored = async () => {
    if (!service) return;
    const [token, facts] = await Promise.all([vault.read(vaultEntry), vault.facts(vaultEntry)]);
    const { origin, account, name = account } = facts ?? {};
    // The token of one service is no other one's business.
    if (origin === apiOrigin && isToken(token) && account && name) {
      session = { token, account, name };
    }
  };
  const ready = readStored().catch(warn('auth.stored-session-unreadable'));

  const end = (reason?: string) => {
    attempt?.stopWaiting();
    attempt = undefined;
    problem = reason;
    changed.emit();
  };

  return {
    ready,
    session: () => session,
    token: () => session?.token,
    state() {
      if (!service) return { phase: 'unavailable' };
      if (session) return { phase: 'signed-in', name: session.name };
      if (attempt) return { phase: 'waiting', address: attempt.address };
      return { phase: 'signed-out', ...(problem !== undefined && { problem }) };
    },
    onChange: (handler) => changed.subscribe(handler),

    async begin() {
      await ready;
      if (!service) throw new Error('This copy of Qiv knows no service to sign in to.');
      if (session || attempt?.isAnswered) return;
      attempt?.stopWaiting();
      const [state, verifier] = [randomText(), randomText()];
      const challenge = createHash('sha256').update(verifier).digest('base64url');
      const address = service.pageFor({ state, challenge });
      const stopWaiting = after(MINUTES_TO_SIGN_IN * 60_000, () => {
        end(`Nobody signed in within ${MINUTES_TO_SIGN_IN} minutes.`);
      });
      attempt = { address, state, verifier, isAnswered: false, stopWaiting };
      changed.emit();
      // Where either fails, the person can open the page themselves and bring the link.
      await registerLinks().catch(warn('auth.links-not-registered'));
      await openPage(address).catch(warn('auth.page-not-opened'));
    },

    cancel() {
      if (attempt) end();
    },

    async handleCallback({ oneTimeToken, state }) {
      if (!service || !attempt || attempt.isAnswered || attempt.state !== state) {
        // Whoever made this link may want to sign the person in to an account that isn't theirs.
        log.log('warn', 'auth.unexpected-callback');
        return false;
      }
      const answered = attempt;
      answered.isAnswered = true;
      answered.stopWaiting();
      try {
        const given = await service.exchange({ oneTimeToken, verifier: answered.verifier });
        const { token, account, name } = given;
        if (attempt !== answered) {
          // The person has cancelled meanwhile.
          service.endSession(token).catch(warn('auth.session-not-ended'));
          return true;
        }
        const facts = { origin: apiOrigin!, account, name };
        await vault.write(vaultEntry, token, { label: 'Qiv: account', facts });
        session = given;
        end();
      } catch (error) {
        warn('auth.sign-in-failed')(error);
        if (attempt === answered) end(messageOf(error));
      }
      return true;
    },

    async signOut() {
      const { token } = session ?? {};
      if (!service || token === undefined) return;
      session = undefined;
      changed.emit();
      service.endSession(token).catch(warn('auth.session-not-ended'));
      await vault.remove(vaultEntry);
    },
  };
}

function randomText(): string {
  return randomBytes(32).toString('base64url');
}

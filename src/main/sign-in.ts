import { readFile } from 'node:fs/promises';
import type { DiagnosticsLog } from '@zorlen/diagnostics-log';

/** The person's credential for the maker's services. */
export interface SignIn {
  /** Settles once the stored credential was read, found or not. */
  readonly ready: Promise<void>;
  token(): string | undefined;
  /** The browser comes back from the maker's sign-in page. */
  handleCallback(callback: {
    readonly oneTimeToken: string;
    readonly state: string;
  }): Promise<void>;
}

export interface SignInOptions {
  readonly credentialPath: string;
  readonly log: Pick<DiagnosticsLog, 'log'>;
}

export function createSignIn({ credentialPath, log }: SignInOptions): SignIn {
  let credential: string | undefined;
  const read = async () => {
    try {
      const stored = (await readFile(credentialPath, 'utf8')).trim();
      // No header takes a damaged one, and the error would tell it to the log.
      if (/^[\x21-\x7e]+$/.test(stored)) credential = stored;
    } catch {
      // Nobody is signed in.
    }
  };
  return {
    ready: read(),
    token: () => credential || undefined,
    async handleCallback() {
      // Nothing in the application starts a sign-in yet, so whoever made this link wants to sign the
      // person in to an account that isn't theirs.
      log.log('warn', 'auth.unexpected-callback');
    },
  };
}

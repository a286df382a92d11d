import type { ZooProxyCredentialFrame } from '@zorlen/types';
import { remoteEngineUrl } from './engine-url.ts';

/** How the remote engine is reached now. */
export interface RemoteEngineAccess {
  /** Its WebSocket. */
  readonly url: string;
  /** Short-lived: an open connection outlives it, and the next one takes a newer token. */
  readonly token: string;
  /** Another object after each sign-in. Nobody works on in a session that another person has opened. */
  readonly signIn: object;
}

let access: RemoteEngineAccess | undefined;

/** Has the next KCL model of this process built by the remote engine or, without a token, by the offline one. */
export function installEngineCredential({ url, token }: ZooProxyCredentialFrame): void {
  access =
    token === undefined
      ? undefined // comes between the tokens of two people, too
      : {
          url: remoteEngineUrl(url),
          token,
          signIn: access?.signIn ?? {},
        };
}

/** Undefined while models are to be built on this computer. */
export const currentEngineAccess = (): RemoteEngineAccess | undefined => access;

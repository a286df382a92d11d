/*
 * Supplies authorizations for remotes and manages the stored host passwords behind them.
 * tryAndKeep stores a password once the host has accepted it, authorizationFor reads it back for
 * later access, and forget drops it. All three derive the key with passwordPlaceOf, so they meet
 * at the same entry for the same address.
 */
import { codeOf, messageOf } from '@zorlen/core';
import type { RevisionRequest, SignInAnswer } from '../channel/requests.ts';
import type { RevisionPort } from '../contract/port.ts';
import type { AuthorizationFor } from '../git/environment.ts';
import { authorizationOf, passwordPlaceOf, type HostPasswords } from '../git/passwords.ts';
import { hostOf } from '../git/transport-values.ts';

type Wish = Omit<Extract<RevisionRequest, { readonly type: 'signIn' }>, 'type'>;

/** Signs in at the maker's cloud, and at Git hosts with the passwords that the person has given. */
export function createSignIn(passwords: HostPasswords | undefined, atCloud: AuthorizationFor) {
  return {
    authorizationFor: (async (remote) => {
      const place = passwordPlaceOf(remote.url);
      // The cloud goes first, and a stored password is looked up only if it answers null or
      // undefined. Without a place or a store, the result is undefined.
      return (await atCloud(remote)) ?? (place === undefined ? undefined : passwords?.find(place));
    }) satisfies AuthorizationFor,

    /** Keeps only what the host takes. */
    async tryAndKeep(
      port: Pick<RevisionPort, 'tryAccess'>,
      { url, name, password, fetchOnly }: Wish,
    ): Promise<SignInAnswer> {
      const host = hostOf({ name: 'This place', url });
      const place = passwordPlaceOf(url);
      if (place === undefined || !passwords) {
        const reason = `${host} takes no password. Use an address that begins with “https://”.`;
        return { status: 'refused', reason };
      }
      const authorization = authorizationOf({ name, password });
      try {
        await port.tryAccess({ url, authorization, fetchOnly });
      } catch (error) {
        const isWrong = codeOf(error) === 'REMOTE_UNAUTHENTICATED';
        const wrong = `${host} doesn’t take this name with this password.`;
        return { status: 'refused', reason: isWrong ? wrong : messageOf(error) };
      }
      // Reached only after tryAccess has succeeded, so a refused password replaces nothing kept
      // earlier. A failure to store rejects the call instead of returning “refused”, as this lies
      // outside the try.
      await passwords.keep(place, authorization, { host });
      return { status: 'signedIn' };
    },

    async forget(url: string): Promise<void> {
      const place = passwordPlaceOf(url);
      if (place !== undefined) await passwords?.forget(place);
    },
  };
}

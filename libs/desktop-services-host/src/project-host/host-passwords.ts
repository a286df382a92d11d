import { sha256Hex } from '@zorlen/core';
import type { SecretVault } from '@zorlen/machine-host/secret-vault';
import type { HostPasswords } from '@zorlen/revisions';

/** Keeps what signs the person in at Git hosts in their vault, and nowhere else. */
export function keepHostPasswords(
  vault: SecretVault,
  failed: (error: unknown) => void,
): HostPasswords {
  /** Each save asks, and a keychain takes its time. */
  const known = new Map<string, Promise<string | undefined>>();
  const nameOf = (place: string) => `git/${sha256Hex(Buffer.from(place))}`;
  return {
    find: (place) =>
      known.getOrInsertComputed(place, () =>
        vault.read(nameOf(place)).catch((error: unknown) => {
          known.delete(place);
          failed(error);
          return undefined;
        }),
      ),
    async keep(place, authorization, { host }) {
      await vault.write(nameOf(place), authorization, { label: `Qiv: ${host}`, facts: { host } });
      known.set(place, Promise.resolve(authorization));
    },
    async forget(place) {
      known.delete(place);
      await vault.remove(nameOf(place));
    },
  };
}

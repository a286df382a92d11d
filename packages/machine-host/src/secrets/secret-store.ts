import { sha256Hex } from '@zorlen/core';
import { MachineError } from '../machine-error.ts';
import { createFileSecretVault } from './file-vault.ts';
import type { SecretDescription, SecretFacts, SecretVault } from './vault.ts';

/** The access codes of machines, by reference. They go to the driver that connects, and nowhere else. */
export interface MachineSecretStore {
  resolve(reference: string): Promise<string>;
  has(reference: string): Promise<boolean>;
  facts(reference: string): Promise<SecretFacts | undefined>;
  /** Keeps a secret in memory that isn't proven yet, ahead of the vault. The answer undoes it. */
  stage(reference: string, secret: string): () => void;
  save(reference: string, secret: string, description: SecretDescription): Promise<void>;
  forget(reference: string): Promise<void>;
}

const VAULT = 'vault:';
const LEGACY = 'secret:';

export function createMachineSecretStore({
  vault,
  legacyDirectory,
}: {
  readonly vault: SecretVault;
  /** Where an earlier version kept its secrets. */
  readonly legacyDirectory?: string;
}): MachineSecretStore {
  const legacy = legacyDirectory === undefined ? undefined : createFileSecretVault(legacyDirectory);
  const staged = new Map<string, { readonly secret: string }>();
  /** Where a reference leads; nowhere when its form is unknown. */
  const placeOf = (reference: string) => {
    if (reference.startsWith(VAULT)) return { at: vault, name: reference.slice(VAULT.length) };
    return legacy && reference.startsWith(LEGACY) ? { at: legacy, name: reference } : undefined;
  };
  const facts: MachineSecretStore['facts'] = async (reference) => {
    const place = placeOf(reference);
    return place?.at.facts(place.name);
  };

  return {
    async resolve(reference) {
      const place = placeOf(reference);
      const secret = staged.get(reference)?.secret ?? (await place?.at.read(place.name));
      if (secret === undefined) throw new MachineError('MACHINE_SECRET_UNKNOWN');
      return secret;
    },
    has: async (reference) => (await facts(reference)) !== undefined,
    facts,
    stage(reference, secret) {
      const own = { secret };
      staged.set(reference, own);
      return () => {
        if (staged.get(reference) === own) staged.delete(reference);
      };
    },
    async save(reference, secret, description) {
      if (!reference.startsWith(VAULT)) throw new MachineError('MACHINE_SECRET_UNKNOWN');
      await vault.write(reference.slice(VAULT.length), secret, description);
    },
    async forget(reference) {
      const place = placeOf(reference);
      await place?.at.remove(place.name);
    },
  };
}

/** The reference of a machine's access code: the same for a machine that is bound again. */
export function secretReferenceOf(providerId: string, serial: string): string {
  const isPlain = /^[A-Za-z0-9._-]{1,64}$/.test(serial);
  return `${VAULT}${providerId}/${isPlain ? serial : sha256Hex(Buffer.from(serial))}`;
}

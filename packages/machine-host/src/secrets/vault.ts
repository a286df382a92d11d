import { CodedError, isPlainRecord } from '@zorlen/core';

/** What is told of a secret without telling it. */
export type SecretFacts = Readonly<Record<string, string>>;

export interface SecretDescription {
  /** Shown by the vault's own tools. */
  readonly label: string;
  readonly facts: SecretFacts;
}

/** Keeps secrets by name. */
export interface SecretVault {
  readonly kind: 'file' | 'keychain';
  read(name: string): Promise<string | undefined>;
  /** Never reads the secret itself. */
  facts(name: string): Promise<SecretFacts | undefined>;
  write(name: string, secret: string, description: SecretDescription): Promise<void>;
  /** Tells whether there was a secret. */
  remove(name: string): Promise<boolean>;
}

export class SecretVaultError extends CodedError {
  constructor(code: 'unsupported' | 'unavailable', message: string, options?: ErrorOptions) {
    super(`SECRET_VAULT_${code.toUpperCase()}`, message, options);
  }
}

const MAX_FACT_CHARACTERS = 512;

/** A frozen copy of facts that every vault can keep. */
export function checkedFacts(facts: unknown): SecretFacts {
  const isSound =
    isPlainRecord(facts) &&
    Object.entries(facts).every(
      ([key, value]) =>
        /^[a-z][A-Za-z0-9]{0,63}$/.test(key) &&
        typeof value === 'string' &&
        value.length <= MAX_FACT_CHARACTERS &&
        !/\p{Cc}/u.test(value),
    );
  if (!isSound) throw new SecretVaultError('unsupported', 'These facts can’t be kept in a vault.');
  return Object.freeze({ ...(facts as SecretFacts) });
}

/** Names stand on command lines, so they hold nothing that a shell or a tool reads. */
export function checkedName(name: string): string {
  if (/^[A-Za-z0-9][A-Za-z0-9._:/@%-]{0,255}$/.test(name)) return name;
  throw new SecretVaultError('unsupported', 'This name can’t be used in a vault.');
}

import { hash } from 'node:crypto';

// Digests from the strongest down. A pin is checked by the strongest that it has.
const algorithms = ['sha512', 'sha384', 'sha256', 'sha1'] as const;

const digestBytes = { sha256: 32, sha384: 48, sha512: 64 } as const;

/** Whether the bytes are those that a pin of the form "sha512-…" stands for. */
export function integrityMatches(bytes: Uint8Array, pin: string): boolean {
  const tokens = pin
    .split(/\s+/)
    .filter((token) => /^sha(?:512|384|256|1)-[A-Za-z\d+/]+={0,2}$/.test(token));
  const algorithm = algorithms.find((name) => tokens.some((token) => token.startsWith(`${name}-`)));
  if (!algorithm) return false;
  return tokens.includes(`${algorithm}-${hash(algorithm, bytes, 'base64')}`);
}

/** The digest of a pin as files are named after it. The pin must be a single one, and not of SHA-1. */
export function integrityToHex(pin: string): {
  readonly algorithm: keyof typeof digestBytes;
  readonly hex: string;
} {
  const [, algorithm, text = ''] = /^(sha256|sha384|sha512)-([A-Za-z\d+/]+={0,2})$/.exec(pin) ?? [];
  const digest = Buffer.from(text, 'base64');
  const name = algorithm as keyof typeof digestBytes;
  // Spelled in two ways, one pin would name two files.
  if (digest.length !== digestBytes[name] || digest.toString('base64') !== text) {
    throw new TypeError(`'${pin}' is not a sha256, sha384 or sha512 SRI string.`);
  }
  return { algorithm: name, hex: digest.toString('hex') };
}

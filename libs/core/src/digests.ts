import { md5 } from '@noble/hashes/legacy.js';
import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex } from '@noble/hashes/utils.js';
import { canonicalJson } from './canonical-json.ts';

/** "sha256:" and 64 lower-case hex digits: the name of a content. */
export type ContentDigest = `sha256:${string}`;

// Digests have to be answered at once, and a page's own digests are asynchronous. Node.js has fast
// synchronous ones, reached in a way that leaves no `node:` import for the page's bundler to stumble on.
interface NodeCrypto {
  hash(algorithm: 'md5' | 'sha256', bytes: Uint8Array, form: 'hex'): string;
}
const { process } = globalThis as {
  process?: { getBuiltinModule?: (id: string) => unknown };
};
const node = process?.getBuiltinModule?.('node:crypto') as NodeCrypto | undefined;

/** The SHA-256 of the bytes in lower-case hexadecimal. */
export function sha256Hex(bytes: Uint8Array): string {
  return node ? node.hash('sha256', bytes, 'hex') : bytesToHex(sha256(bytes));
}

/** The MD5 of the bytes in lower-case hexadecimal, for formats that record it. */
export function md5Hex(bytes: Uint8Array): string {
  return node ? node.hash('md5', bytes, 'hex') : bytesToHex(md5(bytes));
}

export function contentDigestOf(bytes: Uint8Array): ContentDigest {
  return `sha256:${sha256Hex(bytes)}`;
}

/** The digest of a record: of the UTF-8 bytes of its canonical JSON text. */
export function recordDigestOf(record: unknown): ContentDigest {
  return contentDigestOf(new TextEncoder().encode(canonicalJson(record)));
}

export function isContentDigest(value: unknown): value is ContentDigest {
  return typeof value === 'string' && /^sha256:[0-9a-f]{64}$/.test(value);
}

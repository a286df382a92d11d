import { sha256Hex, type ContentDigest } from '@zorlen/core';
import type { ResultFamily } from './actions.ts';

const envelopeMagic = 'PKSTORE1';
export const headerBytes = 64;

/** The families, each at the place of its code. */
export const families: readonly ResultFamily[] = ['vdb', 'mesh', 'bool', 'layout'];

export interface DecodedEnvelope {
  /** A view of the envelope's bytes. */
  readonly body: Uint8Array;
  /** How much native memory the decoded value may take. */
  readonly nativeAllowance: number;
  readonly semanticBodyDigest: ContentDigest;
}

/** Reads the frame that every stored result lies in: what it is, its length, and the digest of its body. */
export function decodeStoredEnvelope({
  bytes,
  family,
  maximumEncoded,
  maximumNative,
}: {
  readonly bytes: Uint8Array;
  readonly family: ResultFamily;
  readonly maximumEncoded: number;
  readonly maximumNative: number;
}): DecodedEnvelope {
  if (
    ![maximumEncoded, maximumNative].every((limit) => Number.isSafeInteger(limit) && limit >= 0)
  ) {
    throw new TypeError('Private stored envelope limit.');
  }
  const magic = Buffer.from(envelopeMagic);
  const isFramed = bytes.length >= headerBytes && bytes.length <= maximumEncoded;
  if (!isFramed || !magic.equals(bytes.subarray(0, magic.length))) {
    throw new TypeError('Private stored envelope version/length.');
  }
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
  const allowance = view.getBigUint64(24, true);
  const holdsNative = family === 'vdb' || family === 'mesh';
  if (
    view.getUint32(8, true) !== families.indexOf(family) ||
    view.getUint32(12, true) !== 0 ||
    view.getBigUint64(16, true) !== BigInt(bytes.length - headerBytes) ||
    allowance > BigInt(holdsNative ? maximumNative : 0)
  ) {
    throw new TypeError('Private stored envelope flags/allowance.');
  }
  const body = bytes.subarray(headerBytes);
  const digest = sha256Hex(body);
  if (digest !== Buffer.from(bytes.subarray(32, headerBytes)).toString('hex')) {
    throw new TypeError('Private stored envelope semantic SHA.');
  }
  return { body, nativeAllowance: Number(allowance), semanticBodyDigest: `sha256:${digest}` };
}

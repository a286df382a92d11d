/*
 * Compares digests with known values and checks that records are digested by content, not by the
 * order of their members.
 */
import { md5 } from '@noble/hashes/legacy.js';
import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex } from '@noble/hashes/utils.js';
import { expect, test } from 'vitest';
import { md5Hex, recordDigestOf, sha256Hex } from './digests.ts';

test.for([
  [
    '',
    'd41d8cd98f00b204e9800998ecf8427e',
    'e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855',
  ],
  [
    'abc',
    '900150983cd24fb0d6963f7d28e17f72',
    'ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad',
  ],
] as const)('digests "%s" alike in Node.js and in a page', ([text, md5Text, sha256Text]) => {
  const bytes = new TextEncoder().encode(text);
  expect([md5Hex(bytes), sha256Hex(bytes)]).toEqual([md5Text, sha256Text]);
  // Where Node.js offers its own crypto, the functions above use that, so the library that serves
  // a page is called here directly.
  expect([bytesToHex(md5(bytes)), bytesToHex(sha256(bytes))]).toEqual([md5Text, sha256Text]);
});

test('equal records have one digest', () => {
  expect(recordDigestOf({ a: 1, b: 2 })).toBe(recordDigestOf({ b: 2, a: 1 }));
  // Canonical text keeps the sign of -0, so these two differ.
  expect(recordDigestOf({ a: 0 })).not.toBe(recordDigestOf({ a: -0 }));
});

/*
 * Checks when transferableBytes gives back the same memory and when a copy, with equal contents
 * either way.
 */
import { expect, test } from 'vitest';
import { transferableBytes } from './binary-delivery.ts';

const whole = new Uint8Array([1, 2, 3]);

// The third row views 3 bytes of a 9-byte buffer: 3 is not 9, so a copy is due.
test.for([
  ['a port that leaves them readable', whole, true, true],
  ['a port that takes them away', whole, false, false],
  ['memory that a kernel goes on using', new Uint8Array(new ArrayBuffer(9), 2, 3), true, false],
  ['shared memory', new Uint8Array(new SharedArrayBuffer(3)), true, false],
] as const)('bytes for %s', ([, bytes, leavesBuffers, areSame]) => {
  const sent = transferableBytes(bytes, { leavesBuffers });
  expect(sent).toEqual(bytes);
  expect(sent.buffer === bytes.buffer).toBe(areSame);
});

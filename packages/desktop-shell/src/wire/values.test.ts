/*
 * Hands malformed input to the two receiving entry points, `decodeValue` and
 * `FrameReader.readHead`, and expects each to throw. Each table row holds the fault that completes
 * a test's title and the input that has it.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { FrameReader } from './frames.ts';
import { decodeValue } from './values.ts';
import type { PlainValue } from './values.ts';

// What a harmful peer may send. Honest values travel in the tests of the shell.

for (const [fault, form] of [
  ['reaches what all objects share', [[[['__proto__', 'shared'], 'undefined']], {}]],
  ['reaches an inherited function', [[[['toString'], 'undefined']], {}]],
  ['names a kind by an inherited name', [[[[], 'constructor', 0]], 0]],
  ['names bytes that did not come', [[[[], 'Uint8Array', 1]], 0]],
] as [string, PlainValue][]) {
  test(`a patch that ${fault} is refused`, () => {
    // One part comes along, so index 0 exists and index 1 doesn't. The row with 'constructor'
    // therefore gets past the lookup of its bytes and fails on the kind.
    assert.throws(() => decodeValue(form, [new Uint8Array(8)]), /patch/);
    // The throw alone would not show that nothing had been written to the shared prototype before
    // it.
    assert.equal(Object.hasOwn(Object.prototype, 'shared'), false);
  });
}

for (const [fault, head] of [
  ['announces more bytes than fit into memory', '[[1e12],[],[[],0]]'],
  ['announces less than nothing', '[[-1],[],[[],0]]'],
  ['announces no number', '[["x"],[],[[],0]]'],
  ['is no frame', '{}'],
]) {
  test(`a head that ${fault} is refused`, () => {
    const reader = new FrameReader(() => assert.fail('delivered'));
    assert.throws(() => reader.readHead(head!));
  });
}

/*
 * Runs the life of the shared abort word: an operation takes it, somebody signals it, its owner
 * releases it. The cases concentrate on the numbers where packing into 32 bits could confuse two
 * operations, namely the wrap of the sequence and that of the generation.
 */
import { expect, test } from 'vitest';
import {
  abortReason,
  beginDocumentAbort,
  documentAbortBytes,
  documentAbortExchange,
  documentAbortGeneration,
  documentAbortReason,
  endDocumentAbort,
  signalDocumentAbort,
} from './document-abort.ts';

const sharedWord = () => new Int32Array(new SharedArrayBuffer(documentAbortBytes));

// The word stores `sequence % 65535 + 1`: 65,534 becomes 65,535, which sets the sign bit, and
// 65,535 wraps to 1.
test.each([1, 65_534, 65_535, 1_000_000])('operation %i is stopped by its number', (sequence) => {
  const word = sharedWord();
  const taken = beginDocumentAbort(word, sequence);
  const target = { sequence: String(sequence), generation: documentAbortGeneration(taken) };
  const { current, next } = documentAbortExchange(target, abortReason.superseded);
  expect(current).toBe(taken);
  expect(signalDocumentAbort(word, target, abortReason.superseded)).toBe(true);
  expect(word[0]).toBe(next);
  expect(word[0]).not.toBe(taken);
  expect(documentAbortReason(word[0]!)).toBe(abortReason.superseded);
});

test('an abort that comes late hits no later operation', () => {
  const word = sharedWord();
  const first = { sequence: 1, generation: documentAbortGeneration(beginDocumentAbort(word, 1)) };
  endDocumentAbort(word, 1);
  expect(signalDocumentAbort(word, first, abortReason.timeout)).toBe(false);

  const second = beginDocumentAbort(word, 2);
  expect(signalDocumentAbort(word, first, abortReason.timeout)).toBe(false);
  // The numbers start again in the word, the generation has moved on.
  expect(signalDocumentAbort(word, { ...first, sequence: 2 }, abortReason.timeout)).toBe(false);
  endDocumentAbort(word, 1);
  expect(word[0]).toBe(second);
});

test('the generation survives its own wrap and never touches the sequence', () => {
  const word = sharedWord();
  for (let sequence = 1; sequence <= 5000; sequence += 1) {
    beginDocumentAbort(word, sequence);
    endDocumentAbort(word, sequence);
  }
  // 5000 releases leave generation 904, and the last release set the sequence to 0.
  expect(documentAbortGeneration(word[0]!)).toBe(5000 % 4096);
  expect(signalDocumentAbort(word, { sequence: 5000 }, abortReason.timeout)).toBe(false);
});

test('an id that is no number names no operation', () => {
  const word = sharedWord();
  beginDocumentAbort(word, 1);
  // `Number('evaluate')` is NaN, which equals no stored sequence.
  expect(signalDocumentAbort(word, { sequence: 'evaluate' }, abortReason.timeout)).toBe(false);
});

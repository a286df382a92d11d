/*
 * Checks the two halves of a long call: what `splitLongCall` sends and what it keeps back, and how
 * `joinLongCall` puts a signal and a progress callback in again.
 */
import { expect, test } from 'vitest';
import { joinLongCall, splitLongCall } from './long-calls.ts';

/**
 * Shared by the cases, which compare these very objects.
 */
const { signal } = new AbortController();
const onProgress = () => undefined;

test.for<[what: string, method: string, args: unknown[], prepared: object]>([
  ['a method without options', 'stat', ['a', undefined], { args: ['a', undefined] }],
  ['options left out', 'grep', ['a'], { args: ['a'] }],
  ['options that are absent', 'grep', ['a', undefined], { args: ['a'] }],
  ['options that are none', 'grep', ['a', null], { args: ['a', null] }],
  ['only a signal', 'grep', ['a', { signal }, undefined], { args: ['a'], longCall: { signal } }],
  [
    'other options too',
    'grep',
    ['a', { signal, onProgress, limit: 2 }],
    { args: ['a', { limit: 2 }], longCall: { signal, onProgress } },
  ],
  [
    'options without either',
    'grep',
    ['a', { limit: 2 }],
    { args: ['a', { limit: 2 }], longCall: {} },
  ],
])('what is sent of a call with %s', ([, method, args, prepared]) => {
  // The strict comparison tells a missing `longCall` from an undefined one, so calls without an
  // options object must yield no such key.
  expect(splitLongCall(method, args)).toStrictEqual(prepared);
});

test('the far side puts its own signal and progress in their place', () => {
  const longCall = { signal, onProgress };
  expect(joinLongCall('grep', ['a'], longCall)).toEqual(['a', longCall]);
  expect(joinLongCall('grep', ['a', { limit: 2 }], longCall)).toEqual([
    'a',
    { limit: 2, ...longCall },
  ]);
  // `apply` takes its signal inside its one argument and gets no progress; `stat` has no options
  // slot and stays as it was.
  expect(joinLongCall('apply', [{ entries: [] }], longCall)).toEqual([{ entries: [], signal }]);
  expect(joinLongCall('stat', ['a'], longCall)).toEqual(['a']);
});

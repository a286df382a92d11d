/*
 * Checks what `serializeBridgeError` keeps of a thrown value: known fields in the right form, and
 * a default name where it has none.
 */
import { CodedError } from '@zorlen/core';
import { expect, test } from 'vitest';
import { serializeBridgeError } from './bridge-error.ts';

const cyclic: Record<string, unknown> = {};
cyclic['self'] = cyclic;

test.each([
  ['a text', 'gone', { message: 'gone', name: 'Error' }],
  ['nothing', undefined, { message: 'undefined', name: 'Error' }],
  ['a record', { message: 'gone', code: 'X' }, { message: 'gone', name: 'Error', code: 'X' }],
  [
    'fields of other forms',
    Object.assign(new CodedError('X', 'gone'), { reason: 4, metadata: cyclic }),
    { message: 'gone', name: 'CodedError', code: 'X', stack: expect.any(String) },
  ],
])('%s thrown', (_case, thrown, record) => {
  // Strict equality also fails on a key set to `undefined`, so a left-out field must be absent.
  expect(serializeBridgeError(thrown)).toStrictEqual(record);
});

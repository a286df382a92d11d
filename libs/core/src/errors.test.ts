/*
 * Checks what messageOf makes of thrown values, from errors to a record without a prototype. An
 * empty message counts as none, so new TypeError() is told by its name.
 */
import { expect, test } from 'vitest';
import { messageOf } from './errors.ts';

test.each([
  ['an error', new Error('gone'), 'gone'],
  ['an error without a message', new TypeError(), 'TypeError'],
  ['an error whose message is no text', Object.assign(new Error(), { message: 404 }), '404'],
  ['a record with a message', { message: 'gone' }, 'gone'],
  ['a text', 'gone', 'gone'],
  ['nothing', undefined, 'undefined'],
  ['a record without a text', Object.create(null), 'Something without a text was thrown.'],
])('%s tells a text', (_, thrown, text) => {
  expect(messageOf(thrown)).toBe(text);
});

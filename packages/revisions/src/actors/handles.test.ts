/*
 * Follows one store through the ways a handle ends: replaced in its scope, taken, or pushed out by
 * other scopes.
 */
import { expect, test } from 'vitest';
import { createHandles } from './handles.ts';

test('what was put can be taken once, and only the latest of a scope', () => {
  const handles = createHandles<string>('cut');
  const lost = 'The cut handle is no longer held.';
  expect([handles.put('live', 'a'), handles.put('live', 'b')]).toEqual(['cut-1', 'cut-2']);
  expect(() => handles.take('cut-1')).toThrow(lost);
  expect(handles.take('cut-2')).toBe('b');
  expect(() => handles.take('cut-2')).toThrow(lost);
  handles.put('forgotten', 'c');
  // At most 32 stay held, so other-31 already pushes out cut-3, the oldest.
  for (let index = 0; index < 100; index += 1) handles.put(`other-${index}`, 'd');
  expect(() => handles.take('cut-3')).toThrow(lost);
});

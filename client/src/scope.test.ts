/*
 * Checks when and in which order a `Scope` calls its closers, each of which adds a name to a list.
 */
import { expect, test } from 'vitest';
import { Scope } from './scope.ts';

test('closes what was opened last first, once, and what comes too late at once', () => {
  const closed: string[] = [];
  const scope = new Scope();
  const opens = (name: string, owner = scope) => owner.own(() => closed.push(name));
  opens('connection');
  const inner = scope.open();
  opens('watch', inner);
  opens('timer')();
  expect(closed).toEqual(['timer']);

  scope.close();
  // The second call finds the scope ended and returns, so no name is added twice.
  scope.close();
  expect(closed).toEqual(['timer', 'watch', 'connection']);
  expect(inner.signal.aborted).toBe(true);
  opens('late', inner);
  expect(closed.at(-1)).toBe('late');
});

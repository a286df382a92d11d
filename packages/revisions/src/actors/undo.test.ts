import { expect, test } from 'vitest';
import type { OpsEntry } from '../records/operation-log.ts';
import { undoable } from './undo.ts';

test('only changes that still hold can be taken back, the latest first', () => {
  const entry = (to: string, fields: Partial<OpsEntry> = {}): OpsEntry => ({
    v: 1,
    ref: 'refs/heads/main',
    to,
    kind: 'save',
    actor: 'ada',
    at: 1,
    ...fields,
  });
  const entries = [
    entry('moved', { kind: 'move' }),
    entry('a'),
    entry('elsewhere', { ref: 'refs/heads/side' }),
    entry('b'),
    entry('undo b', { kind: 'restore', undoes: 'b' }),
    entry('c'),
    entry('undo c', { kind: 'restore', undoes: 'c' }),
    entry('redo c', { kind: 'restore', undoes: 'undo c' }),
  ];
  expect(undoable(entries, 'refs/heads/main').map(({ to }) => to)).toEqual(['c', 'a']);
});

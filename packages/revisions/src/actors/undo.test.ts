import { expect, test } from 'vitest';
import type { OpsEntry } from '../records/operation-log.ts';
import { undoable, undoneHistoryOf } from './undo.ts';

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

test('finds the restore that took a base’s changes back', () => {
  const revision = (id: string, parent?: string, restoredFrom?: string) => ({
    id,
    parents: parent === undefined ? [] : [parent],
    provenance: { source: 'restore', actor: {}, restoredFrom, createdAt: 1 } as never,
  });
  const entries = [
    revision('1'),
    revision('2', '1'),
    revision('3', '2'),
    revision('4', '3', '1'),
    revision('5', '4'),
  ];
  expect(undoneHistoryOf(entries, '5', '2')).toEqual({ restoreId: '4', restoredFrom: '1' });
  expect(undoneHistoryOf(entries, '5', '1')).toBeUndefined();
  expect(undoneHistoryOf(entries, '3', '2')).toBeUndefined();
});

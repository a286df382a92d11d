/*
 * Checks which pairs of entries may share a phase. Each case admits the first entry and asks about
 * the second, so the order within a pair matters, and the expected value is the path of the second
 * entry that collides, or undefined when both may run together.
 */
import type { BatchEntry } from '@zorlen/types';
import { expect, test } from 'vitest';
import { occupancyOf, PhaseAdmission } from './phase-admission.ts';

const data = new Uint8Array();
const write = (path: string): BatchEntry => ({ op: 'write', path, data });
const append = (path: string): BatchEntry => ({ op: 'append', path, data });
const remove = (path: string): BatchEntry => ({ op: 'delete', path });
const move = (from: string, to: string): BatchEntry => ({ op: 'move', from, to });
/**
 * Without `recursive` a folder counts as a plain write, so nothing below it may join.
 */
const mkdir = (path: string, recursive = false): BatchEntry => ({ op: 'mkdir', path, recursive });

// Letter case is folded only for comparing: the conflict reports 'größe' as the second entry
// spells it. 'ab' is free because folders are compared whole, not by prefix.
test.each<[string, BatchEntry, BatchEntry, string | undefined]>([
  ['writes of two files', write('a'), write('b'), undefined],
  ['two writes of one file', write('a'), write('a'), 'a'],
  ['two appends to one file', append('a'), append('a'), undefined],
  ['a write and an append', write('a'), append('a'), 'a'],
  ['a recursive folder and a file in it', mkdir('a', true), write('a/b/c'), undefined],
  ['a file and the recursive folder around it', write('a/b/c'), mkdir('a', true), undefined],
  ['a plain folder and a file in it', mkdir('a'), write('a/b'), 'a/b'],
  ['a delete and the recursive folder around it', remove('a/b'), mkdir('a', true), 'a'],
  ['a recursive folder and a delete in it', mkdir('a', true), remove('a/b'), 'a/b'],
  ['a move and a file below its source', move('a', 'b'), write('a/c'), 'a/c'],
  ['a file and a move onto its folder', write('b/c'), move('a', 'b'), 'b'],
  ['a delete and a write in another letter case', remove('Größe'), write('größe'), 'größe'],
  ['a move and a folder with a similar name', move('a', 'b'), write('ab'), undefined],
])('%s', (_, first, second, conflict) => {
  const admission = new PhaseAdmission();
  admission.admit(occupancyOf(first, 'project'));
  expect(admission.conflict(occupancyOf(second, 'project'))).toBe(conflict);
  // `conflict` admits nothing, so the same admission can be asked again for another space.
  expect(admission.conflict(occupancyOf(second, 'another'))).toBeUndefined();
});

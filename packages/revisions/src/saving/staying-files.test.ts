/*
 * Checks how sortFreed sorts one file that no rule covers now: it stays out by certain rules, is
 * let in, or is passed over.
 */
import { expect, test } from 'vitest';
import { sortFreed, type Freed } from './staying-files.ts';

const path = 'key.txt';
const rules = ['*.txt'];
/**
 * The file was left out before, and the head's ignore files don't cover it; each case overrides
 * some of these facts.
 */
const known: Freed = {
  fresh: [path],
  ignored: new Set([path]),
  before: new Map([[path, rules]]),
  edited: new Map(),
  odd: [],
  letIn: new Map(),
  head: 'now',
  mayBeAgents: false,
};
const edited = new Map([[path, rules]]);
/**
 * At 'now' the entry matches the head and holds. At 'before' it doesn't, so the file stays out by
 * the rules kept in it.
 */
const letInAt = (head: string) => new Map([[path, { head, rules }]]);

test.each<[string, Partial<Freed>, string[] | 'let in' | undefined]>([
  ['no rule has ever left it out', { before: new Map(), ignored: new Set() }, undefined],
  ['other ignore files came into the folder', {}, rules],
  ['the person has edited the rule', { edited }, 'let in'],
  ['an agent may have edited the rule', { edited, mayBeAgents: true }, ['/key.txt']],
  ['the ignore file can’t be read any more', { edited, odd: ['.gitignore'] }, rules],
  ['it was let in, and isn’t saved yet', { letIn: letInAt('now') }, 'let in'],
  ['it was let in at another revision', { letIn: letInAt('before') }, rules],
])('whether a file without a rule stays out of the history: %s', (_name, facts, outcome) => {
  const { staying, letIn } = sortFreed({ ...known, ...facts });
  expect(letIn.has(path) ? 'let in' : staying.get(path)).toEqual(outcome);
});

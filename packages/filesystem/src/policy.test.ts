/*
 * Checks which row the path policy gives a path, from a table of paths and expected rows, and that
 * the shared fallback row can't be altered. The table's rows are spelled out here instead of
 * imported, so a changed field in the policy fails a case.
 */
import { expect, test } from 'vitest';
import { qivPathPolicy, reservedQivPathClassification } from './policy.ts';

const authored = { class: 'authored', versioned: true, agentAccess: 'read-write', watch: 'ui' };
const repository = { class: 'repository', versioned: false, agentAccess: 'hidden', watch: 'none' };
const records = { class: 'records', versioned: false, agentAccess: 'read-write', watch: 'ui' };
/**
 * Spread after an obeyed row, this replaces two fields only. The whole of "records" would also
 * turn its read-only access into read-write.
 */
const unsaved = { class: 'records', versioned: false };
const obeyed = (consequence: string) => ({ ...authored, agentAccess: 'read-only', consequence });

// ".qiv/chats/.claude/x" is hidden, not read-only, because folder rows are tried before obeyed
// names. ".agentſ" becomes ".AGENTS" in capitals, then ".agents", and so matches like the plain
// spelling.
test.each([
  ['', authored],
  ['src/part.kcl', authored],
  ['.gitignore', authored],
  ['.git', repository],
  ['.git/sync-pending', repository],
  ['libraries/gears/.git', repository],
  ['a/.GIT/config', repository],
  ['a/.github/x', authored],
  ['.qiv', authored],
  ['.qivx', authored],
  ['.qiv/parameters/part.json', authored],
  ['.qiv/views/cut-open.json', authored],
  ['.qiv/artifacts/c1/part.stl', records],
  ['.qiv/workspaces/old/part.kcl', records],
  ['.qiv/chats/c1/events.jsonl', { ...records, agentAccess: 'hidden' }],
  ['.QIV/Chats/c1/events.jsonl', { ...records, agentAccess: 'hidden' }],
  ['.qiv/chats/.claude/x', { ...records, agentAccess: 'hidden' }],
  ['.agents/skills/knobs/SKILL.md', obeyed('Agents follow it in later chats.')],
  ['parts/.VSCode/tasks.json', obeyed('Editors run commands in it.')],
  ['.agentſ/skills/knobs/SKILL.md', obeyed('Agents follow it in later chats.')],
  ['.envrc', obeyed('Terminals run commands in it.')],
  ['a.mcp.json', authored],
  ['parts/.devcontainer.json', obeyed('Editors run commands in it.')],
  ['CLAUDE.md', obeyed('Agents follow it in later chats.')],
  ['AGENTſ.md', obeyed('Agents follow it in later chats.')],
  ['library/AGENTS.md', authored],
  ['.github/workflows/a.yml', obeyed('The Git host runs it after the next backup.')],
  ['library/.github/workflows/a.yml', authored],
  ['package.json', authored],
  ['.husky/pre-commit', authored],
  ['.gitattributes', authored],
  ['.gitconfig', obeyed('Git runs commands in it, where a repository includes it.')],
  ['.qiv/skills/knobs/SKILL.md', { ...obeyed('Agents follow it in later chats.'), ...unsaved }],
])('classifies "%s"', (path, row) => {
  expect(qivPathPolicy.classify(path)).toEqual(row);
});

test('keeps the row of unnamed members unchangeable', () => {
  // The policy hands out this one object itself, not a copy, so without the freeze one caller's
  // change would reach the others.
  expect(qivPathPolicy.classify('.qiv/workspaces')).toBe(reservedQivPathClassification);
  expect(Object.isFrozen(reservedQivPathClassification)).toBe(true);
});

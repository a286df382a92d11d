/*
 * Checks which build calls shownBuilds leaves for a chat's entries, a fixed map of results and the
 * branch of the project's folder. Small builders make the entries: words begin a turn, answers
 * carry tool calls, and a saved entry says on which branch the turn ended. A call counts only if
 * its id has a result without an error.
 */
import type { ToolOutputMessage } from '@zorlen/agent-host/contract';
import { expect, test } from 'vitest';
import { shownBuilds } from './shown-builds.ts';
import type { Entry } from './transcript.ts';

const words = (id: string) => ({ kind: 'words', id }) as Entry;
/**
 * A build has the bare model name as its id, so the expected sets read as models. Other calls get
 * the tool's name in front, which keeps the deletion of a model apart from its build.
 */
const calls = (name: string, targetFiles: readonly string[]) => {
  const content = targetFiles.map((targetFile) => ({
    type: 'toolCall',
    id: name === 'evaluate_model' ? targetFile : `${name} ${targetFile}`,
    name,
    arguments: { targetFile },
  }));
  return { kind: 'answer', id: targetFiles.join(), message: { content } } as unknown as Entry;
};
const builds = (...models: readonly string[]) => calls('evaluate_model', models);
const deletes = (...models: readonly string[]) => calls('delete_file', models);
const savedOn = (branch: string): Entry => {
  return { kind: 'saved', id: branch, revisionId: 'any', branch, paths: [] };
};
/**
 * There is no "delete_file lid" here, so that call has no result and counts as not done.
 */
const done = ['holder', 'tray', 'lid', 'foot', 'trial', 'delete_file trial', 'delete_file holder'];
const results = new Map(done.map((id) => [id, { content: {} } as ToolOutputMessage])).set(
  'broken',
  { content: {}, isError: true } as ToolOutputMessage,
);

test('each turn leads to the model that it built last, once it is over and where its files are seen', () => {
  const turns = [
    [words('1'), builds('holder', 'tray', 'broken'), savedOn('main')],
    [words('2'), builds('lid'), savedOn('other')],
    [words('3'), builds('foot')],
  ];
  // The same entries serve both cases: while the agent runs, the third turn is still open, so foot
  // is missing.
  const idsOf = (isRunning: boolean) =>
    Array.from(shownBuilds(turns.flat(), results, { isRunning, branch: 'main' }));
  expect(idsOf(false)).toEqual(['tray', 'foot']);
  expect(idsOf(true)).toEqual(['tray']);
});

test('what an agent built and has deleted leads nowhere', () => {
  const turns = [
    [words('1'), builds('holder')],
    [words('2'), builds('tray', 'trial'), deletes('trial')],
    [words('3'), builds('lid'), deletes('holder', 'lid')], // the lid could not be deleted
  ];
  const shown = shownBuilds(turns.flat(), results, { isRunning: false, branch: 'main' });
  expect(Array.from(shown)).toEqual(['tray', 'lid']);
});

// Deleting takes holder out at first. The saved entry of the other branch then brings back what
// was shown before the turn.
test('what an agent has deleted on another branch is still there', () => {
  const entries = [words('1'), builds('holder'), words('2'), deletes('holder'), savedOn('other')];
  const shown = shownBuilds(entries, results, { isRunning: false, branch: 'main' });
  expect(Array.from(shown)).toEqual(['holder']);
});

import type { ToolOutputMessage } from '@zorlen/agent-host/contract';
import { expect, test } from 'vitest';
import { shownBuilds } from './shown-builds.ts';
import type { Entry } from './transcript.ts';

const words = (id: string) => ({ kind: 'words', id }) as Entry;
const builds = (...ids: readonly string[]) =>
  ({
    kind: 'answer',
    id: ids.join(),
    message: { content: ids.map((id) => ({ type: 'toolCall', id, name: 'evaluate_model' })) },
  }) as unknown as Entry;
const results = new Map(
  ['holder', 'tray', 'lid', 'foot'].map((id) => [id, { content: {} } as ToolOutputMessage]),
).set('broken', { content: {}, isError: true } as ToolOutputMessage);

test('each turn leads to the model that it built last, once it is over and where its files are seen', () => {
  const savedOn = (branch: string): Entry => {
    return { kind: 'saved', id: branch, revisionId: 'any', branch, paths: [] };
  };
  const turns = [
    [words('1'), builds('holder', 'tray', 'broken'), savedOn('main')],
    [words('2'), builds('lid'), savedOn('other')],
    [words('3'), builds('foot')],
  ];
  const idsOf = (isRunning: boolean) =>
    Array.from(shownBuilds(turns.flat(), results, { isRunning, branch: 'main' }));
  expect(idsOf(false)).toEqual(['tray', 'foot']);
  expect(idsOf(true)).toEqual(['tray']);
});

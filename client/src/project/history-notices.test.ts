import type { RevisionRequest } from '@zorlen/revisions/channel';
import { expect, test } from 'vitest';
import { notice } from '../notice/state.ts';
import { tellOfHistory } from './history-notices.ts';
import type { ProjectHistory } from './project-history.ts';

test('offers no undo where there was nothing to bring back', () => {
  const restored = { type: 'toast.restored', mode: 'restore', paths: ['ring.scad'] };
  const told = (isUnchanged: boolean) => {
    tellOfHistory({ ...restored, isUnchanged }, {} as ProjectHistory);
    return [notice.value?.message, notice.value?.actions.map(({ title }) => title)];
  };
  expect(told(false)).toEqual(['Brought back: ring.scad', ['Undo restore']]);
  expect(told(true)).toEqual(['It is already as it was then.', []]);
});

test('names the files that the undo of an agent’s work has changed, and offers those back that were deleted', async () => {
  const asked: RevisionRequest[] = [];
  const history = {
    rowOf: async (revisionId: string) => ({
      revisionId,
      before: revisionId === 'undo' ? 'later' : 'question', // the undo also takes back what came before a question
      summary: 'Make the walls 3 mm.',
      createdAt: 0,
      who: { kind: 'recorded', identity: { kind: 'agent' } },
    }),
    ask: async (request: RevisionRequest) => {
      asked.push(request);
      if (request.type !== 'changes' || request.from !== 'undo' || request.to !== 'later')
        return [];
      return [
        { path: 'box.scad', kind: 'modified' },
        { path: 'mine.scad', kind: 'added' },
      ];
    },
  } as unknown as ProjectHistory;
  tellOfHistory({ type: 'toast.undone', revisionId: 'turn', undoneBy: 'undo' }, history);
  await expect
    .poll(() => notice.value?.message)
    .toMatch(
      /^Undone: Make the walls 3 mm, .*19(?:69|70).*\. Deleted with it: mine\.scad\. Changed back: box\.scad$/,
    );
  notice.value?.actions[0]?.run();
  expect(asked.at(-1)).toEqual({ type: 'restore', revisionId: 'turn', paths: ['mine.scad'] });
});

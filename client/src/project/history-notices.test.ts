import type { RevisionRequest } from '@zorlen/revisions/channel';
import { expect, test } from 'vitest';
import { notice } from '../notice/state.ts';
import { tellOfHistory } from './history-notices.ts';
import type { ProjectHistory } from './project-history.ts';

test('names the files that go with an agent’s undone turn, and offers those back that were deleted', async () => {
  const asked: RevisionRequest[] = [];
  const history = {
    rowOf: async () => ({
      revisionId: 'turn',
      before: 'earlier',
      summary: 'Make the walls 3 mm.',
      createdAt: 0,
      who: { kind: 'recorded', identity: { kind: 'agent' } },
    }),
    ask: async (request: RevisionRequest) => {
      asked.push(request);
      return [
        { path: 'box.scad', kind: 'modified' },
        { path: 'mine.scad', kind: 'added' },
      ];
    },
  } as unknown as ProjectHistory;
  tellOfHistory({ type: 'toast.undone', revisionId: 'turn' }, history);
  await expect
    .poll(() => notice.value?.message)
    .toMatch(
      /^Undone: Make the walls 3 mm, .*19(?:69|70).*\. Deleted with it: mine\.scad\. Changed back: box\.scad$/,
    );
  notice.value?.actions[0]?.run();
  expect(asked.at(-1)).toEqual({ type: 'restore', revisionId: 'turn', paths: ['mine.scad'] });
});

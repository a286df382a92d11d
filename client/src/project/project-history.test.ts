import type { RevisionRow } from '@zorlen/revisions/channel';
import { expect, onTestFinished, test, vi } from 'vitest';
import { Scope } from '../scope.ts';
import { ProjectHistory } from './project-history.ts';
import type { Project } from './project.ts';

test('whoever deletes a file while the history is busy isn’t told that it stays out of it', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const busy = { ask: () => new Promise(() => {}) } as unknown as ProjectHistory;
  const answer = ProjectHistory.prototype.isLeftOut.call(busy, 'plate.scad');
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await answer).toBe(undefined);
});

test('a file can be brought back from a merge that left it as it was on its own side', async () => {
  const scope = new Scope();
  const history = new ProjectHistory({} as Project, scope);
  scope.close();
  vi.spyOn(history, 'ask').mockResolvedValue([{ path: 'lid.scad', kind: 'added' }]);
  const row = { revisionId: 'merge', before: 'own', path: 'box.scad' } as RevisionRow;
  await history.toggle(row);
  expect(history.shown.value?.changes).toEqual([
    { path: 'box.scad', kind: 'modified' },
    { path: 'lid.scad', kind: 'added' },
  ]);
});

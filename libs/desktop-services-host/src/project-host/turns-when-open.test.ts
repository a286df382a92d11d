/*
 * Follows two runs across the moment when a history becomes available. `early` is admitted while
 * opening fails and must stay with the unsaved port to its end; `late` is admitted afterwards and
 * must reach the history's port. `asked` records what the history's port was told, and `left`
 * which runs gave up their tools.
 */
import type { ProjectRevisions } from '@zorlen/revisions';
import type { SettlementFact } from '@zorlen/types';
import { expect, test } from 'vitest';
import { openInTime } from './late-opening.ts';
import { turnsOf } from './turns-when-open.ts';

const keyOf = (runId: string) => ({ chatId: 'c', turnId: 't', runId, attempt: 1 });

test('turns are saved from when there is a history, and one that began before ends as it began', async () => {
  let isThere = false;
  const asked: string[] = [];
  const settled = { kind: 'settled', key: keyOf('late') } as SettlementFact;
  const answer =
    (name: string) => async (request: { readonly key: { readonly runId: string } }) => {
      asked.push(`${name} ${request.key.runId}`);
      return { status: 'applied' };
    };
  const placement = () => ({
    ...Object.fromEntries(['admit', 'complete', 'acknowledge'].map((name) => [name, answer(name)])),
    async *settlements() {
      yield settled;
    },
  });
  const turns = { placement, executions: { checkoutsDirectory: '/checkouts' } };
  const opening = openInTime(
    async () => {
      if (!isThere) throw new Error('There is no Git.');
      return { turns } as unknown as ProjectRevisions;
    },
    () => undefined,
  );
  const left: string[] = [];
  const port = turnsOf(opening, { workspaceRoot: '/project', projectId: 'p' }).placement({
    open: () => 'tools',
    leave: ({ runId }) => void left.push(runId),
  });
  const { signal } = new AbortController();
  const settlements = port.settlements({ signal })[Symbol.asyncIterator]();
  // A generator's body starts with the first `next()`, so this call makes the subscription begin
  // while `isThere` is still false. The fact it yields later shows that it picks up the history's
  // port.
  const next = settlements.next();
  const early = { requestId: 'r', key: keyOf('early') };
  expect(await port.admit(early)).toMatchObject({ placement: { root: '/project' } });

  isThere = true;
  const late = { requestId: 'r', key: keyOf('late') };
  await port.admit(late);
  expect(await next).toEqual({ done: false, value: settled });
  await port.complete({ ...early, cut: true });
  await port.acknowledge(early);
  await port.complete({ ...late, cut: true });
  // `early` is left by the unsaved port when it is acknowledged, and none of its requests appear
  // in `asked`.
  expect(left).toEqual(['early']);
  expect(asked).toEqual(['admit late', 'complete late']);
});

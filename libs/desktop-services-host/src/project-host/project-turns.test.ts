/*
 * Checks that leaving a turn's files is scoped to its run. The fake `placement` captures the
 * workplaces that `openProjectTurns` hands over, and the test then opens and leaves runs through
 * them directly.
 */
import type { TurnWorkplaces } from '@zorlen/revisions';
import { expect, test, vi } from 'vitest';
import type { RunCheckout } from '../parts.ts';
import { openProjectTurns, type TurnTools } from './project-turns.ts';

test('a turn that leaves its files closes its own tools, and no others', () => {
  const checkouts = new Map<string, RunCheckout>();
  let workplaces: TurnWorkplaces<unknown>;
  const { placement } = openProjectTurns({
    workspaceRoot: '/project',
    checkouts,
    turns: {
      placement(given: TurnWorkplaces<unknown>) {
        workplaces = given;
        return {} as never;
      },
      executions: {} as never,
    },
  });
  placement(() => ({ dispose: vi.fn() }));
  const enter = (runId: string) => {
    const key = { chatId: 'c', turnId: 't', runId, attempt: 1 };
    const place = { key, mode: 'candidate', root: `/runs/${runId}`, view: {} as never } as const;
    return { key, tools: workplaces.open(place) as TurnTools };
  };
  const [left, working] = [enter('left'), enter('working')];
  // Both runs share chat, turn and attempt, so just the run id tells them apart. Leaving `left`
  // removes its checkout entry and disposes its tools once, while `working` keeps both.
  workplaces!.leave(left.key, left.tools);
  expect(left.tools.dispose).toHaveBeenCalledOnce();
  expect(working.tools.dispose).not.toHaveBeenCalled();
  expect([...checkouts.keys()]).toEqual(['working']);
});

import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { isPlainRecord } from '@zorlen/core';
import { chatFiles, chatsDirectory, type TurnPlacementPort } from '@zorlen/types';
import type { AgentSteps, SaveBeside } from '../actors/agent-steps.ts';
import {
  createTurnExecutions,
  type NotedSteps,
  type TurnExecutions,
} from '../actors/executions.ts';
import type { Leases } from '../actors/leases.ts';
import type { RunMarks } from '../actors/run-marks.ts';
import { createTurnPlacementPort, type TurnPlacementPortOptions } from './port.ts';
import type { TurnWorkplaces } from './workplaces.ts';

export interface TurnSessionsOptions extends Omit<
  TurnPlacementPortOptions<unknown>,
  'executions' | 'workplaces' | 'signal' | 'beginStep'
> {
  readonly agentSteps: Pick<AgentSteps, 'step'>;
  readonly saveBeside: SaveBeside;
  readonly checkoutsDirectory: string;
}

export interface TurnSessions extends Pick<NotedSteps, 'noteMove'> {
  readonly executions: TurnExecutions;
  /** Places turns from now on. Whoever did it before is refused. */
  placement<Tools>(workplaces: TurnWorkplaces<Tools>): TurnPlacementPort<Tools>;
  close(): void;
}

/** Lets one agent host at a time place turns in a project. */
export function createTurnSessions(options: TurnSessionsOptions): TurnSessions {
  const { leases, marks, checkoutsDirectory } = options;
  const beginStep: TurnPlacementPortOptions<unknown>['beginStep'] = (checkoutId, step) =>
    options.agentSteps.step(checkoutId, options.saveBeside, step);
  const executions = createTurnExecutions(leases, marks, checkoutsDirectory, beginStep);
  let session = new AbortController();
  return {
    executions,
    noteMove(checkoutId, move) {
      options.agentsEdits.move(checkoutId, move);
      return executions.noteMove(checkoutId, move);
    },
    placement(workplaces) {
      session.abort();
      session = new AbortController();
      const { signal } = session;
      return createTurnPlacementPort({ ...options, executions, workplaces, beginStep, signal });
    },
    close: () => session.abort(),
  };
}

/** Frees the files of runs whose chat was deleted: nobody will ever acknowledge how they ended. */
export async function retireLeasesWithoutChat(
  workspaceRoot: string,
  leases: Leases,
  marks: Pick<RunMarks, 'isFree'>,
): Promise<void> {
  for (const lease of await leases.readLeases()) {
    const chat = join(workspaceRoot, chatsDirectory, lease.chatId);
    const isGone = !existsSync(join(chat, chatFiles.log)) || (await isPurged(chat));
    if (isGone && (await marks.isFree(lease.holder))) await leases.retireLease(lease);
  }
}

/** Nothing can be added to such a chat, even where its log is still there. */
async function isPurged(chat: string): Promise<boolean> {
  try {
    const record: unknown = JSON.parse(await readFile(join(chat, chatFiles.record), 'utf8'));
    return isPlainRecord(record) && record['purged'] === true;
  } catch {
    return false; // most chats have no record
  }
}

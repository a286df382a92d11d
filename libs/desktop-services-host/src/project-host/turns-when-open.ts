import type { ProjectRevisions, TurnSessions, TurnWorkplaces } from '@zorlen/revisions';
import { createPushQueue } from '@zorlen/rpc';
import type { SettlementFact, TurnKey, TurnPlacementPort } from '@zorlen/types';

type Turns = Pick<TurnSessions, 'placement' | 'executions'>;

/** Places turns once the history is open. Where it can't be kept, agents work all the same, and nothing is saved. */
export function turnsOf(
  opening: Promise<Pick<ProjectRevisions, 'turns'>>,
  project: { readonly workspaceRoot: string; readonly projectId: string },
): Turns {
  const turns = opening.then(
    (revisions): Turns => revisions.turns,
    () => unsavedTurns(project),
  );
  let checkoutsDirectory = ''; // before, no turn has a folder there
  void turns.then(({ executions }) => ({ checkoutsDirectory } = executions));
  return {
    placement<Tools>(workplaces: TurnWorkplaces<Tools>): TurnPlacementPort<Tools> {
      const port = turns.then(({ placement }) => placement(workplaces));
      return {
        admit: async (request) => (await port).admit(request),
        complete: async (request) => (await port).complete(request),
        abandon: async (request) => (await port).abandon(request),
        acknowledge: async (request) => (await port).acknowledge(request),
        reconcile: async (request) => (await port).reconcile(request),
        async *settlements(options) {
          yield* (await port).settlements(options);
        },
        pull: async (request) => (await port).pull!(request),
        publish: async (request) => (await port).publish!(request),
      };
    },
    executions: {
      hold: async (execution) => (await turns).executions.hold(execution),
      release: async (execution) => (await turns).executions.release(execution),
      close: async (key) => (await turns).executions.close(key),
      leases: async () => (await turns).executions.leases(),
      get checkoutsDirectory() {
        return checkoutsDirectory;
      },
    },
  };
}

const ownChats = {
  status: 'refused',
  code: 'CHAT_NOT_SHARED',
  message: 'This project has no history that its chats could travel with.',
} as const;

function unsavedTurns({
  workspaceRoot: root,
  projectId,
}: {
  readonly workspaceRoot: string;
  readonly projectId: string;
}): Turns {
  const checkoutId = 'live';
  return {
    executions: {
      hold: async () => ({ status: 'applied' }),
      release: async () => ({ status: 'applied' }),
      close: async () => 'closed',
      leases: async () => [],
      checkoutsDirectory: '',
    },
    placement<Tools>(workplaces: TurnWorkplaces<Tools>): TurnPlacementPort<Tools> {
      const listeners = new Set<(fact: SettlementFact) => void>();
      const open = new Map<string, Tools>();
      const view = { over: <Files extends object>(files: Files) => files };
      const leave = (key: TurnKey) => {
        if (open.has(key.runId)) workplaces.leave(key, open.get(key.runId)!);
        open.delete(key.runId);
      };
      return {
        async admit({ requestId, key }) {
          const tools = workplaces.open({ key, mode: 'direct', root, view });
          open.set(key.runId, tools);
          const placement = { checkoutId, mode: 'direct', root, tools } as const;
          return { requestId, status: 'applied', placement };
        },
        async complete({ requestId, key }) {
          const row = {
            type: 'turn.finalized',
            ...key,
            projectId,
            checkoutId,
            changedPaths: [],
            trigger: 'turn',
            runIds: [key.runId],
          } as const;
          for (const tell of listeners) tell({ kind: 'settled', key, row });
          return { requestId, status: 'applied' };
        },
        abandon: async ({ requestId }) => ({ requestId, status: 'applied' }),
        async acknowledge({ requestId, key }) {
          leave(key);
          return { requestId, status: 'applied' };
        },
        reconcile: async ({ requestId }) => ({ requestId, status: 'applied', held: [] }),
        pull: async ({ requestId }) => ({ requestId, ...ownChats }),
        publish: async ({ requestId }) => ({ requestId, ...ownChats }),
        async *settlements({ signal }) {
          const queue = createPushQueue<SettlementFact>();
          const tell = (fact: SettlementFact) => queue.push(fact);
          listeners.add(tell);
          signal.addEventListener('abort', () => queue.close(), { once: true });
          if (signal.aborted) queue.close();
          yield* queue.iterable;
          listeners.delete(tell);
        },
      };
    },
  };
}

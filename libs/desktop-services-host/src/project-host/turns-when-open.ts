/*
 * Chooses for each request between two implementations of the turn ports: the history's own, and a
 * stand-by that lets agents work directly in the project folder and saves nothing. Requests about
 * a run follow the side on which it was admitted, which `unsavedRuns` remembers until the run is
 * acknowledged. Requests without a run go by whether the history can be opened at that moment.
 * Settlements asked for before it is open are merged from both sides.
 */
import type { ProjectRevisions, TurnSessions, TurnWorkplaces } from '@zorlen/revisions';
import { createPushQueue } from '@zorlen/rpc';
import type { SettlementFact, TurnKey, TurnPlacementPort } from '@zorlen/types';
import type { LateOpening } from './late-opening.ts';

type Turns = Pick<TurnSessions, 'placement' | 'executions'>;

/**
 * Places turns once the history is open. Where it can't be kept, agents work all the same, and nothing is saved. A turn that
 * began so ends so, also where there is a history by then.
 */
export function turnsOf(
  opening: Pick<LateOpening<Pick<ProjectRevisions, 'turns'>>, 'open' | 'opened'>,
  project: { readonly workspaceRoot: string; readonly projectId: string },
): Turns {
  const without = unsavedTurns(project);
  const unsavedRuns = new Set<string>();
  const isOpen = () =>
    opening.open().then(
      () => true,
      () => false,
    );
  // The set is checked first, so a run that began unsaved stays so even if the history opens
  // before it completes.
  const isSaved = async (runId: string) => !unsavedRuns.has(runId) && (await isOpen());
  const executionsOf = async ({ runId }: Pick<TurnKey, 'runId'>) =>
    (await isSaved(runId)) ? (await opening.opened).turns.executions : without.executions;
  let checkoutsDirectory = ''; // before, no turn has a folder there
  void opening.opened.then(({ turns }) => ({ checkoutsDirectory } = turns.executions));
  return {
    placement<Tools>(workplaces: TurnWorkplaces<Tools>): TurnPlacementPort<Tools> {
      const early = without.placement(workplaces);
      // Stays pending until the history is open, so it is awaited just after `isOpen` said yes, or
      // where waiting is intended, as in `settlements`.
      const late = opening.opened.then(({ turns }) => turns.placement(workplaces));
      const portNow = async () => ((await isOpen()) ? late : early);
      const portOf = async ({ runId }: TurnKey) => ((await isSaved(runId)) ? late : early);
      return {
        async admit(request) {
          const port = await portOf(request.key);
          // Noted before the port is asked, so that follow-up requests for this run find the same
          // side.
          if (port === early) unsavedRuns.add(request.key.runId);
          return port.admit(request);
        },
        complete: async (request) => (await portOf(request.key)).complete(request),
        abandon: async (request) => (await portOf(request.key)).abandon(request),
        async acknowledge(request) {
          const answer = await (await portOf(request.key)).acknowledge(request);
          // Forgotten after the answer, since the acknowledgement itself still has to be routed by
          // this entry.
          unsavedRuns.delete(request.key.runId);
          return answer;
        },
        reconcile: async (request) => (await portNow()).reconcile(request),
        async *settlements(options) {
          if (await isOpen()) return yield* (await late).settlements(options);
          // The early port feeds the queue at once and the history's port joins when it opens, so
          // a subscriber need not subscribe again. An error from the history's side ends the queue
          // with that error.
          const queue = createPushQueue<SettlementFact>();
          const pass = async (port: TurnPlacementPort<Tools>) => {
            for await (const fact of port.settlements(options)) queue.push(fact);
            queue.close();
          };
          void pass(early);
          late.then(pass).catch((error: unknown) => queue.close({ error }));
          yield* queue.iterable;
        },
        pull: async (request) => (await portNow()).pull!(request),
        publish: async (request) => (await portNow()).publish!(request),
      };
    },
    executions: {
      hold: async (execution) => (await executionsOf(execution.key)).hold(execution),
      release: async (execution) => (await executionsOf(execution.key)).release(execution),
      close: async (key) => (await executionsOf(key)).close(key),
      leases: async () =>
        ((await isOpen()) ? (await opening.opened).turns : without).executions.leases(),
      // A getter, because the value changes when the history opens; a copy taken earlier would
      // keep the empty string.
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

/**
 * The stand-by side: runs share the project folder as their root, and holds are granted without
 * being recorded, as there is no saving for them to delay.
 */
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
      // Tools by run id, from admission until the run is acknowledged.
      const open = new Map<string, Tools>();
      const view = {
        over: <Files extends object>(files: Files) => files,
        during: <Result>(work: () => Promise<Result>) => work(),
      };
      const leave = (key: TurnKey) => {
        // Tested with `has`, because the tools themselves may be undefined and the workplace must
        // still hear that the turn left. A repeated acknowledgement finds no entry and does not
        // leave twice.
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
          // Tells those subscribed at this moment; facts are not kept for later ones. The tools
          // stay open here, and `acknowledge` gives them up.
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
          // A signal that was aborted beforehand fires no event any more, so without this check
          // the loop over the queue would wait forever.
          if (signal.aborted) queue.close();
          yield* queue.iterable;
          listeners.delete(tell);
        },
      };
    },
  };
}

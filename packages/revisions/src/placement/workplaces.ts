import type { TurnKey, TurnPlacement } from '@zorlen/types';
import type { EndStep, FileStep } from '../actors/agent-steps.ts';
import type { AgentsEdits } from '../actors/agents-edits.ts';
import type { NotedSteps } from '../actors/executions.ts';
import type { CheckoutRecord, TurnFact } from '../workflows/facts.ts';
import { attemptIdOf } from '../workflows/turn-keys.ts';
import { createRevocableView, type RevocableView } from './revocable-view.ts';

/** What the agents' host gives to the turns that it has placed. */
export interface TurnWorkplaces<Tools> {
  /** Opens the tools of a turn. They reach files only through the view. */
  open(place: {
    readonly key: TurnKey;
    readonly mode: TurnPlacement['mode'];
    readonly root: string;
    /** The branch on which the turn is saved. */
    readonly branch?: string;
    readonly view: Pick<RevocableView, 'over' | 'during'>;
  }): Tools;
  /** The run has left its checkout. */
  leave(key: TurnKey, tools: Tools): void;
}

export interface WorkplacesOptions<Tools> {
  readonly workplaces: TurnWorkplaces<Tools>;
  /** Tells what a tool does in a checkout from what the person does there. */
  readonly beginStep: (checkoutId: string, step?: FileStep) => Promise<EndStep>;
  readonly executions: NotedSteps;
  readonly agentsEdits: Pick<AgentsEdits, 'begin' | 'told' | 'move'>;
  /** Hears when an attempt changes files for the first time. */
  readonly changed: (key: TurnKey, checkoutId: string) => void;
}

interface Workplace<Tools> {
  readonly placement: TurnPlacement<Tools>;
  readonly view: RevocableView;
  hasChanged: boolean;
}

/** Where attempts of turns work now, each with a view that can be taken from it. */
export function createWorkplaces<Tools>({
  workplaces,
  beginStep,
  executions,
  agentsEdits,
  changed,
}: WorkplacesOptions<Tools>) {
  const open = new Map<string, Workplace<Tools>>();
  return {
    viewOf: (key: TurnKey): RevocableView | undefined => open.get(attemptIdOf(key))?.view,

    hasChanged: (key: TurnKey): boolean => open.get(attemptIdOf(key))?.hasChanged ?? false,

    /** An attempt that is placed again keeps its view. */
    grant(
      key: TurnKey,
      checkout: CheckoutRecord,
      placed: Extract<TurnFact, { readonly type: 'turnPlaced' }>,
    ): TurnPlacement<Tools> {
      const id = attemptIdOf(key);
      const known = open.get(id);
      const { id: checkoutId, root, kind } = checkout;
      const view =
        known?.view ??
        createRevocableView({
          changed() {
            const workplace = open.get(id);
            if (!workplace || workplace.hasChanged) return;
            workplace.hasChanged = true;
            changed(key, checkoutId);
          },
          async begin({ step, paths }) {
            await executions.noteStep(key, paths);
            const endStep = await beginStep(checkoutId, step);
            const endEdit = await agentsEdits.begin(key.runId, checkout, paths ?? []);
            return async (written) => {
              if (written || !step) await endEdit(written); // a write may have been refused
              await endStep(written);
            };
          },
        });
      const mode = kind === 'live' ? 'direct' : 'candidate';
      const { branch = known?.placement.branch, baseRevisionId = known?.placement.baseRevisionId } =
        placed;
      const placement: TurnPlacement<Tools> = {
        checkoutId,
        ...(branch !== undefined && { branch }),
        ...(baseRevisionId !== undefined && { baseRevisionId }),
        mode,
        root,
        tools: workplaces.open({ key, mode, root, view, ...(branch !== undefined && { branch }) }),
        async noteChanges(paths, edits = []) {
          if (open.has(id)) await agentsEdits.told(key.runId, checkout, edits);
          await executions.noteStep(key, paths);
        },
      };
      open.set(id, { placement, view, hasChanged: known?.hasChanged ?? false });
      return placement;
    },

    leave(key: TurnKey): void {
      const workplace = open.get(attemptIdOf(key));
      open.delete(attemptIdOf(key));
      if (workplace) workplaces.leave(key, workplace.placement.tools);
    },
  };
}

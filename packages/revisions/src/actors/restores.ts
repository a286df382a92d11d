import { CodedError } from '@zorlen/core';
import { RevisionPortError } from '../contract/errors.ts';
import type { CheckoutPlace, RevisionPort } from '../contract/port.ts';
import type { RestoreEffects } from '../workflows/effects.ts';
import { createHandles } from './handles.ts';
import { placeOf } from './places.ts';
import { rowOnLine } from './rows.ts';
import { changedMeanwhile, treeFrom, type TreeWrites } from './tree-writes.ts';
import { planUndo, type UndoOptions, type UndoPlan } from './undo.ts';

interface RestorePlan {
  readonly checkoutId: string;
  readonly revisionId: string;
  /** The revision that this takes back. */
  readonly undoes?: string | undefined;
  readonly expectHead?: string | undefined;
  readonly undo?: UndoPlan | undefined;
}

export interface PendingUndos {
  /** The next revision with exactly these files takes another one back. */
  leave(checkoutId: string, undo: { readonly treeId: string; readonly undoes: string }): void;
  take(checkoutId: string, treeId: string): string | undefined;
  forget(checkoutId: string): void;
}

export function createPendingUndos(): PendingUndos {
  const pending = new Map<string, { readonly treeId: string; readonly undoes: string }>();
  return {
    leave: (checkoutId, undo) => void pending.set(checkoutId, undo),
    take(checkoutId, treeId) {
      const undo = pending.get(checkoutId);
      if (undo?.treeId !== treeId) return undefined;
      pending.delete(checkoutId);
      return undo.undoes;
    },
    forget: (checkoutId) => void pending.delete(checkoutId),
  };
}

export interface RestoreEffectsOptions extends UndoOptions {
  readonly port: UndoOptions['port'] & Pick<RevisionPort, 'listWorktrees' | 'readRevision'>;
  readonly treeWrites: TreeWrites;
  readonly pendingUndos: PendingUndos;
}

/** Returns the files of a checkout to earlier ones. The next save makes a revision of them. */
export function createRestoreEffects(options: RestoreEffectsOptions): RestoreEffects {
  const { port, treeWrites, pendingUndos } = options;
  const plans = createHandles<RestorePlan>('plan');

  return {
    async planRestore(input) {
      const { checkoutId } = input;
      const place = await placeOf(port, checkoutId);
      pendingUndos.forget(checkoutId);
      if (input.undo) {
        const undo = await planUndo(options, place, input.skip);
        const { revisionId, revisionNumber } = undo;
        const plan = { checkoutId, revisionId, undoes: revisionId, undo };
        const planId = plans.put(checkoutId, plan);
        return { planId, revisionId, ...(revisionNumber !== undefined && { revisionNumber }) };
      }

      const { target, firstParent, expectHead } = input;
      assertHead(place, expectHead);
      const asked = await port.readRevision(target);
      const revisionId = firstParent ? asked?.parents[0] : target || undefined;
      if (revisionId === undefined) {
        const message = 'There is no revision to return these files to.';
        throw new RevisionPortError('UNKNOWN_REVISION', message);
      }
      if (!(await port.readRevision(revisionId))) {
        const message = `No recorded revision to restore: ${revisionId}`;
        throw new RevisionPortError('UNKNOWN_REVISION', message);
      }
      const undoes = firstParent ? target : expectHead;
      const planId = plans.put(checkoutId, { checkoutId, revisionId, undoes, expectHead });
      const row = await rowOnLine(port, revisionId, place.branch);
      const revisionNumber = row?.revisionNumber;
      return { planId, revisionId, ...(revisionNumber !== undefined && { revisionNumber }) };
    },

    async applyRestore({ planId }, signal) {
      const { checkoutId, revisionId, undoes, expectHead, undo } = plans.take(planId);
      const { treeId } = await treeWrites.write({
        checkoutId,
        what: undo ? 'the undo' : 'the restore',
        signal,
        async build({ place, tree }) {
          assertHead(place, expectHead);
          if (undo) {
            if (undo.head !== place.baseRevisionId) throw changedMeanwhile('the undo');
            return { tree: tree.with(undo.changes) };
          }
          return { tree: await treeFrom(port, place.baseRevisionId, revisionId, tree), revisionId };
        },
      });
      if (undoes !== undefined) pendingUndos.leave(checkoutId, { treeId, undoes });
      return { revisionId, treeId };
    },
  };
}

function assertHead({ baseRevisionId }: CheckoutPlace, expected: string | undefined): void {
  if (expected === undefined || expected === baseRevisionId) return;
  const message = 'This branch has changed since that merge. Restore an earlier point instead.';
  throw new CodedError('MERGE_MOVED', message);
}

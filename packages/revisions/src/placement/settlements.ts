/*
 * Makes the row that a chat keeps of an attempt out of the announcement of its end. Conflicted and
 * released turns need nothing but the announcement, while a finalized one with a revision also has
 * its changed paths read from the port.
 */
import type { TurnSettlementRow } from '@zorlen/types';
import type { RevisionPort } from '../contract/port.ts';
import type { TurnAnnouncement } from '../workflows/facts.ts';

export interface SettlementRowOptions {
  readonly port: Pick<RevisionPort, 'readRevision' | 'diff'>;
  readonly projectId: string;
  readonly warn: (message: string, error: unknown) => void;
}

/** How an attempt ended, as its chat keeps it. */
export async function settlementRowOf(
  announcement: TurnAnnouncement,
  { port, projectId, warn }: SettlementRowOptions,
): Promise<TurnSettlementRow> {
  const { chatId, turnId, runId, attempt, checkoutId, revisionId } = announcement;
  const place = { chatId, turnId, runId, attempt, checkoutId };
  switch (announcement.type) {
    case 'turnConflicted':
      return { type: 'turn.conflicted', ...place };
    case 'turnReleased':
      return {
        type: 'turn.failed',
        ...place,
        reason: announcement.reason ?? 'The turn ended before it recorded a revision.',
        code: 'TURN_RELEASED',
        ...(revisionId !== undefined && { revisionId }),
      };
    case 'turnFinalized': {
      const { branch, runIds } = announcement;
      // A failed listing is only warned of: the catch then yields undefined, and the row still
      // says that the turn was finalized, with no changed paths and no treeId.
      const saved =
        revisionId === undefined
          ? undefined
          : await changesOf(port, revisionId).catch((error: unknown) =>
              warn('The changes of a turn could not be listed.', error),
            );
      return {
        type: 'turn.finalized',
        ...place,
        projectId,
        ...(revisionId !== undefined && { revisionId }),
        ...(branch !== undefined && { branch }),
        changedPaths: saved?.changedPaths ?? [],
        ...(saved && { treeId: saved.treeId }),
        trigger: 'turn',
        runIds: runIds.toSorted(),
      };
    }
  }
}

async function changesOf(port: SettlementRowOptions['port'], revisionId: string) {
  const revision = await port.readRevision(revisionId);
  if (!revision) return undefined;
  // Only the first parent counts, so parents a and b give the changes since a. A revision without
  // parents is compared without a from.
  const [from] = revision.parents;
  const changes = await port.diff({ ...(from !== undefined && { from }), to: revisionId });
  return { treeId: revision.treeId, changedPaths: changes.map(({ path }) => path).toSorted() };
}

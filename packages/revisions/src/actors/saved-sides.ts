// Two computers call their sides of a branch alike, so people tell them apart by where and when each was saved. The logs
// of the computers know it. Commits don't, since anybody may read them once they are published.

import type { SavedSide } from '../channel/status.ts';
import type { RevisionPort } from '../contract/port.ts';
import type { RevisionActor } from '../contract/provenance.ts';
import type { ConflictTerms } from '../merge/terms.ts';
import type { KnownEntry } from '../records/operation-log.ts';
import { headHereOrInBackup } from './backup-branches.ts';
import type { Operations } from './operations.ts';

export interface SavedSidesOptions {
  readonly port: Pick<RevisionPort, 'listRemotes' | 'readRef' | 'readRevision'>;
  readonly operations: Pick<Operations, 'allEntries'>;
  /** What this computer is called. */
  readonly computer: string;
}

/** Returns ours and theirs, or nothing where they are two branches, which have names of their own. */
export async function savedSidesOf(
  options: SavedSidesOptions,
  into: string,
  { labels, revisions }: Pick<ConflictTerms, 'labels' | 'revisions'>,
): Promise<readonly SavedSide[] | undefined> {
  const { port, operations } = options;
  if (!labels.theirs.endsWith(`/${into}`)) return undefined; // "backup/main" into "main"
  if ((await headHereOrInBackup(port, labels.theirs)) !== undefined) return undefined;
  const entries = await operations.allEntries();
  const sideOf = async (revisionId: string, isOurs: boolean) => {
    const { parents = [], provenance } = (await port.readRevision(revisionId)) ?? {};
    const entry = savingOf(revisionId, entries) ?? neighbourOf(parents[0], entries, isOurs);
    const { isOwn, computer = isOwn ? options.computer : undefined } = entry ?? {};
    const side: SavedSide = {
      ...(computer !== undefined && { computer }),
      ...(isOwn && computer === options.computer && { isHere: true }),
      savedAt: provenance?.createdAt ?? 0,
    };
    // Whoever merged last has not written it.
    return { side, person: parents.length > 1 ? undefined : personOf(provenance?.actor) };
  };
  const [ours, theirs] = await Promise.all([
    sideOf(revisions.ours, true),
    sideOf(revisions.theirs, false),
  ]);
  const areTwoPeople = ours.person && theirs.person && ours.person !== theirs.person;
  return [ours, theirs].map(({ side, person }) =>
    areTwoPeople ? { person: person!, ...side } : side,
  );
}

function personOf(actor: RevisionActor | undefined): string | undefined {
  return actor?.kind === 'agent' ? actor.onBehalfOf.name : actor?.name;
}

/** Others note the revision too, as soon as their branch moves there. */
export function savingOf(
  revisionId: string,
  entries: readonly KnownEntry[],
): KnownEntry | undefined {
  const arrivals = entries
    .filter(({ to }) => to === revisionId)
    .toSorted((one, other) => one.at - other.at);
  return arrivals.find(({ kind }) => kind !== 'move') ?? arrivals[0];
}

/**
 * The last line of a log can arrive later than its revision. Then the computer is meant that stood at the revision before,
 * if only one did.
 */
function neighbourOf(
  parent: string | undefined,
  entries: readonly KnownEntry[],
  isOurs: boolean,
): KnownEntry | undefined {
  const neighbours = entries.filter(({ to }) => to !== undefined && to === parent);
  const own = neighbours.find(({ isOwn }) => isOwn);
  if (isOurs && own) return own;
  const [first, ...others] = neighbours.filter(({ isOwn }) => !isOwn);
  return others.every(({ computer }) => computer === first?.computer) ? first : undefined;
}

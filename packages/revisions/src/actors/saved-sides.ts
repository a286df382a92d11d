// Two computers call their sides of a branch alike, so people tell them apart by where and when each was saved. The logs
// of the computers know it. Commits don't, since anybody may read them once they are published.

import type { SavedSide } from '../channel/status.ts';
import type { RevisionPort } from '../contract/port.ts';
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
  /** Whoever merged last has not written it. */
  const personOf = async (revisionId: string): Promise<string | undefined> => {
    const { actor, source } = (await port.readRevision(revisionId))?.provenance ?? {};
    if (!actor || source === 'merge') return undefined;
    return (actor.kind === 'agent' ? actor.onBehalfOf : actor).name;
  };
  const sideOf = async (revisionId: string, isOurs: boolean): Promise<SavedSide> => {
    const { parents = [], provenance } = (await port.readRevision(revisionId)) ?? {};
    const entry = savingOf(revisionId, entries) ?? neighbourOf(parents[0], entries, isOurs);
    const savedAt = provenance?.createdAt ?? 0;
    if (!entry) return { savedAt };
    const { isOwn, computer = isOwn ? options.computer : undefined } = entry;
    if (isOwn && computer === options.computer) return { computer, isHere: true, savedAt };
    return { ...(computer !== undefined && { computer }), savedAt };
  };
  const sides = [sideOf(revisions.ours, true), sideOf(revisions.theirs, false)];
  const people = await Promise.all([revisions.ours, revisions.theirs].map(personOf));
  const areTwo = people.every((name) => name !== undefined) && people[0] !== people[1];
  return Promise.all(
    sides.map(async (side, at) => ({ ...(await side), ...(areTwo && { person: people[at] }) })),
  );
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

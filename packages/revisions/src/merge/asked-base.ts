// Where a merge begins that a person asks for. Git begins with the latest revision that both sides have. But where an
// earlier merge brought that revision, and a restore took its changes back since, they would never come again.

import type { RevisionEntry, RevisionPort } from '../contract/port.ts';

type HistoryPort = Pick<RevisionPort, 'log' | 'mergeBase' | 'readRevision'>;

/**
 * Merges that bring what other devices did begin with the plain merge base: what somebody has taken out there or here stays
 * out. So it does where the branch itself had made the changes that a restore took back.
 */
export async function baseOfAskedMerge(
  port: HistoryPort,
  ours: string,
  theirs: string,
): Promise<string | undefined> {
  const base = await port.mergeBase(ours, theirs);
  if (base === undefined) return undefined;
  const here = await undoneSince(port, ours, base);
  if (here) return baseOfAskedMerge(port, here.restoredFrom, theirs);
  // Nor is our work to go because they had taken it back from their own branch.
  const there = await undoneSince(port, theirs, base);
  return there ? baseOfAskedMerge(port, ours, there.restoredFrom) : base;
}

async function undoneSince(
  port: HistoryPort,
  head: string,
  base: string,
): Promise<UndoneHistory | undefined> {
  if (head === base) return undefined;
  const points = await withReturns(port, await port.log({ heads: [head], without: [base] }));
  const isOwn = lineOf(head, byId(points)).at(-1)?.parents[0] === base;
  return isOwn ? undefined : undoneHistoryOf(points, head, base);
}

/** A revision, and the one whose files it has if it returned to them. */
export interface HistoryPoint extends Pick<RevisionEntry, 'id' | 'parents'> {
  readonly returnsTo?: string | undefined;
}

/** Whoever takes back a single change names that as well, but the files are others then. */
async function withReturns(
  port: Pick<RevisionPort, 'readRevision'>,
  entries: readonly RevisionEntry[],
): Promise<HistoryPoint[]> {
  return Promise.all(
    entries.map(async ({ id, parents, provenance, treeId }) => {
      const restoredFrom = provenance.actor && provenance.restoredFrom;
      if (restoredFrom === undefined) return { id, parents };
      const isReturn = (await port.readRevision(restoredFrom))?.treeId === treeId;
      return { id, parents, ...(isReturn && { returnsTo: restoredFrom }) };
    }),
  );
}

export interface UndoneHistory {
  readonly restoreId: string;
  readonly restoredFrom: string;
}

/**
 * The restore that took back what the base had brought, if the head's files lack that now. The points are those since the
 * base, newest first.
 */
export function undoneHistoryOf(
  points: readonly HistoryPoint[],
  head: string,
  base: string,
): UndoneHistory | undefined {
  const known = byId(points);
  /** For each revision that has the base in its history: whether its files have the changes too. */
  const fates = new Map<string, 'in' | UndoneHistory>([[base, 'in']]);
  const isIn = (id: string) => fates.get(id) === 'in';

  /** The parent whose files tell what a merge of both has of the changes. */
  const sourceOf = (own: string, other: string): string => {
    if (!fates.has(other)) return own;
    if (!fates.has(own)) return other;
    if (isIn(own) === isIn(other)) return own;
    const [ours, theirs] = [historyOf(own, known), historyOf(other, known)];
    const isCommon = ({ id }: HistoryPoint) => ours.has(id) && theirs.has(id) && fates.has(id);
    const common = points.find(isCommon)?.id ?? base;
    if (isIn(common) === isIn(own)) return other;
    // What was taken out here comes again only if a person asked for it, and never from the branch's own line.
    const isOwn = lineOf(own, known).some(({ id, parents }) => [id, parents[0]].includes(common));
    return isIn(other) && !isOwn ? other : own;
  };

  for (const { id, parents, returnsTo } of points.toReversed()) {
    const [first, ...others] = parents;
    if (first === undefined || !parents.some((parent) => fates.has(parent))) continue;
    if (returnsTo === undefined) fates.set(id, fates.get(others.reduce(sourceOf, first))!);
    else fates.set(id, fates.get(returnsTo) ?? { restoreId: id, restoredFrom: returnsTo });
  }
  const fate = fates.get(head);
  return fate === 'in' ? undefined : fate;
}

type Points = ReadonlyMap<string, HistoryPoint>;

const byId = (points: readonly HistoryPoint[]): Points =>
  new Map(points.map((point) => [point.id, point]));

function historyOf(start: string, points: Points): ReadonlySet<string> {
  const found = new Set([start]);
  for (const id of found) for (const parent of points.get(id)?.parents ?? []) found.add(parent);
  return found;
}

/** The revision and those that it was made from, as far as they are known. */
function lineOf(head: string, points: Points): HistoryPoint[] {
  const line: HistoryPoint[] = [];
  for (let point = points.get(head); point; point = points.get(point.parents[0] ?? '')) {
    line.push(point);
  }
  return line;
}

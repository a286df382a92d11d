/*
 * Turns log entries into rows, one for each entry and in the same order. rowsOf fetches tags and
 * file changes side by side, then joins them by revision id to what rowOf builds from the entry
 * alone. Facts such as numbers, versions and the setup mark are spread in only when they apply, so
 * readers have to expect missing keys. File changes are cached across calls, so a later page asks
 * the port only about ids that the cache doesn't hold.
 */
import { projectIdentityPath } from '@zorlen/project';
import { changedPathsOf, nameChanges, type ChangedPaths } from '../channel/changed-files.ts';
import type { RevisionRow, RevisionVersion, RevisionWho } from '../contract/history.ts';
import type { RevisionEntry, RevisionPort } from '../contract/port.ts';
import { attributesFileName } from '../large-objects/attributes.ts';
import { revisionCommitMessage } from '../objects/trailer.ts';
import { remember } from './numbers.ts';

type HistoryPort = Pick<RevisionPort, 'listTags' | 'firstParentChanges'>;

/** The revisions as people and agents see them, in the order of the page. */
export async function rowsOf(
  port: HistoryPort,
  page: readonly RevisionEntry[],
  numbers: ReadonlyMap<string, number> = new Map(),
): Promise<RevisionRow[]> {
  const [tags, changes] = await Promise.all([port.listTags(), changesOf(port, page)]);
  const versions = Map.groupBy(tags, ({ revisionId }) => revisionId);
  // Names are matched to ids by position, which works because a Map gives its keys and values in
  // the same order.
  const named = nameChanges([...changes.values()].map(({ changed }) => changed));
  const names = new Map([...changes.keys()].map((id, index) => [id, named[index]!]));
  return page.map((entry) => {
    const row = rowOf(entry, numbers.get(entry.id), versions.get(entry.id));
    const changed = names.get(entry.id);
    const isOwn = changes.get(entry.id)?.isOwn;
    return {
      ...row,
      ...(changed && changed.count > 0 && { changed }),
      ...(isOwn && isAmbientSave(entry) && { isSetup: true }),
    };
  });
}

function rowOf(
  entry: RevisionEntry,
  revisionNumber: number | undefined,
  versions: readonly RevisionVersion[] | undefined,
): RevisionRow {
  // Not every kind of provenance has this field, hence the check before reading it.
  const besideRuns = 'heldRunIds' in entry.provenance ? entry.provenance.heldRunIds : undefined;
  return {
    revisionId: entry.id,
    ...(revisionNumber !== undefined && { revisionNumber }),
    ...whoOf(entry),
    source: entry.provenance.source,
    createdAt: entry.provenance.createdAt,
    summary: entry.summary.edited ?? entry.summary.generated,
    conflicted: entry.conflicted,
    ...(versions && { versions: versions.map(({ name, number }) => ({ name, number })) }),
    ...(entry.parents.length === 0 ? { start: true } : { before: entry.parents[0]! }),
    ...(isSave(entry) && { isSave: true }),
    ...(besideRuns && { besideRuns }),
  };
}

/** Who made a revision, why, and what its message says of it below the title. */
export function whoOf({
  parents,
  provenance,
  summary,
  authorName,
  authorAccountId,
}: RevisionEntry): Pick<RevisionRow, 'who' | 'capture' | 'trailer'> {
  if (provenance.actor === undefined) {
    const who: RevisionWho = {
      kind: 'unrecorded',
      ...(authorName && { authorName }),
      ...(authorAccountId && { authorAccountId }),
    };
    return { who };
  }
  // The message is built anew from the entry, and what follows its first blank line becomes the
  // trailer.
  const message = revisionCommitMessage({ parents, provenance, summary });
  return {
    who: { kind: 'recorded', identity: provenance.actor },
    capture: provenance.capture,
    trailer: message.slice(message.indexOf('\n\n') + 2).trimEnd(),
  };
}

/** Whether a revision only has what somebody had edited, and no title of its own. */
export function isSave({ parents, provenance, summary }: RevisionEntry): boolean {
  // First revisions and merges fail the test for exactly one parent, and an edited summary counts
  // as a title.
  const { source, actor, capture } = provenance;
  return (
    actor !== undefined &&
    parents.length === 1 &&
    summary.edited === undefined &&
    ['user', 'merge'].includes(source) && // "merge": what was saved before one
    capture !== 'turn'
  );
}

/** Whether nobody asked for the save. */
function isAmbientSave({ parents, provenance }: RevisionEntry): boolean {
  return parents.length === 1 && ['idle', 'hidden', 'close'].includes(provenance.capture ?? '');
}

/** The files that the application itself writes into a project. */
const generatedSetupPaths: ReadonlySet<string> = new Set([
  '.gitignore',
  attributesFileName,
  projectIdentityPath,
]);

interface RevisionChanges {
  readonly changed: ChangedPaths;
  /** Nothing but the application's own files changed. */
  readonly isOwn: boolean;
}

/**
 * Shared by all ports and keyed by revision id alone, so a value must depend on nothing but the
 * revision. Reading an entry doesn't renew it: the one that was added first is dropped first.
 */
const knownChanges = new Map<string, RevisionChanges>();

async function changesOf(
  port: Pick<RevisionPort, 'firstParentChanges'>,
  page: readonly RevisionEntry[],
): Promise<Map<string, RevisionChanges>> {
  // First revisions and merges are left out, so their rows never get a list of changes or the
  // setup mark.
  const ids = page.filter(({ parents }) => parents.length === 1).map(({ id }) => id);
  // Every id gets its place now, found or not. Filling a gap later keeps that place, so the result
  // stays in page order, and an entry that the cache drops meanwhile is still in this map.
  const known = new Map(ids.map((id) => [id, knownChanges.get(id)]));
  const unknown = ids.filter((id) => !known.get(id));
  const changes = await port.firstParentChanges(unknown);
  for (const id of unknown) {
    const files = changes.get(id) ?? [];
    // The length is checked because every() is true for an empty list, and a revision without
    // changed files must not pass for setup.
    const isOwn = files.length > 0 && files.every(({ path }) => generatedSetupPaths.has(path));
    const found = { changed: changedPathsOf(files), isOwn };
    known.set(id, found);
    remember(knownChanges, id, found);
  }
  // The cast holds because the loop filled each gap, with an empty list of files where the port
  // returned none.
  return known as Map<string, RevisionChanges>;
}

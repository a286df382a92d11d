import { attributesFileName } from '../large-objects/attributes.ts';
import type { RevisionRow, RevisionVersion, RevisionWho } from '../contract/history.ts';
import type { RevisionEntry, RevisionPort } from '../contract/port.ts';
import { revisionCommitMessage } from '../objects/trailer.ts';
import { remember } from './numbers.ts';

type HistoryPort = Pick<RevisionPort, 'listTags' | 'firstParentChanges'>;

/** The revisions as people and agents see them, in the order of the page. */
export async function rowsOf(
  port: HistoryPort,
  page: readonly RevisionEntry[],
  numbers: ReadonlyMap<string, number> = new Map(),
): Promise<RevisionRow[]> {
  const [tags, setup] = await Promise.all([port.listTags(), setupEntriesOf(port, page)]);
  const versions = Map.groupBy(tags, ({ revisionId }) => revisionId);
  return page.map((entry) => {
    const row = rowOf(entry, numbers.get(entry.id), versions.get(entry.id));
    return setup.has(entry.id) && !row.start ? { ...row, isSetup: true } : row;
  });
}

function rowOf(
  entry: RevisionEntry,
  revisionNumber: number | undefined,
  versions: readonly RevisionVersion[] | undefined,
): RevisionRow {
  return {
    revisionId: entry.id,
    ...(revisionNumber !== undefined && { revisionNumber }),
    ...whoOf(entry),
    source: entry.provenance.source,
    createdAt: entry.provenance.createdAt,
    summary: entry.summary.edited ?? entry.summary.generated,
    conflicted: entry.conflicted,
    ...(versions && { versions: versions.map(({ name, number }) => ({ name, number })) }),
    ...(entry.parents.length === 0 && { start: true }),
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
  const message = revisionCommitMessage({ parents, provenance, summary });
  return {
    who: { kind: 'recorded', identity: provenance.actor },
    capture: provenance.capture,
    trailer: message.slice(message.indexOf('\n\n') + 2).trimEnd(),
  };
}

/** Saves that nobody asked for. */
const ambientCaptures: readonly string[] = ['idle', 'hidden', 'close'];

/** The files that the application itself writes into a project. */
const generatedSetupPaths: ReadonlySet<string> = new Set(['.gitignore', attributesFileName]);

const setupVerdicts = new Map<string, boolean>();

/** The ids of those revisions in which nothing but the application's own files changed. */
export async function setupEntriesOf(
  port: Pick<RevisionPort, 'firstParentChanges'>,
  page: readonly RevisionEntry[],
): Promise<Set<string>> {
  const candidates = page
    .filter(
      ({ parents, provenance }) =>
        parents.length === 1 && ambientCaptures.includes(provenance.capture ?? ''),
    )
    .map(({ id }) => id);
  const unknown = candidates.filter((id) => !setupVerdicts.has(id));
  const changes = await port.firstParentChanges(unknown);
  for (const id of unknown) {
    const paths = changes.get(id) ?? [];
    const isSetup = paths.length > 0 && paths.every((path) => generatedSetupPaths.has(path));
    remember(setupVerdicts, id, isSetup);
  }
  return new Set(candidates.filter((id) => setupVerdicts.get(id)));
}

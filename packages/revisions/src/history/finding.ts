import type {
  RevisionChange,
  RevisionEntry,
  RevisionFileChange,
  RevisionPort,
} from '../contract/port.ts';
import type { LogPage } from './numbers.ts';
import { isSave } from './rows.ts';

export interface Wanted {
  /** Words that all stand in the paths of changed files, the title, the versions or the names of people. */
  readonly search?: string | undefined;
  /** A file of the newest revision. */
  readonly path?: string | undefined;
}

type FindingPort = Pick<
  RevisionPort,
  'listTags' | 'firstParentChanges' | 'changesOfFile' | 'renames' | 'listTree'
>;

/** A revision, and what of its changes was looked for. */
export interface Finding {
  readonly entry: RevisionEntry;
  readonly changes?: readonly RevisionChange[];
}

/** Looks through the revisions, newest first. */
export async function findRevisions(
  port: FindingPort,
  page: LogPage,
  { search = '', path }: Wanted,
): Promise<Finding[]> {
  const found =
    path === undefined ? await changesOfAll(port, page) : await changesOfFile(port, page, path);
  const words = search.toLowerCase().split(/\s+/).filter(Boolean);
  if (words.length === 0) return found;

  const versions = Map.groupBy(await port.listTags(), ({ revisionId }) => revisionId);
  return found.flatMap((finding) => {
    const { entry } = finding;
    const tags = (versions.get(entry.id) ?? []).map(({ number, name }) => `v${number} ${name}`);
    const text = [titleOf(entry), ...peopleOf(entry), ...tags].join('\n').toLowerCase();
    const isInPath = ({ path: changed }: RevisionChange, word: string) =>
      changed.toLowerCase().includes(word);
    const isFound = words.every(
      (word) => text.includes(word) || finding.changes.some((change) => isInPath(change, word)),
    );
    if (!isFound) return [];
    // The files that were looked for are named before the others.
    const isMeant = (change: RevisionChange) => words.some((word) => isInPath(change, word));
    const sorted = finding.changes.toSorted((one, other) => +isMeant(other) - +isMeant(one));
    return { entry, changes: sorted };
  });
}

async function changesOfAll(port: FindingPort, page: LogPage) {
  const changes = new Map(await port.firstParentChanges([...page.keys()]));
  for (const { id, parents } of page.values()) {
    if (parents.length === 0) changes.set(id, await startOf(port, id));
  }
  return Array.from(page.values(), (entry) => ({ entry, changes: changes.get(entry.id) ?? [] }));
}

/** A history begins with all files of its first revision. */
async function startOf(port: FindingPort, id: string): Promise<RevisionChange[]> {
  return (await port.listTree(id)).map(({ path }) => ({ path, kind: 'added' }));
}

/** Saves are found by their files. Older ones are titled by their occasions, which nobody sees. */
function titleOf(entry: RevisionEntry): string {
  const { edited, generated } = entry.summary;
  return isSave(entry) ? '' : (edited ?? generated);
}

function peopleOf({ provenance: { actor }, authorName = '' }: RevisionEntry): readonly string[] {
  if (!actor) return [authorName];
  return actor.kind === 'agent' ? [actor.id, actor.onBehalfOf.name] : [actor.name];
}

/**
 * The revisions that changed a file, also under the names that it had before. A merge is among them where the file differs from
 * the entry below it: whoever takes back a slip after the merge would otherwise lose what one side had changed.
 */
async function changesOfFile(port: FindingPort, page: LogPage, path: string) {
  const found: { readonly entry: RevisionEntry; readonly change: RevisionFileChange }[] = [];
  const ids = [...page.keys()];
  let changes = await port.changesOfFile(ids, path);
  for (const [index, entry] of [...page.values()].entries()) {
    const change = entry.conflicted ? undefined : changes.get(entry.id); // the branch never had those
    const [parent] = entry.parents;
    // Where a clone was cut short, all files would count as new.
    if (!change || (parent !== undefined && !page.has(parent))) continue;
    found.push({ entry, change });
    if (change.kind !== 'added' || parent === undefined || isMerge(entry)) continue;
    const renames = await port.renames({ from: parent, to: entry.id });
    const former = renames.find(({ to }) => to === change.path)?.from;
    if (former !== undefined) changes = await port.changesOfFile(ids.slice(index + 1), former);
  }
  return found
    .filter(
      ({ entry, change }, index) =>
        !isMerge(entry) ||
        (change.kind !== 'deleted' && change.oid !== found[index + 1]?.change.oid),
    )
    .map(({ entry, change: { path: name, kind } }) => ({
      entry,
      changes: [{ path: name, kind }],
    }));
}

function isMerge({ parents }: RevisionEntry): boolean {
  return parents.length > 1;
}

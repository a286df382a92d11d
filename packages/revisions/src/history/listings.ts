import type { GraphRow, RevisionGraph, RevisionRow } from '../contract/history.ts';
import type { NamedHead, RevisionEntry, RevisionPort } from '../contract/port.ts';
import { isReservedBranchName, trunk } from './branches.ts';
import { changedPathsOf, nameChanges } from '../channel/changed-files.ts';
import { findRevisions, type Wanted } from './finding.ts';
import { firstParentChain, knownNumberOf, numbersOn, pageOf, type LogPage } from './numbers.ts';
import { rowsOf } from './rows.ts';

export interface HistoryOptions extends Wanted {
  /** Absent: the branch of the project folder, unless `from` names a revision to begin at. */
  readonly branch?: string | undefined;
  readonly from?: string | undefined;
  readonly limit?: number | undefined;
  /** How many of the newest to leave out. */
  readonly skip?: number | undefined;
}

type HistoryPort = Pick<
  RevisionPort,
  'readHead' | 'readRef' | 'log' | 'listTags' | 'firstParentChanges'
>;
type FindingPort = HistoryPort & Pick<RevisionPort, 'changesOfFile' | 'renames' | 'listTree'>;

/** One branch's history, with the numbers of its revisions. */
export async function readHistory(
  port: HistoryPort,
  options: HistoryOptions = {},
): Promise<RevisionRow[]> {
  const { head, entries } = await readGraph(port, options);
  if (head === undefined) return [];
  const numbers = await numbersOn(port, head, entries);
  return rowsOf(port, pieceOf([...entries.values()], options), numbers);
}

/** The revisions of a branch that have to do with some words or with one file. */
export async function searchHistory(
  port: FindingPort,
  options: HistoryOptions,
): Promise<RevisionRow[]> {
  const { head, entries } = await readGraph(port, { ...options, limit: undefined });
  if (head === undefined) return [];
  const found = pieceOf(await findRevisions(port, entries, options), options);
  const numbers = await numbersOn(port, head, entries);
  const page = found.map(({ entry }) => entry);
  const rows = await rowsOf(port, page, numbers);
  const names = nameChanges(found.map(({ changes = [] }) => changedPathsOf(changes)));
  return rows.map((row, index) => {
    const { changes = [] } = found[index]!;
    if (changes.length === 0) return row;
    const pathThen = options.path !== undefined && { path: changes[0]!.path };
    return { ...row, changed: names[index]!, ...pathThen };
  });
}

function pieceOf<Item>(
  items: readonly Item[],
  { skip = 0, limit = Infinity }: HistoryOptions,
): readonly Item[] {
  return items.slice(skip, skip + limit);
}

/** Ports whose history was read whole, so that the numbers on its lines are known. */
const readWhole = new WeakSet<object>();

/** Reads revisions, at times more than the limit: the first time, all are read to number them. */
async function readGraph(
  port: HistoryPort,
  { branch, from, limit, skip = 0 }: HistoryOptions,
): Promise<{ readonly head: string | undefined; readonly entries: LogPage }> {
  const head = from ?? (await headOf(port, branch));
  if (head === undefined) return { head, entries: new Map() };
  const canStop = readWhole.has(port) || knownNumberOf(head) !== undefined;
  const bound = canStop && limit !== undefined ? { limit: skip + limit } : {};
  const entries = pageOf(await port.log({ heads: [head], ...bound }));
  readWhole.add(port);
  return { head, entries };
}

async function headOf(port: HistoryPort, branch?: string): Promise<string | undefined> {
  return branch === undefined ? (await port.readHead())?.head : port.readRef(branch);
}

/** The revisions of several branches, each with the line that it is drawn on. */
export async function readRevisionGraph(
  port: Pick<RevisionPort, 'listRefs' | 'log' | 'listTags' | 'firstParentChanges'>,
  options: { readonly limit?: number; readonly branches?: readonly string[] } = {},
): Promise<RevisionGraph> {
  const limit = options.limit === undefined ? undefined : Math.max(0, options.limit);
  const branches = shownBranches(await port.listRefs(), options.branches);
  if (branches.length === 0 || limit === 0) return Object.freeze({ branches, rows: [] });
  const heads = [...new Set(branches.map(({ head }) => head))];
  const entries = await port.log(limit === undefined ? { heads } : { heads, limit });
  const lines = linesOf(branches, entries);
  const names = new Set(branches.map(({ name }) => name));
  const rows = (await rowsOf(port, entries)).map((row): GraphRow => {
    const line = lines.get(row.revisionId)!;
    return names.has(line) ? { ...row, line, branch: line } : { ...row, line };
  });
  return Object.freeze({ branches, rows });
}

function shownBranches(refs: readonly NamedHead[], wanted?: readonly string[]): NamedHead[] {
  const branches = refs.filter(({ name }) => !isReservedBranchName(name));
  if (wanted) {
    return [...new Set(wanted)].flatMap((name) => branches.find((one) => one.name === name) ?? []);
  }
  return branches.toSorted(
    (one, other) => Number(other.name === trunk) - Number(one.name === trunk),
  );
}

/**
 * Which line each revision belongs to. The branches take theirs first. What was merged and lost its branch makes lines of
 * its own, named by their newest revisions.
 */
function linesOf(
  branches: readonly NamedHead[],
  entries: readonly RevisionEntry[],
): Map<string, string> {
  const page = pageOf(entries);
  const lines = new Map<string, string>();
  const claim = (head: string, line: string) => {
    for (const id of firstParentChain(page, head)) {
      if (lines.has(id)) return;
      lines.set(id, line);
    }
  };
  for (const { name, head } of branches) claim(head, name);
  for (const { id, parents } of entries) {
    claim(id, id);
    for (const merged of parents.slice(1)) claim(merged, merged);
  }
  return lines;
}

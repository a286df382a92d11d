import { changedFilesOf, wordsOfFiles } from '../channel/changed-files.ts';
import type { RevisionRow } from '../contract/history.ts';
import type { NewRevision } from '../contract/port.ts';
import type { CutOfTurn } from '../workflows/facts.ts';

const autosaveTitle = 'Saved before the agent’s changes';
const agentChangeTitle = 'Agent’s changes';

/** A longer request is cut. In characters. */
const requestTitleLength = 72;

export interface TitledCut {
  readonly turn?: CutOfTurn | undefined;
  readonly restoredFrom?: string | undefined;
  /** The revision that this one takes back. */
  readonly undoes?: string | undefined;
  /** The only files that came back from there. */
  readonly paths?: readonly string[] | undefined;
}

type FindRow = (revisionId: string) => Promise<RevisionRow | undefined>;

/** What a revision is called until a person gives it a title. That of a save names the files. */
export async function summaryOf(cut: TitledCut, rowOf: FindRow): Promise<NewRevision['summary']> {
  const { turn, restoredFrom, undoes } = cut;
  if (turn || restoredFrom !== undefined || undoes !== undefined) {
    return { generated: await titleOf(cut, rowOf) };
  }
  return (changes) => ({
    generated: wordsOfFiles(changedFilesOf(changes)) || 'Saved changes',
  });
}

async function titleOf(
  { turn, restoredFrom = '', undoes, paths }: TitledCut,
  rowOf: FindRow,
): Promise<string> {
  if (turn?.turnCut === 'base') return autosaveTitle;
  if (paths)
    return `Brought back ${wordsOfFiles(changedFilesOf(paths.map((path) => ({ path, kind: 'added' }))))}`;
  if (turn) return requestTitleOf(turn.request) ?? agentChangeTitle;
  if (undoes !== undefined) {
    const undone = await rowOf(undoes);
    if (undone?.source === 'restore') return 'Undid the restore';
    const files = undone?.changed && `the change to ${wordsOfFiles(undone.changed)}`;
    return `Undid ${referenceOf(undone) ?? files ?? 'an earlier change'}`;
  }
  return `Restored ${referenceOf(await rowOf(restoredFrom)) ?? 'an earlier point'}`;
}

/** How people speak of a revision, if there is a way. */
export function referenceOf(row: RevisionRow | undefined): string | undefined {
  if (!row) return undefined;
  const [version] = row.versions ?? [];
  if (version) return `V${version.number}`;
  if (row.start) return 'V1';
  const { summary } = row;
  const isGenerated = row.isSave || [autosaveTitle, agentChangeTitle, ''].includes(summary);
  return isGenerated ? undefined : `“${summary}”`;
}

/** The first line of what the person asked for, cut between words where it is too long. */
export function requestTitleOf(request = ''): string | undefined {
  const line = request
    .split(/\r?\n/)
    .map((text) => text.replaceAll(/\s+/g, ' ').trim())
    .find(Boolean);
  if (line === undefined) return undefined;
  const characters = Array.from(line);
  if (characters.length <= requestTitleLength) return line;
  const kept = characters.slice(0, requestTitleLength - 1);
  const space = kept.lastIndexOf(' ');
  const end = space > requestTitleLength / 2 ? space : kept.length;
  return `${kept.slice(0, end).join('').trimEnd()}…`;
}

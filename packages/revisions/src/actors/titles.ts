import type { RevisionRow } from '../contract/history.ts';
import type { CutTrigger } from '../contract/provenance.ts';
import type { CutOfTurn } from '../workflows/facts.ts';

const autosaveTitle = 'Saved before the agent’s changes';
const agentChangeTitle = 'Agent’s changes';
const saveTitleStart = 'Saved changes (';

/** A longer request is cut. In characters. */
const requestTitleLength = 72;

export interface TitledCut {
  readonly trigger: CutTrigger;
  readonly turn?: CutOfTurn | undefined;
  readonly restoredFrom?: string | undefined;
  /** The revision that this one takes back. */
  readonly undoes?: string | undefined;
}

/** What a revision is called until a person gives it a title. */
export async function titleOf(
  { trigger, turn, restoredFrom, undoes }: TitledCut,
  rowOf: (revisionId: string) => Promise<RevisionRow | undefined>,
): Promise<string> {
  if (turn?.turnCut === 'base') return autosaveTitle;
  if (turn) return requestTitleOf(turn.request) ?? agentChangeTitle;
  if (undoes !== undefined) {
    const undone = await rowOf(undoes);
    if (undone?.source === 'restore') return 'Undid the restore';
    return `Undid ${referenceOf(undone) ?? 'an earlier change'}`;
  }
  if (restoredFrom === undefined) return `${saveTitleStart}${trigger})`;
  return `Restored ${referenceOf(await rowOf(restoredFrom)) ?? 'an earlier point'}`;
}

/** How people speak of a revision, if there is a way. */
export function referenceOf(row: RevisionRow | undefined): string | undefined {
  if (!row) return undefined;
  const [version] = row.versions ?? [];
  if (version) return `V${version.number}`;
  if (row.start) return 'V1';
  const { summary } = row;
  const isGenerated =
    summary.startsWith(saveTitleStart) || [autosaveTitle, agentChangeTitle, ''].includes(summary);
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

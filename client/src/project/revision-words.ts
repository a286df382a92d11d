import { modelOfRecord, viewOfRecord, wordsOfFiles } from '@zorlen/revisions/channel';
import type { RevisionRow } from '@zorlen/revisions/channel';

const times = new Intl.DateTimeFormat(undefined, { timeStyle: 'short' });
const dates = new Intl.DateTimeFormat(undefined, { dateStyle: 'medium', timeStyle: 'short' });

export const timeOf = (at: number): string => times.format(at);

/** The time, with its day unless that is today. */
export function whenOf(at: number): string {
  const isToday = new Date(at).toDateString() === new Date().toDateString();
  return (isToday ? times : dates).format(at);
}

/** What a revision is called: the files that it saves, or the title that it has. */
export function titleOf({ isSave, changed, summary }: RevisionRow): string {
  if (!isSave) return summary;
  return changed ? wordsOfFiles(changed) : 'Saved changes';
}

/** The path, but for the records that people never see. */
export function nameOfFile(path: string): string {
  const model = modelOfRecord(path);
  if (model !== undefined) return `Values of ${model}`;
  return viewOfRecord(path)?.replace('view', 'View') ?? path;
}

/** Such as "foot, 9:41". */
export function changeWordsOf(row: RevisionRow): string {
  const title = titleOf(row).replace(/(?<!\.)\.$/, ''); // that of an agent's turn is what the person wrote
  return `${title}, ${whenOf(row.createdAt)}`;
}

/** Which agents may have changed something of it, besides whoever saved it. */
export function agentsBeside({ besideChats = [] }: RevisionRow): string[] {
  return besideChats.map((title) =>
    title ? `while an agent worked in “${title}”` : 'while an agent worked',
  );
}

export function authorOf({ who }: RevisionRow): string {
  if (who.kind === 'unrecorded') return who.authorName ?? 'Somebody';
  const { identity } = who;
  return identity.kind === 'agent'
    ? `${identity.id} for ${identity.onBehalfOf.name}`
    : identity.name;
}

import type { RevisionRow } from '@zorlen/revisions/channel';

/** Revisions that are one row of the history: one of them, or saves of the same files in a row. */
export type RevisionGroup = readonly [RevisionRow, ...RevisionRow[]];

export interface HistoryDay {
  /** When its latest revision was made, in milliseconds since 1970. */
  readonly at: number;
  readonly groups: readonly RevisionGroup[];
}

/** The history as it is read: by days, and what belongs together as one row. */
export function daysOf(rows: readonly RevisionRow[]): HistoryDay[] {
  const days: { readonly at: number; readonly groups: [RevisionRow, ...RevisionRow[]][] }[] = [];
  for (const row of rows) {
    const day = days.at(-1);
    if (!day || dateOf(day.at) !== dateOf(row.createdAt)) {
      days.push({ at: row.createdAt, groups: [[row]] });
      continue;
    }
    const group = day.groups.at(-1)!;
    if (areAlike(group[0], row)) group.push(row);
    else day.groups.push([row]);
  }
  return days;
}

function dateOf(at: number): string {
  return new Date(at).toDateString();
}

/** Whether both only save the same files, by the same person. */
function areAlike(one: RevisionRow, other: RevisionRow): boolean {
  const isPlain = ({ isSave, versions = [], changed }: RevisionRow) =>
    isSave && versions.length === 0 && changed?.count === changed?.names.length;
  const subjectOf = ({ changed, who }: RevisionRow) => JSON.stringify([changed?.names, who]);
  return Boolean(isPlain(one) && isPlain(other)) && subjectOf(one) === subjectOf(other);
}

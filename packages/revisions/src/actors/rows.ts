import type { RevisionRow } from '../contract/history.ts';
import type { RevisionPort } from '../contract/port.ts';
import { readHistory } from '../history/listings.ts';

/** How far back people mostly look. */
const firstPage = 200;

export type RowPort = Pick<
  RevisionPort,
  'readHead' | 'readRef' | 'log' | 'listTags' | 'firstParentChanges'
>;

/** The revision as the history of the branch shows it. Without a branch, that of the project folder. */
export async function rowOnLine(
  port: RowPort,
  revisionId: string,
  branch?: string,
): Promise<RevisionRow | undefined> {
  const isIt = (row: RevisionRow) => row.revisionId === revisionId;
  const page = await readHistory(port, { branch, limit: firstPage });
  const found = page.find(isIt);
  return found || page.length < firstPage
    ? found
    : (await readHistory(port, { branch })).find(isIt);
}

import type { FileChange } from '../contract/history.ts';
import type { RevisionPort } from '../contract/port.ts';
import { isFile, isKept, isLink, type RevisionFile, type TreeItem } from '../contract/tree.ts';
import { compareRevisionFile } from '../merge/compare.ts';

/** How what is at the path differs between two revisions. Without the older one, it is new. */
export async function readFileChange(
  port: Pick<RevisionPort, 'readTree'>,
  { from, to }: { readonly from: string | undefined; readonly to: string },
  path: string,
): Promise<FileChange> {
  const itemAt = async (revisionId: string | undefined) => {
    if (revisionId === undefined) return undefined;
    const tree = await port.readTree(revisionId, { paths: [path], largeObjects: 'local' });
    return tree?.item(path);
  };
  const [before, after] = await Promise.all([from, to].map(itemAt));
  const kind = before ? (after ? 'modified' : 'deleted') : 'added';
  if (isKept(before) || isKept(after)) return { path, kind }; // a submodule has no content here
  const compared = compareRevisionFile({ original: shownAs(before), modified: shownAs(after) });
  const isText = compared.kind === 'text';
  return {
    path,
    kind,
    ...(isText && before && { original: compared.original }),
    ...(isText && after && { modified: compared.modified }),
    ...(compared.notices.length > 0 && { notices: compared.notices }),
  };
}

/** Of a link, people see where it leads. */
function shownAs(item: TreeItem | undefined): RevisionFile | undefined {
  if (isLink(item)) return { content: item.content, mode: '100644' };
  return isFile(item) ? item : undefined;
}

import { computed } from '@preact/signals';
import { createSerialQueue, type Unsubscribe } from '@zorlen/core';
import type { NodeFsProviderClient } from '@zorlen/filesystem/client';
import { findFormerPath, parameterEntryPath } from '@zorlen/parameters';
import type { RevisionRow } from '@zorlen/revisions/channel';
import type { ProjectHistory } from '../project/project-history.ts';
import type { Project } from '../project/project.ts';
import { beginningOf } from './beginnings.ts';

type Files = Pick<NodeFsProviderClient, 'exists' | 'readdirEntries' | 'readFile'>;
type History = Pick<ProjectHistory, 'ask' | 'status'>;

/**
 * Tells where a model's file was before it was moved or renamed, as long as values that were set for it are still there. Only
 * the history knows that two files are one: of two models "main.scad" in two folders, one may just have been deleted.
 */
export function followFormerPath(
  path: string,
  project: { readonly files: Promise<Files>; readonly follow: Project['follow'] },
  history: History,
  tell: (former: string | undefined) => void,
): Unsubscribe {
  let names: readonly string[] = []; // none until the file is saved
  const find = async () =>
    findFormerPath(await project.files, path, async () => {
      if (names.length === 0) names = await namesOf(path, history);
      return names;
    });
  const inOrder = createSerialQueue();
  // Without a history, or a folder of values, there is nothing to tell.
  const look = () => inOrder(() => find().then(tell, () => tell(undefined)));
  const head = computed(() => history.status.value?.headRevisionId);
  const leaveHead = head.subscribe((revisionId) => void (revisionId !== undefined && look()));
  const leaveRecord = project.follow(parameterEntryPath(path), look);
  return () => {
    leaveHead();
    leaveRecord();
  };
}

/** The paths that a file had, the latest first. There are none until it is saved. */
async function namesOf(path: string, history: History): Promise<string[]> {
  const rows = await history.ask({ type: 'history', path });
  const names = rows.length > 0 ? [path] : [];
  for (const [index, row] of rows.entries()) {
    if (row.path === undefined || row.path === names.at(-1)) continue;
    // New models resemble each other, so the history takes one for another that was deleted just before.
    const areNew = await Promise.all([rows[index - 1]!, row].map((one) => isNew(one, history)));
    if (areNew.includes(true)) break;
    names.push(row.path);
  }
  return names;
}

/** Whether the file was still as "New file …" begins it. */
async function isNew({ revisionId, path = '' }: RevisionRow, history: History): Promise<boolean> {
  const [file] = await history.ask({ type: 'files', revisionId, paths: [path] });
  return file?.text === beginningOf(path);
}

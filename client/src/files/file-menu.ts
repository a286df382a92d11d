import { parentPathOf } from '@zorlen/core';
import type { ContextMenuItem } from '../menu/context-menu.tsx';
import { isModelName } from '../model/model-names.ts';
import { showNotice } from '../notice/state.ts';
import { hasQuickLook, quickLook } from '../quick-look.ts';
import { reasonOf } from '../reason-of.ts';
import type { FileRow } from '../workspace/files-state.ts';
import type { Workspace } from '../workspace/workspace.ts';
import { createEntry, deleteEntry, renameEntry } from './file-actions.ts';

/** What can be done with a file or a folder, or with the project's folder. */
export function menuOfFile(workspace: Workspace, row?: FileRow): ContextMenuItem[] {
  const folder = row?.kind === 'file' ? parentPathOf(row.path) : row?.path;
  const ofFolder = [
    { title: 'New file …', run: () => createEntry(workspace, 'file', folder) },
    { title: 'New folder …', run: () => createEntry(workspace, 'folder', folder) },
  ];
  if (!row || row.kind === 'problem') return ofFolder;
  const openBeside = {
    title: 'Open in another view',
    run: () => workspace.openModelBeside(row.path),
  };
  return [
    ...(row.kind === 'file' && isModelName(row.path) ? [openBeside] : []),
    ...(row.kind === 'file' && hasQuickLook()
      ? [{ title: 'Quick Look', run: () => preview(workspace, row) }]
      : []),
    ...ofFolder,
    ...(row.kind === 'file'
      ? [{ title: 'History', run: () => showHistoryOf(workspace, row.path) }]
      : []),
    { title: 'Rename or move …', run: () => renameEntry(workspace, row) },
    { title: 'Delete …', run: () => deleteEntry(workspace, row) },
  ];
}

function preview({ project }: Workspace, { path, name }: FileRow): void {
  quickLook({ path: `${project.root}/${path}` }).catch((error: unknown) =>
    showNotice(`“${name}” can’t be shown. ${reasonOf(error)}`),
  );
}

function showHistoryOf(workspace: Workspace, path: string): void {
  workspace.openPanel('history');
  const { history } = workspace;
  history.list.want({ path }).catch((error: unknown) => history.tellUnread(error));
}

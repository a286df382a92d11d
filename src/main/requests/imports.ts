import type { Shell, ShellWindow } from '@zorlen/desktop-shell';
import {
  chooseImportChannel,
  openedFilesChannel,
  releaseImportsChannel,
} from '@zorlen/page-channels';
import type { ImportGrants } from '../admission/import-grants.ts';
import type { OpenFileQueue } from '../admission/open-files.ts';

export interface ImportRequestOptions {
  readonly shell: Pick<Shell, 'dialogs' | 'handle'>;
  readonly importGrants: ImportGrants;
  readonly openFiles: OpenFileQueue;
}

/** Grants pages what a person chose to import. A page holds its grants until it is closed. */
export function answerImportRequests({
  shell,
  importGrants,
  openFiles,
}: ImportRequestOptions): void {
  const owners = new WeakSet<ShellWindow>();
  const ownerOf = (page: ShellWindow): string => {
    const owner = String(page.id);
    if (!owners.has(page)) page.once('closed', () => importGrants.releaseOwner(owner));
    owners.add(page);
    return owner;
  };

  shell.handle(openedFilesChannel, (page) => openFiles.consume(ownerOf(page)));
  shell.handle(chooseImportChannel, async (page, wanted) => {
    const kind = wanted === 'file' ? 'file' : 'directory';
    const path = await shell.dialogs[kind === 'file' ? 'file' : 'folder']({});
    return path === undefined ? undefined : importGrants.mint(path, kind, ownerOf(page));
  });
  shell.handle(releaseImportsChannel, (page, grants) => {
    if (Array.isArray(grants)) importGrants.release(grants, ownerOf(page));
  });
}

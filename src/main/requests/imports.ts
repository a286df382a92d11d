/*
 * Turns files that were opened with the application, and paths picked in a dialog, into import
 * grants owned by the asking page. For opened files it also settles which project they belong to,
 * and admits that root if need be. Grants are tied to the page's id as text, and closing the page
 * releases them.
 */
import { dirname } from 'node:path';
import type { Shell, ShellWindow } from '@zorlen/desktop-shell';
import {
  chooseImportChannel,
  openedFilesChannel,
  releaseImportsChannel,
  type OpenedFiles,
} from '@zorlen/page-channels';
import type { ImportGrants } from '../admission/import-grants.ts';
import type { OpenFileQueue } from '../admission/open-files.ts';
import { placeOfOpened } from '../admission/opened-place.ts';
import type { ProjectRootRegistry } from '../admission/roots.ts';

export interface ImportRequestOptions {
  readonly shell: Pick<Shell, 'dialogs' | 'handle'>;
  readonly importGrants: ImportGrants;
  readonly openFiles: OpenFileQueue;
  readonly registry: Pick<ProjectRootRegistry, 'admit' | 'isTrusted' | 'roots'>;
  /** Other projects are made beside it. */
  readonly homeRoot: string;
  /** Tells the services host which roots are trusted now. */
  publishRoots(): void;
}

/** Grants pages what a person chose to import. A page holds its grants until it is closed. */
export function answerImportRequests({
  shell,
  importGrants,
  openFiles,
  registry,
  homeRoot,
  publishRoots,
}: ImportRequestOptions): void {
  const owners = new WeakSet<ShellWindow>();
  const ownerOf = (page: ShellWindow): string => {
    const owner = String(page.id);
    // One listener for each window, however many requests it makes. The set is weak, so it keeps
    // no closed window in memory.
    if (!owners.has(page)) page.once('closed', () => importGrants.releaseOwner(owner));
    owners.add(page);
    return owner;
  };

  shell.handle(openedFilesChannel, async (page, lastRoot): Promise<OpenedFiles | undefined> => {
    const files = await openFiles.consume(ownerOf(page));
    if (files.length === 0) return undefined;
    const granted = new Map(importGrants.list().map(({ grant, path }) => [grant, path]));
    // The last root comes from the page and may be anything, so it counts only if it is text and
    // trusted. It goes ahead of the home root.
    const place = await placeOfOpened(
      files.map(({ grant }) => granted.get(grant)!),
      {
        projects: [lastRoot, homeRoot].filter(
          (root) => typeof root === 'string' && registry.isTrusted(root),
        ) as string[],
        parent: dirname(homeRoot),
        isProject: (folder) => registry.roots().includes(folder),
      },
    );
    // Without an entry, the root is admitted and published before the page hears of it, so that it
    // is trusted by the time the page uses it.
    if (place.entry === undefined) {
      registry.admit(place.root);
      publishRoots();
    }
    return { ...place, files };
  });
  shell.handle(chooseImportChannel, async (page, wanted) => {
    // Anything but 'file' means a folder, also a missing payload.
    const kind = wanted === 'file' ? 'file' : 'directory';
    const path = await shell.dialogs[kind === 'file' ? 'file' : 'folder']({});
    return path === undefined ? undefined : importGrants.mint(path, kind, ownerOf(page));
  });
  shell.handle(releaseImportsChannel, (page, grants) => {
    // A payload that isn't a list is ignored. The owner goes along with the grants, to tell whose
    // they are.
    if (Array.isArray(grants)) importGrants.release(grants, ownerOf(page));
  });
}

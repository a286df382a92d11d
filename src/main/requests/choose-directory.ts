/*
 * Answers a page's request for a folder: it works out where the dialog starts, takes the pick,
 * refuses one that overlaps the application's own data, and otherwise admits it as a project root.
 * An admitted root is published to the services host and then announced to all pages. The last
 * pick is remembered for each dialog id as long as the process runs.
 */
import { statSync } from 'node:fs';
import { dirname, isAbsolute } from 'node:path';
import { isPlainRecord } from '@zorlen/core';
import type { Shell, ShellWindow } from '@zorlen/desktop-shell';
import type { DiagnosticsLog } from '@zorlen/diagnostics-log';
import { liesWithin, realPathOf } from '@zorlen/filesystem/location';
import { chooseDirectoryChannel, directoryGrantsChannel } from '@zorlen/page-channels';
import type { ImportGrants } from '../admission/import-grants.ts';
import type { ProjectRootRegistry } from '../admission/roots.ts';

export interface ChooseDirectoryOptions {
  readonly shell: Pick<Shell, 'dialogs' | 'handle'>;
  readonly log: Pick<DiagnosticsLog, 'log'>;
  readonly registry: Pick<ProjectRootRegistry, 'admit'>;
  /** The application's own data, which no project may hold. */
  readonly authorityDirectory: string;
  /** Answers in place of the person. */
  readonly seededPick?: string;
  readonly importGrants?: Pick<ImportGrants, 'list'>;
  /** Tells the services host which roots are trusted now. */
  publishRoots(): void;
  /** All pages of the application. */
  pages(): readonly ShellWindow[];
}

/** Lets a person choose a folder to work in, which is trusted from then on. */
export function answerDirectoryRequests(options: ChooseDirectoryOptions): void {
  const { shell, log, registry, authorityDirectory, seededPick, publishRoots, pages } = options;
  const lastDirectoryById = new Map<unknown, string>();
  // Finds the folder around an earlier import. The grant has to belong to the asking page, so a
  // page learns nothing from the grant of another; the owner is the page's id as text, as import
  // requests write it.
  const folderOfImport = (wanted: unknown, page: ShellWindow) => {
    const found = options.importGrants
      ?.list()
      .find(({ grant, owner }) => grant === wanted && owner === String(page.id));
    return found && nearestExistingDirectory(dirname(found.path));
  };

  shell.handle(chooseDirectoryChannel, async (page, payload) => {
    const { id, defaultPath, besideImport, isOnlyNamed } = isPlainRecord(payload) ? payload : {};
    // The first that yields a folder wins: the import's, then the one the page names, then the
    // last pick under this id. With none of them, the dialog gets no starting folder.
    const startIn =
      folderOfImport(besideImport, page) ??
      nearestExistingDirectory(defaultPath) ??
      lastDirectoryById.get(id);
    const directory = seededPick ?? (await shell.dialogs.folder(startIn ? { startIn } : {}));
    if (directory === undefined) return undefined;
    // Remembered before the checks below, so even a refused folder is where the next dialog with
    // this id may start.
    if (typeof id === 'string') lastDirectoryById.set(id, directory);
    if (overlapsDirectory(directory, authorityDirectory)) {
      log.log('warn', 'dialog.directory-refused', { reason: 'authority-overlap' });
      await shell.dialogs.message({ ...refusal, window: page });
      return undefined;
    }
    // The page wants just the path. It has passed the overlap check, but it isn't admitted and
    // nobody is told.
    if (isOnlyNamed === true) return directory;
    // Admission comes first, since publishing and the news to pages are about the roots as they
    // are afterwards.
    registry.admit(directory);
    publishRoots();
    for (const other of pages()) tellOfGrant(other);
    const seeded = seededPick !== undefined;
    log.log('info', 'dialog.directory-admitted', { directory, seeded });
    return directory;
  });
}

const refusal = {
  type: 'warning',
  message: 'Qiv can’t use this folder',
  detail:
    "This folder contains Qiv's own data, or is inside it. Choose a folder that holds only your projects, such as a folder inside Documents.",
  buttons: ['OK'],
} as const;

/** The folder that a page names, or the one above it that is there. */
function nearestExistingDirectory(path: unknown): string | undefined {
  if (typeof path !== 'string' || !isAbsolute(path) || path.includes('\0')) return undefined;
  if (isDirectory(path)) return path;
  const parent = dirname(path);
  // Climbs until a folder exists: with only /a there, /a/b/c leads to /a/b and then to /a. The top
  // is its own parent, which ends the climb.
  return parent === path ? undefined : nearestExistingDirectory(parent); // a drive may be away
}

function isDirectory(path: string): boolean {
  try {
    return statSync(path).isDirectory();
  } catch {
    return false;
  }
}

/**
 * Asks both ways, because either nesting is refused: with the data in /x/data, both /x and
 * /x/data/sub overlap it.
 */
function overlapsDirectory(one: string, other: string): boolean {
  const [a, b] = [realPathOf(one), realPathOf(other)];
  return liesWithin(a, b) || liesWithin(b, a);
}

function tellOfGrant(page: ShellWindow): void {
  // Caught for each page, so that one failed post doesn't keep the news from the pages after it or
  // fail the request.
  try {
    page.post(directoryGrantsChannel, undefined);
  } catch {
    // The window is gone.
  }
}

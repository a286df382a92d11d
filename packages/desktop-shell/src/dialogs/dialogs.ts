/*
 * Answers each dialog by one of two ways. Message boxes go straight to a page; paths are asked of
 * the system's own commands first, and of a page only when none of these gave output. A place
 * chosen in a page is checked here, and the person is asked again until it can be used or they
 * give up. While such a question is open, pages may list folders.
 */
import { existsSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, resolve } from 'node:path';
import type { Dialogs, MessageBox, OpenDialog, SaveDialog, ShellWindow } from '../contract.ts';
import type { PageChannels } from '../pages/page-channels.ts';
import type { BoxContent, ChosenPath, PathQuestion } from '../pages/protocol.ts';
import { outputOf } from '../system/commands.ts';
import type { Command } from '../system/commands.ts';
import { platform } from '../system/platform.ts';
import { folderAt, listFolder } from './list-folder.ts';

/**
 * Asks the bridge of a page: the given one, else any that lives, else one in a window of its own.
 * Gives nothing when the person closed the question, and rejects when no page can be had.
 */
export type AskSomePage = (
  channel: string,
  question: BoxContent | PathQuestion,
  window?: ShellWindow,
  signal?: AbortSignal,
) => Promise<unknown>;

export function createDialogs(ask: AskSomePage, channels: PageChannels): Dialogs {
  // A count, not a flag, since choosers can overlap: with two open, the end of one leaves 1, and
  // the other can still list folders.
  let openChoosers = 0;
  channels.handle('~list-folder', (_page, path) => {
    if (openChoosers === 0) throw new Error('No folder is being chosen.');
    return listFolder(String(path));
  });
  const page: PathPage = {
    async choose(question) {
      openChoosers++;
      try {
        return (await ask('~choose-path', question)) as ChosenPath | undefined;
      } finally {
        // Also runs when `ask` rejects, or listing would stay allowed with no chooser open.
        openChoosers--;
      }
    },
    message: async (box) => (await ask('~message-box', box)) as number | undefined,
  };
  return {
    message: (box) => showMessage(ask, box),
    folder: ({ startIn = homedir() }) => chooseFolder(page, startIn),
    file: (dialog) => chooseFile(page, dialog),
    save: (dialog) => chooseNewFile(page, dialog),
  };
}

/**
 * Where people choose paths if the system has no dialog for it. Whoever closes the window with a question, or quits, gives no
 * answer, and must not be asked again in a new window.
 */
interface PathPage {
  choose(question: PathQuestion): Promise<ChosenPath | undefined>;
  message(box: BoxContent): Promise<number | undefined>;
}

async function showMessage(
  ask: AskSomePage,
  { window, signal, ...box }: MessageBox,
): Promise<number> {
  // With three buttons and no `cancel`, closing the box answers 2.
  const cancel = box.cancel ?? box.buttons.length - 1;
  try {
    const answer = await ask('~message-box', box, window, signal);
    return (answer as number | undefined) ?? cancel;
  } catch {
    // No page could show the box, so its text goes to the error output and the caller still gets
    // an answer.
    console.error([box.message, box.detail].filter(Boolean).join('\n\n'));
    return cancel;
  }
}

async function chooseFolder(page: PathPage, startIn: string): Promise<string | undefined> {
  const answer = await askSystem(platform.chooseFolder(startIn));
  // Tests the wrapper, not the path: a dialog that was cancelled gives `{ path: undefined }`,
  // which must end here and not open a second chooser in a page.
  if (answer) return answer.path;
  const chosen = await choosePlace(page, { title: 'Choose a folder', startIn });
  return chosen?.folder;
}

async function chooseFile(
  page: PathPage,
  { startIn = homedir(), filters = [] }: OpenDialog,
): Promise<string | undefined> {
  const answer = await askSystem(platform.chooseFile(startIn, filters));
  if (answer) return answer.path;
  const endings = filters.flatMap(({ extensions }) => extensions.map((name) => `.${name}`));
  const chosen = await page.choose({ title: 'Choose a file', startIn, endings });
  return chosen && resolve(chosen.folder, chosen.fileName);
}

async function chooseNewFile(page: PathPage, dialog: SaveDialog): Promise<string | undefined> {
  // A bare "report.pdf" lands in the home folder, while a whole path stays as it is. The page gets
  // it split into folder and name.
  const suggested = resolve(homedir(), dialog.suggested ?? '');
  const answer = await askSystem(platform.chooseNewFile(suggested, dialog));
  if (answer) return answer.path;
  const chosen = await choosePlace(page, {
    title: dialog.title ?? 'Save',
    startIn: dirname(suggested),
    fileName: basename(suggested),
  });
  if (!chosen?.fileName) return undefined;
  const path = resolve(chosen.folder, chosen.fileName);
  // Only names from the page chooser come this far; a path from the system's dialog was returned
  // above without this question.
  if (!existsSync(path)) return path;
  const replacing = await page.message({
    message: `Replace “${basename(path)}”?`,
    detail: 'The folder has a file of this name already.',
    buttons: ['Replace', 'Choose another name'],
    default: 1,
    escape: 1,
  });
  if (replacing === undefined) return undefined;
  // The taken path becomes the suggestion, so the next round starts in the same folder with the
  // same name.
  return replacing === 0 ? path : chooseNewFile(page, { ...dialog, suggested: path });
}

/** Asks until the person gives up, or names a folder that is there or can be made. */
async function choosePlace(
  page: PathPage,
  question: PathQuestion,
): Promise<ChosenPath | undefined> {
  const chosen = await page.choose(question);
  if (!chosen) return undefined;
  const { fileName } = chosen;
  const folder = folderAt(chosen.folder);
  try {
    // With `recursive`, a folder that is there already is no error, so this both checks and makes
    // it.
    await mkdir(folder, { recursive: true });
    return { folder, fileName };
  } catch (error) {
    const { code = '' } = error as NodeJS.ErrnoException;
    // EEXIST means that the path itself is a file, ENOTDIR that a part above it is.
    const isFile = code === 'EEXIST' || code === 'ENOTDIR';
    const answer = await page.message({
      message: isFile ? 'This is a file, not a folder.' : 'This folder can’t be made.',
      detail: folder,
      buttons: ['OK'],
      escape: 0,
    });
    if (answer === undefined) return undefined;
    const isNamed = question.fileName !== undefined;
    // Starts one level higher, as the failed folder may not exist: after /a/b/c it opens /a/b. A
    // typed file name is kept, but only where the question asked for one.
    return choosePlace(page, {
      ...question,
      startIn: dirname(folder),
      ...(isNamed && { fileName }),
    });
  }
}

/** Returns nothing where the system has no such dialog. */
async function askSystem(
  commands: readonly Command[],
): Promise<{ path: string | undefined } | undefined> {
  if (!platform.hasDisplay()) return undefined;
  for (const command of commands) {
    const output = await outputOf(command);
    // The first command with output decides, even if it failed, which counts as cancelled; one
    // without output lets the next try. Only the final line break is cut, as a path may end in
    // spaces.
    if (output) return { path: output.succeeded ? output.text.replace(/\r?\n$/, '') : undefined };
  }
  return undefined;
}

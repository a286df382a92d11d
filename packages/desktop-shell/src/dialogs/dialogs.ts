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
  let openChoosers = 0;
  channels.handle('~list-folder', (_page, path) => {
    if (openChoosers === 0) throw new Error('No folder is being chosen.');
    return listFolder(String(path));
  });
  const choosePath = async (question: PathQuestion) => {
    openChoosers++;
    try {
      return (await ask('~choose-path', question)) as ChosenPath | undefined;
    } finally {
      openChoosers--;
    }
  };
  return {
    message: (box) => showMessage(ask, box),
    folder: ({ startIn = homedir() }) => chooseFolder(choosePath, startIn),
    file: (dialog) => chooseFile(choosePath, dialog),
    save: (dialog) => chooseNewFile(choosePath, dialog),
  };
}

type ChoosePath = (question: PathQuestion) => Promise<ChosenPath | undefined>;

async function showMessage(
  ask: AskSomePage,
  { window, signal, ...box }: MessageBox,
): Promise<number> {
  const cancel = box.cancel ?? box.buttons.length - 1;
  try {
    const answer = await ask('~message-box', box, window, signal);
    return (answer as number | undefined) ?? cancel;
  } catch {
    console.error([box.message, box.detail].filter(Boolean).join('\n\n'));
    return cancel;
  }
}

async function chooseFolder(choose: ChoosePath, startIn: string): Promise<string | undefined> {
  const answer = await askSystem(platform.chooseFolder(startIn));
  if (answer) return answer.path;
  const chosen = await choose({ title: 'Choose a folder', startIn });
  if (!chosen) return undefined;
  const folder = folderAt(chosen.folder);
  await mkdir(folder, { recursive: true }); // a new folder may be typed
  return folder;
}

async function chooseFile(
  choose: ChoosePath,
  { startIn = homedir(), filters = [] }: OpenDialog,
): Promise<string | undefined> {
  const answer = await askSystem(platform.chooseFile(startIn, filters));
  if (answer) return answer.path;
  const endings = filters.flatMap(({ extensions }) => extensions.map((name) => `.${name}`));
  const chosen = await choose({ title: 'Choose a file', startIn, endings });
  return chosen && resolve(chosen.folder, chosen.fileName);
}

async function chooseNewFile(choose: ChoosePath, dialog: SaveDialog): Promise<string | undefined> {
  const path = resolve(homedir(), dialog.suggested ?? '');
  const answer = await askSystem(platform.chooseNewFile(path, dialog));
  if (answer) return answer.path;
  const chosen = await choose({
    title: dialog.title ?? 'Save',
    startIn: dirname(path),
    fileName: basename(path),
  });
  if (!chosen?.fileName) return undefined;
  const folder = folderAt(chosen.folder);
  await mkdir(folder, { recursive: true });
  return resolve(folder, chosen.fileName);
}

/** Returns nothing where the system has no such dialog. */
async function askSystem(
  commands: readonly Command[],
): Promise<{ path: string | undefined } | undefined> {
  if (!platform.hasDisplay()) return undefined;
  for (const command of commands) {
    const output = await outputOf(command);
    if (output) return { path: output.succeeded ? output.text.replace(/\r?\n$/, '') : undefined };
  }
  return undefined;
}

import { existsSync, statSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { dirname, extname, isAbsolute, join } from 'node:path';
import { assertRootedPath, fileNameOf, isPlainRecord } from '@zorlen/core';
import type { Shell, ShellWindow } from '@zorlen/desktop-shell';
import { writeFileAtomic } from '@zorlen/filesystem/atomic-write';
import { isPlainPath } from '@zorlen/filesystem/policy';
import { saveFilesChannel } from '@zorlen/page-channels';
import type { SaveFilesRequest } from '@zorlen/page-channels';
import type { ServicesBroker } from '../brokers/services/services.ts';

export interface SaveRequestOptions {
  readonly shell: Pick<Shell, 'dialogs' | 'handle'>;
  readonly services: Pick<ServicesBroker, 'noteSaved'>;
  /** The folder that is chosen in place of the person. */
  readonly seededPick?: string;
}

type Files = SaveFilesRequest['files'];

/** Writes what a page has made, such as an export, to where the person chooses. */
export function answerSaveRequests({ shell, services, seededPick }: SaveRequestOptions): void {
  const lastFolders = new Map<string | undefined, string>();

  const choosePlaces = async (page: ShellWindow, files: Files, folder: string | undefined) => {
    const [first, ...others] = files;
    const placeIn = (chosen: string) => ({
      folder: chosen,
      paths: files.map(({ name }) => join(chosen, name)),
    });
    if (seededPick !== undefined) return placeIn(seededPick);
    if (first && others.length === 0) {
      const path = await shell.dialogs.save({
        title: `Save ${first.name}`,
        suggested: join(folder ?? '', first.name),
        filters: [{ name: first.name, extensions: [extname(first.name).slice(1)] }],
      });
      if (path === undefined) return undefined;
      // The dialog has asked before it replaces a file, but knows nothing of the ending that is added here.
      const isReplaced = statSync(path, { throwIfNoEntry: false })?.isFile();
      const completed = isReplaced ? path : withEnding(path, first.name);
      const isUnasked = completed !== path && existsSync(completed);
      if (isUnasked && !(await mayReplace(shell, page, [completed]))) return undefined;
      return { folder: dirname(path), paths: [completed] };
    }
    const chosen = await shell.dialogs.folder(folder === undefined ? {} : { startIn: folder });
    if (chosen === undefined) return undefined;
    const places = placeIn(chosen);
    return (await mayReplace(shell, page, places.paths.filter(existsSync))) ? places : undefined;
  };

  shell.handle(saveFilesChannel, async (page, payload) => {
    const { files, startIn } = readRequest(payload);
    const places = await choosePlaces(page, files, lastFolders.get(startIn) ?? startIn);
    if (!places) return undefined;
    const { folder, paths } = places;
    lastFolders.set(startIn, folder); // not one in it that the files bring along
    for (const [index, path] of paths.entries()) {
      await mkdir(dirname(path), { recursive: true });
      await writeFileAtomic(path, files[index]!.bytes);
    }
    services.noteSaved(paths);
    return paths;
  });
}

/** Gives a path the ending of the offered name, unless it has one: "lid.v2" has none, but "lid.stp" is a STEP file, too. */
function withEnding(path: string, offered: string): string {
  const ending = offered.endsWith('.gcode.3mf') ? '.gcode.3mf' : extname(offered);
  if (path.toLowerCase().endsWith(ending.toLowerCase())) return path;
  const typed = extname(path);
  // Of ".gcode.3mf", some dialogs add or leave ".3mf" alone.
  const isPart = ending.split('.').includes(typed.slice(1).toLowerCase());
  if (isPart) return path.slice(0, path.length - typed.length) + ending;
  return /^\.[a-z]+$/i.test(typed) ? path : path + ending;
}

function readRequest(payload: unknown): SaveFilesRequest {
  const { files, startIn } = isPlainRecord(payload) ? payload : {};
  const areFiles =
    Array.isArray(files) &&
    files.length > 0 &&
    files.every((file) => isPlainRecord(file) && file['bytes'] instanceof Uint8Array);
  if (!areFiles) throw new Error('Desktop shell refused to save files.');
  return {
    files: (files as Files).map(({ name, bytes }) => ({ name: plainName(name), bytes })),
    ...(typeof startIn === 'string' && isAbsolute(startIn) && { startIn }),
  };
}

/** The names mostly come from a model, and the person may choose a folder whose hidden files programs obey. */
function plainName(name: string): string {
  const path = assertRootedPath(name);
  if (isPlainPath(path)) return path;
  throw new Error(`Qiv saves no file called “${path}”, since other programs may obey it.`);
}

async function mayReplace(
  { dialogs }: Pick<Shell, 'dialogs'>,
  window: ShellWindow,
  paths: readonly string[],
): Promise<boolean> {
  if (paths.length === 0) return true;
  const names = paths.map((path) => fileNameOf(path.replaceAll('\\', '/'))).join(', ');
  const answer = await dialogs.message({
    type: 'question',
    message: 'Replace what is there?',
    detail: `This folder has files of the same names: ${names}`,
    buttons: ['Replace', 'Cancel'],
    default: 1,
    window,
  });
  return answer === 0;
}

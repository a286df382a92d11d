import { fileNameOf } from '@zorlen/core';
import type { SaveFilesRequest } from '@zorlen/page-channels';
import { splitFileName } from '../file-name.ts';
import { nameForFile, nameWithValues } from '../model/name-for-file.ts';
import { currentPlace } from '../project/place.ts';
import type { StatusAction } from './status.ts';

type Files = SaveFilesRequest['files'];

export interface SavedExport {
  /** Where the files lie now, with "/" on every system. */
  readonly paths: readonly string[];
  /** Tells the person what was saved. */
  readonly message: string;
  /** For a person's own browser, which may be on another device than the chosen folder, such as a tablet. */
  readonly actions: readonly StatusAction[];
}

const times = new Intl.DateTimeFormat(undefined, { timeStyle: 'medium' });

export interface ExportOrigin {
  /** The name of the values that the model was built with, such as the customer's. */
  readonly group?: string;
  /** One of several drawings adds its own name to that of the model. */
  readonly drawing?: string | undefined;
  /** The files that the model was built from. */
  readonly sources?: readonly string[];
}

/** Has the person choose where the files of an exported model go. Gives nothing when they don't. */
export async function saveExport(
  modelPath: string,
  exported: Files,
  { group = 'default', drawing, sources = [] }: ExportOrigin = {},
): Promise<SavedExport | undefined> {
  const ownName = drawing !== undefined && nameForFile(drawing);
  const stem = [nameWithValues(modelPath, group), ownName].filter(Boolean).join('-');
  const [first, ...others] = exported;
  const isAlone = first && others.length === 0;
  const files = isAlone
    ? [{ ...first, name: besideSources(renamed(first.name, stem), sources) }]
    : inFolder(exported, stem);
  const { root: startIn } = currentPlace.value ?? {};
  const saved = await qivPage.saveFiles({ files, ...(startIn !== undefined && { startIn }) });
  if (!saved) return undefined;
  const paths = saved.map((path) => path.replaceAll('\\', '/'));
  const folder = isAlone ? '' : ` in the folder “${stem}”`;
  const names = paths.map(fileNameOf).join(' and ');
  // Without the time, nobody would see that the same export was made once more.
  return {
    paths,
    message: `Saved ${names}${folder} at ${times.format(Date.now())}.`,
    actions: qivPage.isInOwnBrowser
      ? [{ title: 'Download it, too', run: () => download(files, paths) }]
      : [],
  };
}

function download(files: Files, paths: readonly string[]): void {
  for (const [index, { bytes }] of files.entries()) {
    const link = document.createElement('a');
    link.href = URL.createObjectURL(new Blob([bytes as Uint8Array<ArrayBuffer>]));
    link.download = fileNameOf(paths[index]!);
    link.click();
    setTimeout(() => URL.revokeObjectURL(link.href), 60_000); // a slow browser reads it a moment later
  }
}

/**
 * Files that name each other keep their names, in a folder of the model's own: those of another model, which are
 * called the same, can't take their place. Only the first one, which names the others, is called after the model, unless it is a part with a name.
 */
function inFolder(files: Files, stem: string): Files {
  return files.map((file, index) => {
    const name =
      index === 0 && file.name.startsWith('model.') ? renamed(file.name, stem) : file.name;
    return { ...file, name: `${stem}/${name}` };
  });
}

/** "model.step" of "parts/arm.replicad.ts" is "arm.step". */
function renamed(fileName: string, stem: string): string {
  return stem + splitFileName(fileName)[1];
}

/** "arm 2.step" for a model that builds on an "arm.step", which it would find changed the next time. */
function besideSources(name: string, sources: readonly string[]): string {
  const taken = new Set(sources.map((path) => fileNameOf(path).toLowerCase()));
  const [stem, ending] = splitFileName(name);
  let free = name;
  for (let count = 2; taken.has(free.toLowerCase()); count += 1) {
    free = `${stem} ${count}${ending}`;
  }
  return free;
}

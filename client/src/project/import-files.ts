import { joinRootedPath } from '@zorlen/core';
import type { ImportEntry, NodeFsProviderClient } from '@zorlen/filesystem/client';
import type { EntryReceipt } from '@zorlen/types';
import { splitFileName } from '../file-name.ts';
import { finishBeforeClosing } from '../leaving.ts';
import { reasonOf } from '../reason-of.ts';
import { Scope } from '../scope.ts';
import { forgetParameters } from './forget-parameters.ts';
import { Project } from './project.ts';

const BATCH_FILES = 256; // copied with one request

export type ImportChoice = NonNullable<Awaited<ReturnType<typeof qivPage.chooseImport>>>;

/** Copies files into a project. Gives the name of the first one there. */
export async function importFiles(
  project: Project,
  choices: readonly ImportChoice[],
): Promise<string> {
  const files = await project.files;
  const names: string[] = [];
  for (const choice of choices) names.push(await importFile(files, choice));
  return names[0]!;
}

type OnProgress = (copied: number, total: number) => void;

/** Copies what the person chose into the project, also while they open another one. Gives its name there. */
export async function importChosen(
  { root }: Project,
  kind: 'file' | 'directory',
  choice: ImportChoice,
  onProgress: OnProgress,
): Promise<string> {
  const scope = new Scope();
  try {
    const files = await new Project(root, scope).files;
    const copying =
      kind === 'file' ? importFile(files, choice) : importFolder(files, choice, onProgress);
    return await finishBeforeClosing(copying);
  } finally {
    scope.close();
    await qivPage.releaseImports([choice.grant]);
  }
}

async function importFile(
  files: NodeFsProviderClient,
  { grant, name }: ImportChoice,
): Promise<string> {
  const path = await freeName((path) => files.exists(path), ...splitFileName(name));
  const chosen = await chosenFiles(files, { grant, folder: '', target: '' });
  const [receipt] = await copyFiles(files, grant, [{ ...chosen[0]!, path }]);
  // The file may have been chosen in the project itself.
  const digests = await files.hashFiles([name]);
  const isThere = path !== name && digests[name] === receipt?.facts?.sha256;
  if (isThere) await files.unlink(path);
  else await forgetParameters(files, path);
  return isThere ? name : path;
}

async function importFolder(
  files: NodeFsProviderClient,
  { grant, name }: ImportChoice,
  onProgress: OnProgress,
): Promise<string> {
  const target = await freeName((path) => files.exists(path), name);
  await forgetParameters(files, target);
  const entries = await chosenFiles(files, { grant, folder: '', target });
  try {
    for (let start = 0; start < entries.length; start += BATCH_FILES) {
      onProgress(start, entries.length);
      await copyFiles(files, grant, entries.slice(start, start + BATCH_FILES));
    }
  } catch (error) {
    const isThere = await files.exists(target).catch(() => true);
    if (!isThere) throw error;
    throw new Error(`${reasonOf(error)} “${target}” lacks some of its files.`, { cause: error });
  }
  return target;
}

async function copyFiles(
  files: NodeFsProviderClient,
  grant: string,
  entries: readonly ImportEntry[],
): Promise<EntryReceipt[]> {
  const receipts = await files.copyFromImportGrant(grant, entries);
  const failed = receipts.find(({ outcome }) => outcome !== 'applied');
  if (failed) throw new Error((failed.error as { readonly message: string }).message);
  return receipts;
}

/** All files below a chosen folder, without those that programs hide there. Links are left out. */
async function chosenFiles(
  files: NodeFsProviderClient,
  { grant, folder, target }: Record<'grant' | 'folder' | 'target', string>,
): Promise<ImportEntry[]> {
  const entries: ImportEntry[] = [];
  for (let offset = 0, more = true; more;) {
    const page = await files.listImportSource(grant, folder, offset);
    for (const { name, kind, size } of page.rows) {
      const from = joinRootedPath(folder, name);
      const path = joinRootedPath(target, name);
      if (kind === 'file') entries.push({ from, path, size });
      else if (kind === 'dir' && !name.startsWith('.')) {
        entries.push(...(await chosenFiles(files, { grant, folder: from, target: path })));
      }
    }
    offset += page.rows.length;
    ({ more } = page);
  }
  return entries;
}

/** "arm.ts", or "arm 2.ts" when that is taken. */
export async function freeName(
  isTaken: (path: string) => Promise<boolean>,
  stem: string,
  ending = '',
): Promise<string> {
  for (let count = 2, free = stem + ending; ; count += 1) {
    if (!(await isTaken(free))) return free;
    free = `${stem} ${count}${ending}`;
  }
}

import { joinRootedPath, parentPathOf } from '@zorlen/core';
import { parameterRecordsFolder } from '@zorlen/parameters';
import type { BatchEntry } from '@zorlen/types';
import { askForText, askToConfirm } from '../dialog/ask.tsx';
import { showNotice } from '../notice/state.ts';
import { reasonOf } from '../reason-of.ts';
import type { FileRow } from '../workspace/files-state.ts';
import type { Workspace } from '../workspace/workspace.ts';

/** Asks for a name, and makes a file or a folder of it. */
export function createEntry(workspace: Workspace, kind: 'file' | 'folder', folder = ''): void {
  attempt(`The ${kind} wasn’t made.`, async () => {
    const name = await askForText({
      title: kind === 'file' ? 'New file' : 'New folder',
      value: kind === 'file' ? 'part.replicad.ts' : '',
      action: 'Create',
      check: checkName,
    });
    if (name === undefined) return;
    const path = joinRootedPath(folder, name);
    if (kind === 'folder') await apply(workspace, { op: 'mkdir', path });
    else await apply(workspace, { op: 'write', path, data: new Uint8Array(), create: true });
    workspace.files.reveal(path);
    if (kind === 'file') workspace.openFile(path, { takesFocus: true });
  });
}

/** Renames a file or a folder. What is open and the saved parameters go by the new name, too. */
export function renameEntry(workspace: Workspace, { path, name }: FileRow): void {
  attempt(`“${name}” wasn’t renamed.`, async () => {
    const title = `Rename “${name}”`;
    const next = await askForText({ title, value: name, action: 'Rename', check: checkName });
    if (next === undefined || next === name) return;
    const target = joinRootedPath(parentPathOf(path), next);
    await Promise.all(workspace.texts.below(path).map((file) => file.save()));
    await apply(workspace, { op: 'move', from: path, to: target });
    await moveParameters(workspace, path, target);
    workspace.noteMove(path, target);
  });
}

export function deleteEntry(workspace: Workspace, { kind, path, name }: FileRow): void {
  attempt(`“${name}” wasn’t deleted.`, async () => {
    const isAgreed = await askToConfirm({
      title: `Delete “${name}”?`,
      ...(kind === 'folder' && { detail: 'All files in it are deleted too.' }),
      action: 'Delete',
    });
    if (isAgreed) await apply(workspace, { op: 'delete', path, recursive: true });
  });
}

async function moveParameters(workspace: Workspace, from: string, to: string): Promise<void> {
  const recordOf = (path: string) => `${parameterRecordsFolder}/${path}`;
  const files = await workspace.project.files;
  for (const ending of ['.json', '']) {
    const record = recordOf(from) + ending; // a file has one record, a folder has a folder of them
    if (!(await files.exists(record))) continue;
    await apply(workspace, { op: 'move', from: record, to: recordOf(to) + ending });
  }
}

async function apply({ project }: Workspace, change: BatchEntry): Promise<void> {
  const files = await project.files;
  const [receipt] = await files.applyBatch([change]);
  if (receipt?.outcome !== 'applied') throw receipt?.error;
}

function attempt(failure: string, work: () => Promise<void>): void {
  work().catch((error: unknown) => showNotice(`${failure} ${reasonOf(error)}`));
}

function checkName(name: string): string | undefined {
  if (/[/\\]/.test(name)) return 'A name has no slashes.';
  if (name === '.' || name === '..') return `“${name}” is no name for a file.`;
  return undefined;
}

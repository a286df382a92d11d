import { joinRootedPath, parentPathOf } from '@zorlen/core';
import type { BatchEntry } from '@zorlen/types';
import { askForText, askToConfirm } from '../dialog/ask.tsx';
import type { ContextMenuItem } from '../menu/context-menu.tsx';
import { isModelName } from '../model/model-names.ts';
import { showNotice } from '../notice/state.ts';
import { reasonOf } from '../reason-of.ts';
import type { Workspace } from '../workspace/workspace.ts';
import type { FileRow } from './state.ts';

interface FileMenuItem extends ContextMenuItem {
  /** It does the same for the row that has the focus. */
  readonly key?: string;
}

/** What can be done with a file or a folder, or with the project's folder. */
export function menuOfFile(workspace: Workspace, row?: FileRow): FileMenuItem[] {
  const { project } = workspace;
  const attempt = (what: string, work: () => Promise<void>) =>
    void work().catch((error: unknown) => showNotice(`${what} ${reasonOf(error)}`));
  const apply = async (change: BatchEntry) => {
    const files = await project.files;
    const [receipt] = await files.applyBatch([change]);
    if (receipt?.outcome !== 'applied') throw receipt?.error;
  };
  const create = (kind: 'file' | 'folder') => () =>
    attempt(`The ${kind} wasn’t made.`, async () => {
      const folder = row?.kind === 'folder' ? row.path : row ? parentPathOf(row.path) : '';
      const name = await askForText({
        title: kind === 'file' ? 'New file' : 'New folder',
        value: kind === 'file' ? 'part.replicad.ts' : '',
        action: 'Create',
        check: checkName,
      });
      if (name === undefined) return;
      const path = joinRootedPath(folder, name);
      await apply(
        kind === 'folder'
          ? { op: 'mkdir', path }
          : { op: 'write', path, data: new Uint8Array(), create: true },
      );
      workspace.files.reveal(path);
      if (kind === 'file') workspace.openFile(path);
    });
  const ofProject = [
    { title: 'New file …', run: create('file') },
    { title: 'New folder …', run: create('folder') },
  ];
  if (!row || row.kind === 'problem') return ofProject;

  const { path, name } = row;
  const rename = () =>
    attempt(`“${name}” wasn’t renamed.`, async () => {
      const title = `Rename “${name}”`;
      const next = await askForText({ title, value: name, action: 'Rename', check: checkName });
      if (next === undefined || next === name) return;
      const target = joinRootedPath(parentPathOf(path), next);
      await Promise.all(workspace.texts.below(path).map((file) => file.save()));
      await apply({ op: 'move', from: path, to: target });
      workspace.noteMove(path, target);
    });
  const remove = () =>
    attempt(`“${name}” wasn’t deleted.`, async () => {
      const detail = row.kind === 'folder' ? 'All files in it are deleted too.' : undefined;
      const question = { title: `Delete “${name}”?`, ...(detail && { detail }), action: 'Delete' };
      if (!(await askToConfirm(question))) return;
      await apply({ op: 'delete', path, recursive: true });
    });
  const openBeside = {
    title: 'Open in another view',
    run: () => workspace.openModelBeside(path),
  };
  return [
    ...(row.kind === 'file' && isModelName(path) ? [openBeside] : []),
    ...ofProject,
    { title: 'Rename …', key: 'F2', run: rename },
    { title: 'Delete …', key: 'Delete', run: remove },
  ];
}

function checkName(name: string): string | undefined {
  if (/[/\\]/.test(name)) return 'A name has no slashes.';
  if (name === '.' || name === '..') return `“${name}” is no name for a file.`;
  return undefined;
}

/*
 * Changes saved views and the tabs of the workbench in one call. It first works out each changed
 * view and checks that the views to delete or show exist, and only then writes, deletes and moves
 * tabs. Views go through `files`, tabs through `recordFiles`. What is thrown on the way becomes an
 * error answer.
 */
import { CodedError } from '@zorlen/core';
import type { ToolFileSystem } from '@zorlen/filesystem';
import {
  namedViewFields,
  workbenchPaths,
  workbenchViewCodec,
  type WorkbenchView,
} from '@zorlen/workbench';
import type { z } from 'zod';
import type { RpcAnswer, RpcSuccess } from '../../contract/index.ts';
import type { arrangeWorkbenchInputSchema } from '../../contract/schemas/arrange-workbench.ts';
import { toRpcError } from '../errors.ts';
import { arrangeTabs } from '../workbench/arrange-tabs.ts';

export type ArrangeWorkbenchInput = z.infer<typeof arrangeWorkbenchInputSchema>;

type ViewPatch = NonNullable<ArrangeWorkbenchInput['views']>[number];

export interface ArrangedFiles {
  /** Saved views belong to the models, and lie beside them. */
  readonly files: ToolFileSystem;
  /** The window's own records, which are the same for every run. */
  readonly recordFiles: ToolFileSystem;
}

/** Saves views and moves tabs. Nothing is written when something of it can't be done. */
export async function handleArrangeWorkbench(
  { views = [], deleteViews = [], open = [], close = [] }: ArrangeWorkbenchInput,
  { files, recordFiles }: ArrangedFiles,
): Promise<RpcAnswer> {
  try {
    // The new views are collected here and not written yet, so a bad patch further down the list
    // stops the call before the first write.
    const changes = [];
    for (const patch of views) {
      changes.push({
        patch,
        path: workbenchPaths.view(patch.id),
        view: await changed(patch, files),
      });
    }
    const deleted = deleteViews.map((id) => workbenchPaths.view(id));
    const saved = new Set(views.map(({ id }) => id));
    // A view saved by this same call may not exist yet, so it isn't checked. With views [a] and
    // open views a and b, only the path of b is looked up. For other kinds the target is itself
    // the path.
    const shown = open.flatMap(({ kind, target }) => {
      if (kind !== 'view') return target;
      return saved.has(target) ? [] : workbenchPaths.view(target);
    });
    for (const path of [...deleted, ...shown]) await files.stat(path); // fails where there is none

    for (const { path, view } of changes) {
      await files.writeBinaryFile(path, workbenchViewCodec.write(view));
    }
    for (const path of deleted) await files.deleteFile(path);
    return {
      success: true,
      message: 'The workbench is arranged.',
      open: await arrangeTabs({ open, close }, recordFiles),
      ...(changes.length > 0 && {
        views: changes.map(({ patch, path, view }) => ({
          id: patch.id,
          path,
          entryPath: view.entryPath,
          settings: Object.fromEntries(namedViewFields(patch as Partial<WorkbenchView>, view)),
        })),
      }),
    } as RpcSuccess;
  } catch (error) {
    return toRpcError(error);
  }
}

/**
 * Stands in for a view that has no file yet, so a patch with a new id creates one.
 */
const emptyView: WorkbenchView = { version: 1, entryPath: null };

/** The view as the patch leaves it. What the patch doesn't name stays. */
async function changed(
  { id, kernelView, ...patch }: ViewPatch,
  files: ToolFileSystem,
): Promise<WorkbenchView> {
  if (patch.entryPath !== undefined) await files.stat(patch.entryPath); // fails where there is none
  const before = await savedView(id, files);
  const { kernelViews = [], ...others } = before;
  // The kernel view that will be shown after the patch: the one it names, or else the one selected
  // before. If the patch sets a camera, this one loses its own, which would otherwise hide the new
  // camera.
  const shown = kernelView ?? before.selectedKernelView;
  // Keys that are present but undefined must go, or the spread below would wipe saved values with
  // them.
  const given = Object.entries(patch).filter(([, value]) => value !== undefined);
  // Later spreads win. `display` is merged by field: {a: 1, b: 2} patched with {b: 3} gives {a: 1,
  // b: 3}, where the plain spread alone would lose a.
  return {
    ...others,
    ...Object.fromEntries(given),
    ...(kernelView !== undefined && { selectedKernelView: kernelView }),
    ...(patch.display && { display: { ...before.display, ...patch.display } }),
    ...(kernelViews.length > 0 && {
      // The camera of the shown picture counts before that of the view.
      kernelViews: kernelViews.map(({ camera, ...kernelView }) =>
        patch.camera && kernelView.id === shown
          ? kernelView
          : { ...kernelView, ...(camera && { camera }) },
      ),
    }),
  };
}

async function savedView(id: string, files: ToolFileSystem): Promise<WorkbenchView> {
  const path = workbenchPaths.view(id);
  if (!(await files.exists(path))) return emptyView;
  const read = workbenchViewCodec.read(await files.readBinaryFile(path));
  // Any other status throws, so a view that can't be read as current is not overwritten.
  if (read.status === 'current') return read.record;
  throw new CodedError('invalidRecord', `${path} can't be changed. ${read.message}`);
}

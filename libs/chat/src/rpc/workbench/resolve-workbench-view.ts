/*
 * Turns the input of a screenshot into a request to capture, filling in what a saved workbench
 * view records when the input names one. The view is read from the project's files, checked
 * against the file that the input may name as well, and then spread into the request. Whatever
 * stands in the way comes back as a refusal with a message that tells the model what to do next,
 * and isn't thrown.
 */
import type { ToolFileSystem } from '@zorlen/filesystem';
import {
  capturedFields,
  workbenchPaths,
  workbenchViewCodec,
  type WorkbenchView,
} from '@zorlen/workbench';
import type { RpcRefusal } from '../../contract/index.ts';
import { refusal } from '../../contract/refusals.ts';
import { toRpcError } from '../errors.ts';
import type { CaptureRequest, ScreenshotInput } from '../model-clients.ts';

/** Puts what a saved view shows in place of its name. */
export async function resolveWorkbenchView(
  { workbenchView: id, targetFile, ...input }: ScreenshotInput,
  files: ToolFileSystem | undefined,
): Promise<CaptureRequest | RpcRefusal> {
  // Without a saved view the input goes on as it is, and the project's files aren't needed.
  if (id === undefined) {
    return targetFile === undefined
      ? refusal('validationError', 'Give targetFile, or workbenchView to capture a saved view.')
      : { ...input, targetFile };
  }
  if (!files) return refusal('unknown', 'This host cannot read workbench views.');
  const read = await readView(id, files);
  // Only a refusal has the member `success`; a view that was read comes wrapped in `view`, which
  // keeps the two apart.
  if ('success' in read) return read;
  const { view } = read;
  const { entryPath } = view;
  if (entryPath === null) {
    const message = `Workbench view ${id} shows no file yet. Give it an entryPath with arrange_workbench, or pass targetFile without workbenchView.`;
    return refusal('validationError', message);
  }
  // Naming the file that the view shows anyway is accepted. Only a different one is refused, since
  // the request has room for one target.
  if (targetFile !== undefined && targetFile !== entryPath) {
    const message = `Workbench view ${id} shows ${entryPath}, not ${targetFile}. Omit targetFile to capture the view.`;
    return refusal('validationError', message);
  }
  // `entryPath` is set again because the check above narrowed the variable to a string, not the
  // member of `view`.
  return captureRequestOf(id, { ...view, entryPath }, input);
}

async function readView(
  id: string,
  files: ToolFileSystem,
): Promise<{ readonly view: WorkbenchView } | RpcRefusal> {
  // The whole reading is inside, so a file that vanishes between `exists` and the read also ends
  // as a refusal.
  try {
    const path = workbenchPaths.view(id);
    if (!(await files.exists(path))) {
      const message = `No workbench view ${id} is saved (${path}). Saved views: ${await savedViews(files)}. Write one with arrange_workbench, or pass targetFile.`;
      return refusal('fileNotFound', message);
    }
    const read = workbenchViewCodec.read(await files.readBinaryFile(path));
    if (read.status === 'current') return { view: read.record };
    const message =
      read.code === 'NEWER_RECORD'
        ? `Workbench view ${id} was written by a newer Qiv; update qiv to capture it.`
        : `Workbench view ${id} (${path}) is not valid: ${read.message}`;
    return refusal('invalidRecord', message);
  } catch (error) {
    return toRpcError(error);
  }
}

function captureRequestOf(
  id: string,
  view: WorkbenchView & { readonly entryPath: string },
  input: Omit<ScreenshotInput, 'targetFile' | 'workbenchView'>,
): CaptureRequest {
  const { selectedKernelView, kernelViews = [] } = view;
  // An id that no entry has leaves `selected` undefined: the request still names that view, but
  // without options or instance, and with the camera of the workbench view.
  const selected = kernelViews.find((each) => each.id === selectedKernelView);
  return {
    ...input,
    targetFile: view.entryPath,
    ...(selectedKernelView !== undefined && { view: selectedKernelView }),
    ...(selected?.options && { options: selected.options }),
    ...(selected?.authoredInstance !== undefined && { instance: selected.authoredInstance }),
    workbenchView: {
      id,
      camera: selected?.camera ?? view.camera,
      section: view.section,
      ...capturedFields(view),
    },
  };
}

/** The ids of all saved views, for a model that has named another one. */
export async function savedViews(
  files: Pick<ToolFileSystem, 'exists' | 'readdir'>,
): Promise<string> {
  try {
    if (!(await files.exists(workbenchPaths.views))) return 'none';
    const rows = await files.readdir(workbenchPaths.views, { contentFacts: false });
    // Names that give no id become empty lists, which `flatMap` drops.
    const ids = rows.flatMap(({ name }) => workbenchPaths.viewIdOf(name) ?? []);
    return ids.toSorted().join(', ') || 'none';
  } catch {
    // The list only completes a message. If this threw, `readView` would report the failed listing
    // in place of the missing view.
    return 'unknown';
  }
}

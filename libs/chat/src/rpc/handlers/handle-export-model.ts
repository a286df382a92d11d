/*
 * Has the mounted graphics view export a model, writes the resulting files through `recordFiles`
 * and answers with where they lie. The signal is checked at the start and after each wait, so an
 * aborted run throws. Nothing is caught here: thrown errors reach the caller, while a failed
 * export is returned as it came.
 */
import type { ToolFileSystem } from '@zorlen/filesystem';
import { writeArtifactSet } from '../../artifacts/write-artifact-set.ts';
import type { RpcAnswer, RpcSuccess } from '../../contract/index.ts';
import { refusal } from '../../contract/refusals.ts';
import type { ModelClients, ModelExportRequest, RpcContext } from '../model-clients.ts';

/**
 * The call's id is split off before the request goes to the graphics view; it goes with the files
 * to `writeArtifactSet`.
 */
type ExportModelInput = ModelExportRequest & { readonly toolCallId: string };

/** Exports a model into files of the project, and tells where they lie. */
export async function handleExportModel(
  { toolCallId, ...request }: ExportModelInput,
  {
    graphics,
    recordFiles,
  }: Pick<ModelClients, 'graphics'> & {
    readonly recordFiles: Pick<ToolFileSystem, 'writeBinaryFile'>;
  },
  context: RpcContext,
): Promise<RpcAnswer> {
  const { signal } = context;
  signal.throwIfAborted();
  if (!graphics) return refusal('unknown', 'No graphics view is currently mounted');
  const exported = await graphics.exportModel(request, context);
  signal.throwIfAborted();
  if (!exported.success) return exported;

  const { targetFile, to } = request;
  const { exportId, validation, sourceRevision, issues } = exported;
  const set = { toolCallId, targetFile, format: to, files: exported.files };
  const files = await writeArtifactSet(set, recordFiles);
  signal.throwIfAborted();
  if (!files) {
    return refusal('ioError', 'Failed to persist export artifact to the project filesystem');
  }
  // Issues of other severities are dropped from a successful answer.
  const warnings = issues.filter(({ severity }) => severity === 'warning');
  return {
    success: true,
    to,
    exportId,
    files,
    ...(validation && { validation }),
    ...(sourceRevision && { sourceRevision }),
    ...(warnings.length > 0 && { warnings }),
  } as unknown as RpcSuccess;
}

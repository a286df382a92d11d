/*
 * Settles what is to be shown, then has the image client capture it. The signal is checked at the
 * start and after each wait, so an aborted run throws and gives no answer.
 */
import type { ToolFileSystem } from '@zorlen/filesystem';
import type { RpcAnswer } from '../../contract/index.ts';
import { refusal } from '../../contract/refusals.ts';
import type { ModelClients, RpcContext, ScreenshotInput } from '../model-clients.ts';
import { resolveWorkbenchView } from '../workbench/resolve-workbench-view.ts';

/** Takes pictures of a model, or of what a saved view shows. No viewer has to be open. */
export async function handleCaptureImages(
  input: ScreenshotInput,
  { images, fileSystem }: Pick<ModelClients, 'images'> & { readonly fileSystem?: ToolFileSystem },
  context: RpcContext,
): Promise<RpcAnswer> {
  const { signal } = context;
  signal.throwIfAborted();
  if (!images) return refusal('unknown', 'Headless image capture is unavailable');
  const resolved = await resolveWorkbenchView(input, fileSystem);
  signal.throwIfAborted();
  // The resolver may give a finished answer in place of an input; the `success` key tells them
  // apart.
  if ('success' in resolved) return resolved;
  const captured = await images.captureImages(resolved, context);
  signal.throwIfAborted();
  return captured;
}

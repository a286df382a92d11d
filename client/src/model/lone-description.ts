import {
  requestRuntimePort,
  utilityRuntimeClient,
  type RuntimeSource,
} from '@zorlen/runtime/client';
import type { ForkContext, ParameterManifest } from '@zorlen/types';

const PATIENCE_MILLISECONDS = 60_000; // the model may be stuck before it can be described

/** Has a kernel host of its own describe a model without building it. Returns nothing if that fails. */
export async function describeOnNewHost(
  context: ForkContext,
  source: RuntimeSource,
  until: AbortSignal,
): Promise<ParameterManifest | undefined> {
  const port = await requestRuntimePort(zorlen, context).catch(() => undefined);
  if (!port) return undefined;
  const client = utilityRuntimeClient({ port });
  try {
    await client.connect(); // a busy computer may take long to start the host, which says nothing of the model
    const signal = AbortSignal.any([until, AbortSignal.timeout(PATIENCE_MILLISECONDS)]);
    const description = await client.describe({ source, signal });
    return description.success ? description.parameters : undefined;
  } catch {
    return undefined;
  } finally {
    void client.terminate();
  }
}

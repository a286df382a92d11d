import type { JsonObject } from '@zorlen/core';
import { waitAtMost } from '@zorlen/core';
import type { RuntimeClient, RuntimeDocument } from '@zorlen/runtime/client';

export interface DocumentUse {
  readonly path: string;
  /** Values that are laid over those that the project has saved. */
  readonly parameters: Readonly<Record<string, unknown>> | undefined;
  readonly signal: AbortSignal;
}

/** How long a host may take to come back from a model that nobody waits for any more. */
const RETURN_MILLISECONDS = 5000;

/** Works with a model that is open as long as the work takes, and doesn't follow later edits. */
export async function useDocument<Result>(
  client: RuntimeClient,
  { path, parameters, signal }: DocumentUse,
  work: (document: RuntimeDocument) => Promise<Result>,
): Promise<Result> {
  signal.throwIfAborted();
  const document = client.open({
    source: { path },
    ...(parameters && { parameters: parameters as JsonObject }),
    watch: false,
  });
  try {
    return await work(document);
  } finally {
    if (signal.aborted) void endAbandoned(client, document);
    else document.close();
  }
}

/** Model code can run for ever, and nothing but its host's end stops it. */
async function endAbandoned(client: RuntimeClient, document: RuntimeDocument): Promise<void> {
  let hasReturned = false;
  const returned = document.evaluation().then(
    () => (hasReturned = true),
    () => (hasReturned = true),
  );
  await waitAtMost(RETURN_MILLISECONDS, returned);
  if (hasReturned) document.close();
  else await client.terminate();
}

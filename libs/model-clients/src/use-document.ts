import type { JsonObject } from '@zorlen/core';
import { waitAtMost } from '@zorlen/core';
import type { RuntimeClient, RuntimeDocument } from '@zorlen/runtime/client';
import type { RuntimeOptions } from './runtime-options.ts';
import { giveUpHost, withRuntime } from './with-runtime.ts';

export interface DocumentUse {
  readonly path: string;
  /** Values that are laid over those that the project has saved. */
  readonly parameters: Readonly<Record<string, unknown>> | undefined;
  readonly signal: AbortSignal;
}

/** How long a host may take to come back from a model that nobody waits for any more. */
const RETURN_MILLISECONDS = 5000;

/** Works with a model that is open as long as the work takes, and doesn't follow later edits. */
export function useDocument<Result>(
  options: Pick<RuntimeOptions, 'runtime'>,
  { path, parameters, signal }: DocumentUse,
  work: (document: RuntimeDocument, client: RuntimeClient) => Promise<Result>,
): Promise<Result> {
  return withRuntime(options, signal, async (client) => {
    signal.throwIfAborted();
    const document = client.open({
      source: { path },
      ...(parameters && { parameters: parameters as JsonObject }),
      watch: false,
    });
    try {
      return await work(document, client);
    } finally {
      if (signal.aborted) void endAbandoned(client, document);
      else document.close();
    }
  });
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
  else await giveUpHost(client);
}

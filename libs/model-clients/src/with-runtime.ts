import { CodedError } from '@zorlen/core';
import { RuntimeTerminatedError, type RuntimeClient } from '@zorlen/runtime/client';
import { resolveRuntime, type RuntimeOptions } from './runtime-options.ts';

/** The clients whose hosts are ended since somebody's model didn't come to an end. */
const givenUp = new WeakSet<RuntimeClient>();

/** Ends a host that one model blocks. Whoever else works with it goes on with the next one. */
export async function giveUpHost(client: RuntimeClient): Promise<void> {
  givenUp.add(client);
  await client.terminate();
}

/** Works with a kernel host that many share. Where it is ended because of another's model, the work begins anew. */
export async function withRuntime<Result>(
  options: Pick<RuntimeOptions, 'runtime'>,
  signal: AbortSignal,
  work: (client: RuntimeClient) => Promise<Result>,
): Promise<Result> {
  const tried = new Set<RuntimeClient>();
  while (true) {
    const client = await resolveRuntime(options);
    try {
      return await work(client);
    } catch (error) {
      // Who took too long is told so itself, before its host is ended.
      const isForOther =
        givenUp.has(client) ||
        (error instanceof RuntimeTerminatedError && error.causeKind === 'operation-timeout');
      if (signal.aborted || !isForOther || tried.has(client)) throw forAgent(error);
    }
    tried.add(client);
  }
}

/** An agent can do something about a model that is too large, once it knows. */
function forAgent(error: unknown): unknown {
  if (!(error instanceof RuntimeTerminatedError) || !error.lackedMemory) return error;
  const message =
    'The model needs more memory than there is for it, so the process that builds models has ended. Make the model smaller before you build it again: fewer or simpler shapes, coarser curves, or one part at a time.';
  return new CodedError(error.code, message, { cause: error });
}

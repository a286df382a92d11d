import type { RpcRefusal } from '@zorlen/chat';
import type { RuntimeClient } from '@zorlen/runtime/client';

export interface RuntimeOptions {
  /** The client of a kernel host. A function is asked at each use, so that a host that has ended is replaced. */
  readonly runtime: RuntimeClient | (() => Promise<RuntimeClient>);
  /** What the agent is told of a failure over a file. */
  readonly mapRuntimeError: (error: unknown, path: string) => RpcRefusal;
}

export async function resolveRuntime({
  runtime,
}: Pick<RuntimeOptions, 'runtime'>): Promise<RuntimeClient> {
  return typeof runtime === 'function' ? runtime() : runtime;
}

/*
 * Gathers what a middleware chain needs for one operation and hashes the dependencies at once, so
 * the hash belongs to the list as it was passed. If the running operation is observed, each
 * middleware is wrapped to write into that operation's notes.
 */
import type { Dependency } from '../contracts/dependencies.ts';
import type { KernelRuntime } from '../contracts/kernel-runtime.ts';
import type { ResolvedMiddleware } from '../contracts/middleware.ts';
import type { MiddlewareChain } from '../middleware/chain.ts';
import { noteMiddleware } from '../observation/observed-middleware.ts';
import { computeDependencyHash } from './builds/build-identity.ts';
import type { OperationLane } from './lane/lane.ts';
import type { RuntimeServices } from './parts.ts';

/** Middleware for one operation, whose result is made from the dependencies. */
export function createChain(
  {
    services,
    lane,
  }: {
    readonly services: Pick<RuntimeServices, 'getMiddlewareLogger'>;
    readonly lane: Pick<OperationLane, 'running'>;
  },
  middleware: readonly ResolvedMiddleware[],
  runtime: KernelRuntime,
  dependencies: readonly Dependency[],
): MiddlewareChain {
  const { getMiddlewareLogger } = services;
  // Read once, here: the chain has to be created while its operation is the running one, or its
  // middleware stays unwrapped or reports to another.
  const notes = lane.running?.root?.notes;
  return {
    middleware: notes ? middleware.map((entry) => noteMiddleware(entry, notes)) : middleware,
    runtime,
    dependencies,
    dependencyHash: computeDependencyHash(dependencies),
    getMiddlewareLogger,
  };
}

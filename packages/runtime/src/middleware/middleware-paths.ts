/*
 * Asks the resolve hook of the enabled middleware, one after another, which files a model depends
 * on, and gathers the answers in a set that ends up as one sorted list. The first hook that throws
 * ends the discovery with a KernelBuildError, which names the middleware and keeps the original
 * error as its cause.
 */
import { assertRootedPath, messageOf } from '@zorlen/core';
import type { KernelLogger, KernelRuntime } from '../contracts/kernel-runtime.ts';
import type { KernelSourceRequest } from '../contracts/kernel.ts';
import type { ResolvedMiddleware } from '../contracts/middleware.ts';
import { KernelBuildError } from '../kernel-services/kernel-issues.ts';

/** The files that middleware reads for a model besides its own, each once and in ascending order. */
export async function discoverMiddlewarePaths(
  input: KernelSourceRequest,
  middleware: readonly ResolvedMiddleware[],
  { signal, filesystem }: Pick<KernelRuntime, 'signal' | 'filesystem'>,
  getMiddlewareLogger: (id: string, name: string) => KernelLogger,
): Promise<readonly string[]> {
  const paths = new Set<string>();
  for (const { id, middleware: implementation, options, enabled } of middleware) {
    if (!enabled) continue;
    const logger = getMiddlewareLogger(id, implementation.name);
    const services = { signal, logger, filesystem, options };
    try {
      // The hook is optional and may also return nothing; both count as no declarations.
      const declarations = (await implementation.resolve?.(input, services)) ?? [];
      // Within the try, so that a path that is refused is also reported under the middleware that
      // declared it.
      for (const { path } of declarations) paths.add(assertRootedPath(path));
    } catch (error) {
      const message = `Middleware dependency error in ${implementation.name}: ${messageOf(error)}`;
      throw new KernelBuildError(
        [{ message, code: 'MIDDLEWARE_FAILED', type: 'kernel', severity: 'error' }],
        { cause: error },
      );
    }
  }
  return [...paths].toSorted();
}

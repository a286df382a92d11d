import type { KernelLogger } from '../contracts/kernel-runtime.ts';
import type { MiddlewareImplementation } from '../contracts/middleware.ts';
import type { ResolvedMiddleware } from '../host/parts.ts';
import { createMiddlewareRuntime, type MiddlewareOperation } from './middleware-runtime.ts';

type Hook = 'wrapDescribe' | 'wrapEvaluate' | 'wrapRender' | 'wrapExport';
type HandlerOf<Name extends Hook> = Parameters<NonNullable<MiddlewareImplementation[Name]>>[1];

/** Puts the middleware around an operation of the kernel, the first one outermost. */
export function wrapWithMiddleware<Name extends Hook>(
  hook: Name,
  handler: HandlerOf<Name>,
  middleware: readonly ResolvedMiddleware[],
  operation: MiddlewareOperation,
  getLogger: (id: string, name: string) => KernelLogger,
): HandlerOf<Name> {
  type Wrap = (...args: [unknown, unknown, unknown]) => unknown;
  return middleware.reduceRight<unknown>((next, entry) => {
    const implementation = entry.middleware;
    const wrap = implementation[hook] as Wrap | undefined;
    if (!wrap) return next;
    return (input: unknown) => {
      const logger = getLogger(entry.id, implementation.name);
      const runtime = createMiddlewareRuntime(entry, operation, logger);
      return wrap.call(implementation, input, next, runtime);
    };
  }, handler) as HandlerOf<Name>;
}

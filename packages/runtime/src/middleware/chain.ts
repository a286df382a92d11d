/*
 * Builds one function out of a kernel's handler and the middleware that has a given hook, each
 * layer receiving the next as its handler. Loggers and runtimes are made anew whenever a layer is
 * called. The enabled flag isn't looked at, so the list must already be narrowed to what takes
 * part.
 */
import type { KernelLogger } from '../contracts/kernel-runtime.ts';
import type { MiddlewareImplementation, ResolvedMiddleware } from '../contracts/middleware.ts';
import { createMiddlewareRuntime, type MiddlewareOperation } from './middleware-runtime.ts';

type Hook = 'wrapDescribe' | 'wrapEvaluate' | 'wrapRender' | 'wrapExport';
/**
 * The second argument of a hook is the handler that it wraps.
 */
type HandlerOf<Name extends Hook> = Parameters<NonNullable<MiddlewareImplementation[Name]>>[1];

export interface MiddlewareChain extends MiddlewareOperation {
  /** The middleware in its order: the first is the outermost. */
  readonly middleware: readonly ResolvedMiddleware[];
  getMiddlewareLogger(id: string, name: string): KernelLogger;
}

/** Puts middleware around an operation of a kernel. */
export function wrapWithMiddleware<Name extends Hook>(
  hook: Name,
  handler: HandlerOf<Name>,
  chain: MiddlewareChain,
): HandlerOf<Name> {
  type Wrap = (...args: [unknown, unknown, unknown]) => unknown;
  // Starts from the last entry, so with a and b, b wraps the handler and a wraps b.
  return chain.middleware.reduceRight<unknown>((next, entry) => {
    const { id, middleware } = entry;
    const wrap = middleware[hook] as Wrap | undefined;
    if (!wrap) return next;
    return (input: unknown) => {
      const logger = chain.getMiddlewareLogger(id, middleware.name);
      return wrap.call(middleware, input, next, createMiddlewareRuntime(entry, chain, logger));
    };
  }, handler) as HandlerOf<Name>;
}

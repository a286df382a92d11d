/*
 * Wraps the hooks that a middleware has, so that the time spent in its own code adds up under its
 * id in the operation's notes. The clock pauses while a hook waits for next, and the entry comes
 * back as a copy with the measured hooks in place.
 */
import type { MiddlewareImplementation, ResolvedMiddleware } from '../contracts/middleware.ts';
import type { OperationNotes } from './operation-notes.ts';

const hooks = ['wrapDescribe', 'wrapEvaluate', 'wrapRender', 'wrapExport'] as const;

type Wrap = (
  input: unknown,
  next: (input: unknown) => Promise<unknown>,
  runtime: unknown,
) => Promise<unknown>;

/** Notes the time that middleware takes itself, without that of what it wraps. */
export function noteMiddleware(
  entry: ResolvedMiddleware,
  { middleware: times }: OperationNotes,
): ResolvedMiddleware {
  const { id, middleware } = entry;
  const noteSince = (start: number) => {
    times.set(id, (times.get(id) ?? 0) + performance.now() - start);
  };
  const measured =
    (wrap: Wrap): Wrap =>
    async (input, next, runtime) => {
      // Moved forward after each next: 5 ms before it, 100 ms inside and 3 ms after are noted as 5
      // + 3 = 8.
      let start = performance.now();
      const measuredNext = async (inner: unknown) => {
        noteSince(start);
        try {
          return await next(inner);
        } finally {
          // In a finally, so that a middleware that catches a failure of next isn't charged for
          // the inner time.
          start = performance.now();
        }
      };
      try {
        // The hook was taken off its object, so this has to be passed along.
        return await wrap.call(middleware, input, measuredNext, runtime);
      } finally {
        noteSince(start);
      }
    };
  const wraps = hooks.flatMap((hook) => {
    const wrap = middleware[hook] as Wrap | undefined;
    return wrap ? [[hook, measured(wrap)]] : [];
  });
  const { completeParameters: complete } = middleware;
  const completeParameters: typeof complete = async (input, services) => {
    const start = performance.now();
    try {
      return await complete!.call(middleware, input, services);
    } finally {
      noteSince(start);
    }
  };
  const observed: MiddlewareImplementation = {
    ...middleware,
    ...Object.fromEntries(wraps),
    ...(complete && { completeParameters }),
  };
  return { ...entry, middleware: observed };
}

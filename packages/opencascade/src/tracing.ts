import type { SpanTracer } from '@zorlen/runtime';
import { createKernelLibraryTracer } from '@zorlen/runtime/kernel-services';
import type { OpenCascadeInstance } from './instance.ts';

export interface OcTracingSummary {
  /** Records the calls since the last flush as the span "oc.summary". */
  flush(): void;
}

/** Records what model code calls of an instance that is already wrapped for it. */
export function wrapOcWithTracing(
  oc: OpenCascadeInstance,
  tracer: SpanTracer,
  { mode }: { readonly mode: 'summary' | 'per-call' },
): { readonly tracedInstance: OpenCascadeInstance; readonly summary: OcTracingSummary } {
  const { tracedLibrary, emitSummary } = createKernelLibraryTracer({
    library: oc,
    tracer,
    mode,
    policy: { name: 'oc' },
  });
  return { tracedInstance: tracedLibrary, summary: { flush: emitSummary } };
}

interface TracedContext {
  readonly tracingSummary?: OcTracingSummary | undefined;
}

/** Counts the calls of a kernel operation in a summary of their own, not in that of the next evaluation. */
export function flushOcTracingAfter<Input, Runtime, Context extends TracedContext, Result>(
  operation: (input: Input, runtime: Runtime, context: Context) => Result | Promise<Result>,
): (input: Input, runtime: Runtime, context: Context) => Promise<Result> {
  return async (input, runtime, context) => {
    try {
      return await operation(input, runtime, context);
    } finally {
      context.tracingSummary?.flush();
    }
  };
}

import type { SpanTracer } from '@zorlen/runtime';
import { createKernelLibraryTracer, type LibraryTraceMode } from '@zorlen/runtime/kernel-services';
import type { OpenCascadeInstance } from './instance.ts';

export interface TracedInstance {
  /** What model code is given in place of the instance. */
  readonly tracedInstance: OpenCascadeInstance;
  /** What stands behind a value that the model gives back. */
  unwrap(value: unknown): unknown;
  readonly summary: OcTracingSummary;
}

export interface OcTracingSummary {
  /** Records the calls since the last flush as the span "oc.summary". */
  flush(): void;
}

/** Records what model code calls, unless the mode is "off". */
export function wrapOcWithTracing(
  oc: OpenCascadeInstance,
  tracer: SpanTracer,
  { mode }: { readonly mode: LibraryTraceMode },
): TracedInstance {
  const { tracedLibrary, unwrap, emitSummary } = createKernelLibraryTracer({
    library: oc,
    tracer,
    mode,
    policy: { name: 'oc' },
  });
  return { tracedInstance: tracedLibrary, unwrap, summary: { flush: emitSummary } };
}

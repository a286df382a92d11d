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

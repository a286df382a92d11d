import type { SpanAttributes, SpanTracer } from '../contracts/kernel-runtime.ts';

/** Records how long the work takes, whether it succeeds or not. */
export async function withinSpan<Value>(
  tracer: SpanTracer,
  name: string,
  attributes: SpanAttributes,
  work: () => Promise<Value>,
): Promise<Value> {
  const span = tracer.startSpan(name, attributes);
  try {
    return await work();
  } finally {
    span.end();
  }
}

import type { TelemetrySpan } from '../contracts/document-protocol/notifications.ts';
import type { Span, SpanAttributes, SpanTracer } from '../contracts/kernel-runtime.ts';

/** Records spans while somebody wants them. Those that start within a root span belong to it. */
export interface WorkerTracer extends SpanTracer {
  /** Operations run one at a time, and so do their spans. */
  startRootSpan(name: string, attributes?: SpanAttributes): Span;
  /** The spans that have ended since the last time. */
  takeSpans(): readonly TelemetrySpan[];
}

/** More is dropped, oldest first: nobody takes them. */
const mostSpans = 10_000;

export function createTracer({ isOn }: { readonly isOn: boolean }): WorkerTracer {
  if (!isOn) {
    const span: Span = { end() {} };
    return { startSpan: () => span, startRootSpan: () => span, takeSpans: () => [] };
  }
  let spans: TelemetrySpan[] = [];
  let count = 0;
  let rootId: string | undefined;

  const startSpan = (id: string, name: string, attributes?: SpanAttributes): Span => {
    const start = performance.now();
    const parentId = rootId;
    return {
      end(endAttributes) {
        spans.push({
          id,
          ...(parentId !== undefined && { parentId }),
          name,
          startedAt: performance.timeOrigin + start,
          duration: performance.now() - start,
          attributes: { ...attributes, ...endAttributes },
        });
        if (spans.length > mostSpans) spans.shift();
      },
    };
  };
  const nextId = () => String((count += 1));

  return {
    startSpan: (name, attributes) => startSpan(nextId(), name, attributes),
    startRootSpan(name, attributes) {
      const id = nextId();
      const span = startSpan(id, name, attributes);
      rootId = id;
      return {
        end(endAttributes) {
          rootId = undefined;
          span.end(endAttributes);
        },
      };
    },
    takeSpans() {
      const taken = spans;
      spans = [];
      return taken;
    },
  };
}

import type { Span, SpanTracer } from '../contracts/kernel-runtime.ts';
import type {
  MiddlewareFacts,
  OperationFacts,
  ParameterFacts,
} from '../contracts/operation-facts.ts';

/** What is noted of an operation while it runs, when somebody wants to know. Times are milliseconds. */
export interface OperationNotes {
  /** How long the operation waited. */
  readonly queue: number;
  readonly phases: Map<string, number>;
  /** The time that each middleware took itself, by id. */
  readonly middleware: Map<string, number>;
  bundler?: string;
  triangles?: number;
  parameters?: ParameterFacts;
}

export function createOperationNotes(queue: number): OperationNotes {
  return { queue, phases: new Map(), middleware: new Map() };
}

export function factsOf(
  { phases, middleware, ...notes }: OperationNotes,
  settled: Pick<OperationFacts, 'execution' | 'cold' | 'reuse' | 'plugin'>,
): OperationFacts {
  return {
    ...notes,
    ...settled,
    ...(phases.size > 0 && { phases: Object.fromEntries(phases) }),
    ...(middleware.size > 0 && { middleware: middlewareFactsOf(middleware) }),
  };
}

function middlewareFactsOf(times: ReadonlyMap<string, number>): MiddlewareFacts {
  const slowestFirst = [...times].toSorted(([, first], [, second]) => second - first);
  const [slowestId, slowest] = slowestFirst[0]!;
  const total = times.values().reduce((sum, time) => sum + time, 0);
  return { total, slowestId, slowest, ran: [...times.keys()] };
}

/** Adds up how long the phases take that spans tell of, and notes who bundles. */
export function noteSpans(
  tracer: SpanTracer,
  currentNotes: () => OperationNotes | undefined,
): SpanTracer {
  return {
    startSpan(name, attributes): Span {
      const span = tracer.startSpan(name, attributes);
      const notes = currentNotes();
      const { phase, 'bundler.id': bundler } = attributes ?? {};
      if (notes && typeof bundler === 'string') notes.bundler = bundler;
      if (!notes || typeof phase !== 'string') return span;

      const start = performance.now();
      return {
        end(endAttributes) {
          notes.phases.set(phase, (notes.phases.get(phase) ?? 0) + performance.now() - start);
          span.end(endAttributes);
        },
      };
    },
  };
}

import type { SpanTracer } from '../contracts/kernel-runtime.ts';
import { isPromiseLike } from '../diagnostics/traced-values.ts';
import { traceLibrary, type AroundCall } from './traced-library.ts';

/** "summary" counts calls; "per-call" also records a span for each, which slows models with many. */
export type LibraryTraceMode = 'off' | 'summary' | 'per-call';

export interface LibraryTracePolicy {
  /** Begins the names of all spans: "manifold" gives "manifold.summary". */
  readonly name: string;
  /** Leaves out calls that are too many or too small to tell anything, by names such as "Vector.add". */
  isRecorded?(call: string): boolean;
}

export interface LibraryTracerOptions<Library extends object> {
  readonly library: Library;
  readonly tracer: SpanTracer;
  readonly mode?: LibraryTraceMode | undefined;
  readonly policy: LibraryTracePolicy;
  /** What calls belong to outside of `inScope`. */
  readonly defaultScope?: string;
}

export interface KernelLibraryTracer<Library> {
  /** What model code is given in place of the library. */
  readonly tracedLibrary: Library;
  /** What a model returned, as the library knows it. */
  unwrap(value: unknown): unknown;
  /** Counts the calls until the work is done under a name of their own. */
  inScope<Result>(scope: string, work: () => Result | Promise<Result>): Promise<Result>;
  /** Records one span for each scope that had calls since the last summary. */
  emitSummary(): void;
}

/** Records which functions of its library a kernel's models call, and how long they take. */
export function createKernelLibraryTracer<Library extends object>({
  library,
  tracer,
  mode = 'off',
  policy,
  defaultScope = 'model',
}: LibraryTracerOptions<Library>): KernelLibraryTracer<Library> {
  if (mode === 'off') {
    return {
      tracedLibrary: library,
      unwrap: (value) => value,
      inScope: async (_scope, work) => work(),
      emitSummary() {},
    };
  }
  let scope = defaultScope;
  const countsByScope = new Map<string, Record<string, number>>();

  const aroundCall: AroundCall = (call, run) => {
    if (policy.isRecorded?.(call) === false) return run();
    const counts = countsByScope.get(scope) ?? {};
    countsByScope.set(scope, counts);
    const span =
      mode === 'per-call' ? tracer.startSpan(`${policy.name}.${call}`, { scope }) : undefined;
    const start = performance.now();
    return runAndThen(run, () => {
      span?.end();
      add(counts, `calls.${call}`, 1);
      add(counts, `milliseconds.${call}`, performance.now() - start);
    });
  };
  const traced = traceLibrary(library, aroundCall);

  return {
    tracedLibrary: traced.library,
    unwrap: traced.unwrap,
    async inScope(name, work) {
      const outer = scope;
      scope = name;
      try {
        return await work();
      } finally {
        scope = outer;
      }
    },
    emitSummary() {
      for (const [name, counts] of countsByScope) {
        tracer.startSpan(`${policy.name}.summary`, { scope: name, ...counts }).end();
      }
      countsByScope.clear();
    },
  };
}

function add(counts: Record<string, number>, name: string, amount: number): void {
  counts[name] = (counts[name] ?? 0) + amount;
}

/** Calls `end` once, when the work is done: for a promise, when it settles. */
function runAndThen<Result>(run: () => Result, end: () => void): Result {
  let result: Result;
  try {
    result = run();
  } catch (error) {
    end();
    throw error;
  }
  if (isPromiseLike(result)) return Promise.resolve(result).finally(end) as Result;
  end();
  return result;
}

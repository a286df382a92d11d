import type { OperationHooks } from '../library/operation-hooks.ts';

interface Times {
  elapsed: number;
  calls: number;
}

/** An operation, and how many milliseconds its runs took together. */
export type OperationTimes = Readonly<Times> & { readonly operation: string };

/** Tells which operations a build spent its time on. What was answered from an earlier build takes none. */
export function meterOperations(inner: OperationHooks) {
  const totals = new Map<string, Times>();

  const cache: OperationHooks = {
    ...inner,
    operation(request) {
      return inner.operation({
        ...request,
        compute() {
          const start = performance.now();
          try {
            return request.compute();
          } finally {
            const total = totals.getOrInsertComputed(request.op, () => ({ elapsed: 0, calls: 0 }));
            total.elapsed += performance.now() - start;
            total.calls += 1;
          }
        },
      });
    },
  };

  return {
    cache,
    costliest: (limit: number): readonly OperationTimes[] =>
      [...totals]
        .toSorted(([, one], [, other]) => other.elapsed - one.elapsed)
        .slice(0, limit)
        .map(([operation, { elapsed, calls }]) => ({
          operation,
          elapsed: Math.round(elapsed * 10) / 10,
          calls,
        })),
  };
}

import { randomUuid } from '@zorlen/core';
import type { SettledScope } from '../compute/publication-scopes.ts';
import type { ComputeCapability } from '../contracts/compute.ts';
import type { SpanTracer } from '../contracts/kernel-runtime.ts';
import type { OperationLane } from './lane/lane.ts';
import type { ComputeHost } from './parts.ts';

/** The reuse of results for one operation, which notes how much it was worth. */
export function createComputeRuntime(
  compute: ComputeHost,
  lane: Pick<OperationLane, 'running'>,
  signal: AbortSignal,
): ComputeCapability {
  const root = lane.running?.root;
  const hold = root?.transient === true;
  const capability = compute.capability(signal, randomUuid(), { hold });
  if (capability.status === 'off') return capability;
  return {
    ...capability,
    async evaluate(evaluation) {
      let computing: Promise<unknown> | undefined;
      try {
        const result = await capability.evaluate({
          ...evaluation,
          compute(input) {
            const value = Promise.try(() => evaluation.compute(input));
            computing = value;
            return value;
          },
        });
        if (root && root.reuse !== 'computed') root.reuse = result.source;
        return result;
      } finally {
        // An abort ends the wait for a result at once, but no kernel can begin anything else before it has stopped.
        await computing?.catch(() => undefined);
      }
    },
  };
}

/** Tells what became of the results that a kernel kept itself. */
export function traceSettledScope(
  tracer: SpanTracer,
  { operationId, generation, settlement }: SettledScope,
): void {
  const { status, published, omitted, conflicts, reason } = settlement;
  tracer.startSpan('kernel.compute.reuse', { operationId }).end({
    ...(generation !== undefined && { generation }),
    status,
    published: published.length,
    omitted: omitted.length,
    conflicts: conflicts.length,
    ...(reason !== undefined && { reason }),
  });
}

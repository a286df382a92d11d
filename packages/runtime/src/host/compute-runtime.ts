import { randomUuid } from '@zorlen/core';
import type { ComputeCapability } from '../compute/contract.ts';
import type { ComputeHost } from './parts.ts';
import type { OperationLane } from './state.ts';

/** The reuse of results for one operation, which notes how much it was worth. */
export function createComputeRuntime(
  compute: ComputeHost,
  lane: Pick<OperationLane, 'running'>,
  signal: AbortSignal,
): ComputeCapability {
  const capability = compute.capability(signal, randomUuid());
  const root = lane.running?.root;
  if (!root || capability.status === 'off') return capability;
  return {
    ...capability,
    async evaluate(evaluation) {
      const result = await capability.evaluate(evaluation);
      if (root.reuse !== 'computed') root.reuse = result.source;
      return result;
    },
  };
}

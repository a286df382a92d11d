import type { StartedKernel } from '../contracts/kernel.ts';
import type { OperationFacts } from '../contracts/operation-facts.ts';
import { heapFacts } from './heap-facts.ts';
import type { ResidentSampler } from './resident-sampler.ts';

/** What was observed of an operation. */
export interface Observation {
  readonly facts: OperationFacts;
  /** The kernel works in a child process, whose size takes a moment to tell. */
  readonly sampleChild?: () => Promise<number | undefined> | number | undefined;
}

/** What a kernel host runs as. */
export const hostRealm = 'utility';

export function observeHeap(
  facts: OperationFacts,
  kernel: StartedKernel | undefined,
  sampler: Pick<ResidentSampler, 'latest'>,
): Observation {
  const { operations, context } = kernel ?? {};
  const { observedHeapBytes, heapBytes, observedChildResidentBytes } = operations ?? {};
  const heap = heapFacts({
    observedHeapBytes: observedHeapBytes && (() => observedHeapBytes(context)),
    heapBytes: heapBytes && (() => heapBytes(context)),
    observesChild: observedChildResidentBytes !== undefined,
    realm: hostRealm,
    resident: () => sampler.latest,
  });
  const isChildUnknown = heap.heapSource === 'none' && observedChildResidentBytes !== undefined;
  return {
    facts: { ...facts, ...heap },
    ...(isChildUnknown && { sampleChild: () => observedChildResidentBytes(context) }),
  };
}

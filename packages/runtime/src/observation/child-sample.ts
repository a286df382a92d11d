import { waitAtMost } from '@zorlen/core';
import type { OperationFacts } from '../contracts/operation-facts.ts';
import { isSize } from './heap-facts.ts';

export interface PostedFacts {
  readonly operationId: string;
  readonly facts: OperationFacts;
}

/** Milliseconds. Facts are joined with their operation for five seconds. */
export const childSampleBound = 1000;

/** Adds the size of the kernel's child process to the facts, if it is known in time. */
export async function postWithChildSample(
  { operationId, facts }: PostedFacts,
  sampleChild: () => Promise<number | undefined> | number | undefined,
  post: (posted: PostedFacts) => void,
): Promise<void> {
  let heapBytes: number | undefined;
  const sampling = async () => {
    heapBytes = await sampleChild();
  };
  await waitAtMost(childSampleBound, sampling()).catch(() => undefined); // it tells no size
  const childFacts = isSize(heapBytes) && ({ heapBytes, heapSource: 'child' } as const);
  post({ operationId, facts: { ...facts, ...childFacts } });
}

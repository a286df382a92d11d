import type { DescribeRequest, DescribeResult } from '../../contracts/document-protocol/calls.ts';
import { entryPathOf } from '../sources/geometry-file.ts';
import { createOperationOwner, writeStage, type DocumentWork } from './document-work.ts';

export type Describe = (request: DescribeRequest, signal?: AbortSignal) => Promise<DescribeResult>;

/** Tells a model's parameters. No document is opened or changed. */
export function createDescribe(work: DocumentWork): Describe {
  return ({ operationId, file, resolution, stage }, signal) => {
    const describe = async (): Promise<DescribeResult> => {
      signal?.throwIfAborted();
      if (stage) await writeStage(work, stage);
      signal?.throwIfAborted();
      await work.revisions.revalidateRetainedFiles();
      const owner = createOperationOwner(work, file, 'request');
      const described = await work.parameters.getParametersInLane(owner, resolution);
      const kernelId = owner.binding?.kernel.entry.id;
      if (!described.success) return { ...described, ...(kernelId !== undefined && { kernelId }) };
      const { data: parameters, issues } = described;
      return { success: true, kernelId: kernelId!, parameters, issues };
    };
    const attributes = { file: entryPathOf(file) };
    const root = { operation: 'describe', operationId, attributes } as const;
    return work.lane.enqueueOperation(describe, signal, root);
  };
}

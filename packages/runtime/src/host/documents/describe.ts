import type { DescribeRequest, DescribeResult } from '../../contracts/document-protocol/calls.ts';
import { entryPathOf } from '../sources/geometry-file.ts';
import { createOperationOwner, writeStage, type DocumentWork } from './document-work.ts';

export type Describe = (request: DescribeRequest, signal?: AbortSignal) => Promise<DescribeResult>;

/** Other operations want their turn, however often files change. */
const mostTries = 3;

/** Tells a model's parameters. No document is opened or changed. */
export function createDescribe(work: DocumentWork): Describe {
  return async ({ stage, ...request }, signal) => {
    const { operationId, file } = request;
    const attributes = { file: entryPathOf(file) };
    const root = { operation: 'describe', operationId, attributes } as const;
    for (let tries = 1; ; tries += 1) {
      const describe = async () => {
        signal?.throwIfAborted();
        if (stage && tries === 1) await writeStage(work, stage);
        signal?.throwIfAborted();
        return tries < mostTries ? describeUnchanged(work, request) : describeAsItIs(work, request);
      };
      const described = await work.lane.enqueueOperation(describe, signal, root);
      if (described) return described;
    }
  };
}

type ModelRequest = Omit<DescribeRequest, 'stage'>;

/**
 * Gives nothing when files have changed. Then the documents that are made from them are evaluated first: a client can
 * tell an evaluation that never ends, but not that its host is busy with a description.
 */
async function describeUnchanged(
  work: DocumentWork,
  request: ModelRequest,
): Promise<DescribeResult | undefined> {
  const changed = new Set(await work.revisions.revalidateRetainedFiles());
  const described = changed.size === 0 ? await describeModel(work, request) : undefined;
  for (const path of work.lane.running!.changedPaths) changed.add(path);
  if (changed.size === 0) return described;
  work.watch.changes.emit({ paths: [...changed], written: { by: undefined } });
  return undefined;
}

async function describeAsItIs(work: DocumentWork, request: ModelRequest): Promise<DescribeResult> {
  await work.revisions.revalidateRetainedFiles();
  return describeModel(work, request);
}

async function describeModel(
  work: DocumentWork,
  { file, resolution }: ModelRequest,
): Promise<DescribeResult> {
  const owner = await createOperationOwner(work, file, 'request');
  const described = await work.parameters.getParametersInLane(owner, resolution);
  const kernelId = owner.binding?.kernel.entry.id;
  if (!described.success) return { ...described, ...(kernelId !== undefined && { kernelId }) };
  const { data: parameters, issues } = described;
  return { success: true, kernelId: kernelId!, parameters, issues };
}

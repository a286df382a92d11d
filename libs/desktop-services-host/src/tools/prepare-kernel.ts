import type { ToolInvocation, ToolResult } from '@zorlen/chat';
import { codeOf, isPlainRecord, messageOf } from '@zorlen/core';
import type { MainRequests } from '../main-requests.ts';

export type PrepareKernel = MainRequests['prepareNativeKernel'];

/** Makes a kernel ready that has programs of its own to download. */
export async function invokePrepareKernel(
  prepare: PrepareKernel,
  { input, signal, onUpdate }: ToolInvocation,
): Promise<ToolResult> {
  const kernel = isPlainRecord(input) ? input['kernel'] : undefined;
  if (typeof kernel !== 'string' || kernel === '') {
    return failed('INVALID_INPUT', 'prepare_kernel needs { "kernel": "<name>" }.');
  }
  try {
    const outcome = await prepare(
      { kernel },
      {
        signal,
        onProgress: (report) => onUpdate?.({ content: contentOf(report), isError: false }),
      },
    );
    return { content: contentOf(outcome), isError: outcome.status !== 'ready' };
  } catch (error) {
    return failed(codeOf(error) ?? 'PREPARE_KERNEL_FAILED', messageOf(error));
  }
}

function failed(errorCode: string, message: string): ToolResult {
  return { content: { errorCode, message }, isError: true };
}

/** Takes progress and outcomes as plain data, since both come over a port. */
function contentOf(report: unknown): ToolResult['content'] {
  return structuredClone(report) as ToolResult['content'];
}

import { messageOf } from '@zorlen/core';
import { PythonWorkerError, type PythonIssue } from '@zorlen/native-kernels';
import { KernelBuildError } from '@zorlen/runtime/kernel-services';
import type { KernelIssue } from '@zorlen/types';

export class Build123dKernelError extends KernelBuildError {}

/** What the person is told of a failure. */
export function issuesOf(error: unknown, entryPath?: string): readonly KernelIssue[] {
  if (error instanceof Build123dKernelError) return error.issues;
  if (error instanceof PythonWorkerError) return error.issues.map(toKernelIssue);
  const location = { fileName: entryPath ?? '', startLineNumber: 1, startColumn: 1 };
  return [
    {
      message: messageOf(error),
      code: 'RUNTIME',
      type: 'runtime',
      severity: 'error',
      ...(entryPath !== undefined && { location }),
    },
  ];
}

function toKernelIssue({
  code: pythonCode,
  type: pythonType,
  location,
  stackFrames,
  ...issue
}: PythonIssue): KernelIssue {
  const isCompilation = pythonType === 'syntax' || pythonType === 'validation';
  return {
    ...issue,
    ...(location && { location }),
    ...(stackFrames && { stackFrames }),
    code: 'RUNTIME',
    type: isCompilation ? 'compilation' : pythonType,
    details: { pythonCode, pythonType },
  };
}

/** Fails with what the person is told. */
export async function withKernelIssues<Result>(
  signal: AbortSignal,
  work: () => Promise<Result>,
  entryPath?: string,
): Promise<Result> {
  try {
    return await work();
  } catch (error) {
    signal.throwIfAborted();
    throw new Build123dKernelError(issuesOf(error, entryPath), { cause: error });
  }
}

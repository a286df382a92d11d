import { codeOf, messageOf } from '@zorlen/core';
import { FilesWantedError, KernelBuildError } from '@zorlen/runtime/kernel-services';
import type { KernelIssue } from '@zorlen/types';
import { runtimeDamaged } from '../sandbox/verify-resources.ts';
import { WorkerIssuesError, type WorkerIssue } from '../session/worker-issues.ts';

export interface KernelFailuresOptions {
  readonly kernelId: string;
  /** The kernel's own error, which carries what the person is told. */
  readonly KernelError: new (
    issues: readonly KernelIssue[],
    options?: ErrorOptions,
  ) => KernelBuildError;
  /** Issues keep the worker's own code and type under names that begin with it, such as "pythonCode". */
  readonly workerName: string;
}

export interface KernelFailures {
  /** What the person is told of a failure. */
  issuesOf(error: unknown, entryPath?: string): readonly KernelIssue[];
  /** Fails with the kernel's own error. */
  withKernelIssues<Result>(
    signal: AbortSignal,
    work: () => Promise<Result>,
    entryPath?: string,
  ): Promise<Result>;
}

/** Translates what goes wrong in a worker, or on the way to it. */
export function createKernelFailures({
  kernelId,
  KernelError,
  workerName,
}: KernelFailuresOptions): KernelFailures {
  const toKernelIssue = ({
    code,
    type,
    location,
    stackFrames,
    ...issue
  }: WorkerIssue): KernelIssue => ({
    ...issue,
    ...(location && { location }),
    ...(stackFrames && { stackFrames }),
    code: 'RUNTIME',
    type: type === 'syntax' || type === 'validation' ? 'compilation' : type,
    details: { [`${workerName}Code`]: code, [`${workerName}Type`]: type },
  });

  const issuesOf: KernelFailures['issuesOf'] = (error, entryPath) => {
    if (error instanceof KernelBuildError) return error.issues;
    if (error instanceof WorkerIssuesError) return error.issues.map(toKernelIssue);
    if (codeOf(error) === runtimeDamaged) return [damageIssue(error, kernelId)];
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
  };

  return {
    issuesOf,
    async withKernelIssues(signal, work, entryPath) {
      try {
        return await work();
      } catch (error) {
        signal.throwIfAborted();
        if (error instanceof FilesWantedError) throw error; // which the kernel's host understands
        throw new KernelError(issuesOf(error, entryPath), { cause: error });
      }
    },
  };
}

/** Preparing the kernel again repairs it. */
function damageIssue(error: unknown, kernelId: string): KernelIssue {
  return {
    message: messageOf(error),
    code: 'KERNEL_BINDING_FAILED',
    type: 'kernel',
    severity: 'error',
    details: { prepare: { tool: 'prepare_kernel', input: { kernel: kernelId } } },
  };
}

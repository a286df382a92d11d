/*
 * Turns whatever a build throws into issues that a person can read. Work runs inside
 * withKernelIssues, which catches the error, has issuesOf sort it by its kind and throws a
 * Build123dKernelError that carries the issues and the cause.
 */
import { codeOf, messageOf } from '@zorlen/core';
import { PythonWorkerError, runtimeDamaged, type PythonIssue } from '@zorlen/native-kernels';
import { KernelBuildError } from '@zorlen/runtime/kernel-services';
import type { KernelIssue } from '@zorlen/types';
import { kernelId } from './identity.ts';

export class Build123dKernelError extends KernelBuildError {}

/** What the person is told of a failure. */
export function issuesOf(error: unknown, entryPath?: string): readonly KernelIssue[] {
  // Must come first: if calls of withKernelIssues are nested, the outer one passes on the issues
  // of the inner one unchanged.
  if (error instanceof Build123dKernelError) return error.issues;
  if (error instanceof PythonWorkerError) return error.issues.map(toKernelIssue);
  if (codeOf(error) === runtimeDamaged) return [damageIssue(error)];
  // Nothing is known of the place, so the start of the entry file stands for it. Without an
  // entryPath the location is left out altogether, and the empty name never shows.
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

/** Preparing the kernel again repairs it. */
function damageIssue(error: unknown): KernelIssue {
  return {
    message: messageOf(error),
    code: 'KERNEL_BINDING_FAILED',
    type: 'kernel',
    severity: 'error',
    details: { prepare: { tool: 'prepare_kernel', input: { kernel: kernelId } } },
  };
}

/**
 * Python's own code and type move into the details: a ZeroDivisionError of type "runtime" gets the
 * code RUNTIME and keeps its name as pythonCode. Types "syntax" and "validation" both become
 * "compilation".
 */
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
    // The await is needed here, since a promise returned without it would reject outside this try.
    return await work();
  } catch (error) {
    // A cancelled build rejects with the signal's reason and isn't reported as a fault of the
    // model.
    signal.throwIfAborted();
    throw new Build123dKernelError(issuesOf(error, entryPath), { cause: error });
  }
}

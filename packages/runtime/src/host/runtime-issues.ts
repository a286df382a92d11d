import { messageOf } from '@zorlen/core';
import type { KernelIssue, KernelIssueCode } from '@zorlen/types';
import { issues } from '../contracts/document-protocol/values.ts';
import type { KernelFailure } from '../contracts/results.ts';
import { stackOf } from '../diagnostics/stack-trace.ts';
import { FilesWantedError } from '../kernel-services/kernel-issues.ts';
import { endChance } from '../model-globals/chance.ts';
import { restoreBuiltIns } from '../model-globals/built-ins.ts';
import { endModelTimers } from '../model-globals/model-timers.ts';

/** What a person is told of anything thrown. */
export function errorToRuntimeIssues(error: unknown): readonly KernelIssue[] {
  const stack = stackOf(error);
  return (
    carriedIssues(error) ?? [
      {
        message: messageOf(error),
        code: 'RUNTIME',
        type: 'runtime',
        severity: 'error',
        ...(stack && { stack }),
      },
    ]
  );
}

/**
 * The issues that an error brings along, such as a kernel's build error. Rows of another form, such as those
 * of a schema library, are none: the protocol would refuse them.
 */
export function carriedIssues(error: unknown): readonly KernelIssue[] | undefined {
  const rows = (error as { readonly issues?: unknown } | null | undefined)?.issues;
  const carried = issues.safeParse(rows);
  return carried.success && carried.data.length > 0 ? (rows as KernelIssue[]) : undefined;
}

export function runtimeFailure(code: KernelIssueCode, message: string): KernelFailure {
  return { success: false, issues: [{ message, code, type: 'runtime', severity: 'error' }] };
}

/** A model's own faults are results; whatever else is thrown goes on. Nothing that a model did to the host stays. */
export async function withModelFaults<Result>(
  work: () => Promise<Result>,
): Promise<Result | KernelFailure> {
  try {
    return await work();
  } catch (error) {
    const issues = carriedIssues(error);
    const wanted = error instanceof FilesWantedError && { wantedFiles: error.wantedFiles };
    if (issues) return { success: false, issues, ...wanted };
    throw error;
  } finally {
    restoreBuiltIns();
    endModelTimers();
    endChance();
  }
}

import { createSerialQueue } from '@zorlen/core';
import type { KernelIssue } from '@zorlen/types';
import type { SmlibKernelContext } from './context.ts';
import { formatSmlibError } from './issues.ts';

type FormatError = (thrown: unknown) => KernelIssue;

export interface Warnings {
  /** What the library has warned of so far, each once, at the model's own lines. */
  toIssues(formatError?: FormatError): readonly KernelIssue[];
}

const inTurn = createSerialQueue();

/**
 * Runs model code or an operation, and frees the kernel objects that it made, except those that its result holds where
 * `keep` finds them. The process has one library, with one handler of warnings, one guard and one list of what was made, so all
 * take turns.
 */
export function runAlone<Result>(
  { library: { setWarningHandler }, host: { openScope, resetGuard } }: SmlibKernelContext,
  run: (warnings: Warnings, made: { readonly holdsAny: boolean }) => Promise<Result>,
  keep: (result: Result) => unknown = () => undefined,
): Promise<Result> {
  return inTurn(async () => {
    const warned = new Map<string, Error>();
    // The error has the stack, which leads to the model's line.
    setWarningHandler((text) => warned.getOrInsertComputed(text, () => new Error(text)));
    resetGuard();
    const scope = openScope();
    let kept: unknown;
    try {
      const toIssues = (formatError: FormatError = formatSmlibError) =>
        warned
          .values()
          .map((error) => toWarning(formatError(error)))
          .toArray();
      const result = await run({ toIssues }, scope);
      kept = keep(result);
      return result;
    } finally {
      scope.close(kept);
    }
  });
}

function toWarning({ message, stackFrames, location, details }: KernelIssue): KernelIssue {
  const { producer } = details ?? {};
  return {
    message,
    code: 'GEOMETRY_INVALID',
    type: 'kernel',
    severity: 'warning',
    ...(stackFrames && { stackFrames }),
    ...(location && { location }),
    ...(producer && { details: { producer } }),
  };
}

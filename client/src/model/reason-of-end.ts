import { OperationAbortedError, RuntimeTerminatedError } from '@zorlen/runtime/client';
import { reasonOf } from '../reason-of.ts';

/** What a host says before it ends by an error that nobody caught. */
const escapedError = /^worker-uncaught: (?=.)/s;

/** Where the memory is full, the system ends a large process, which then leaves neither a code nor a word. */
const endedBySystem =
  'Its process ended without telling why, most often for want of memory. Closing other programs or views may help.';

/** Why a kernel host has ended: most often for want of memory, which its exit code doesn't tell people. */
export function reasonOfEnd(error: unknown): string {
  // Examples and earlier points share one place, and who leaves a model there ends its exports.
  if (error instanceof OperationAbortedError) return 'Another model was opened before it was done.';
  if (!(error instanceof RuntimeTerminatedError)) return reasonOf(error);
  const { causeKind, detail: exit } = error;
  if (causeKind === 'explicit') return 'The model was stopped.';
  if (error.lackedMemory) return 'It needs more memory than there is for it.';
  const escaped = exit?.reason?.split(escapedError)[1];
  if (escaped !== undefined) return reasonOf(`An error ended it: ${escaped}`);
  if (exit?.phase === 'session' && exit.exitCode === undefined) return endedBySystem;
  return reasonOf(error);
}

import { RuntimeTerminatedError } from '@zorlen/runtime/client';
import { reasonOf } from '../reason-of.ts';

/** What a host says before it ends by an error that nobody caught. */
const escapedError = /^worker-uncaught: (?=.)/s;

/** Why a kernel host has ended: most often for want of memory, which its exit code doesn't tell people. */
export function reasonOfEnd(error: unknown): string {
  if (!(error instanceof RuntimeTerminatedError)) return reasonOf(error);
  const { causeKind, detail: exit } = error;
  if (causeKind === 'explicit') return 'The model was stopped.';
  if (error.lackedMemory) return 'It needs more memory than there is for it.';
  const escaped = exit?.reason?.split(escapedError)[1];
  return reasonOf(escaped === undefined ? error : `An error ended it: ${escaped}`);
}

import { KernelError } from '../kernel/errors.ts';

/** What a failure says where the kernel itself broke down: nothing about the sizes that it was given. */
export function _crashNote(error: unknown, operation: string): string | null {
  if (!(error instanceof KernelError)) return null;
  const crash = error.detail.indexOf('the kernel crashed');
  if (crash >= 0) {
    const reason = /\((.*)\)/s.exec(error.detail.slice(crash))?.[1];
    return `the kernel crashed in the ${operation}${reason ? ` (${reason})` : ''}`;
  }
  if (error.status !== 'SM_ERR_NULL_POINTER') return null;
  return `the kernel failed inside the ${operation} (it met a null pointer of its own)`;
}

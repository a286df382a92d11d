import { messageOf } from '@zorlen/core';

/** An error's message as a sentence, without the system's code for it. */
export function reasonOf(error: unknown): string {
  const reason = messageOf(error).replace(/^E[A-Z]+: /, '');
  const end = /[.!?]$/.test(reason) ? '' : '.';
  return reason.charAt(0).toUpperCase() + reason.slice(1) + end;
}

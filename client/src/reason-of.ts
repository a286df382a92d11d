import { messageOf } from '@zorlen/core';

/** The first letter, unless a path or the name of a file begins with it. */
const firstWord = /^\p{Ll}(?=[\p{L}\p{M}'’-]*[.,:;!?]*(?:\s|$))/u;

/** An error's message as a sentence, without the system's code for it. */
export function reasonOf(error: unknown): string {
  const message = messageOf(error);
  if (message.startsWith('ENOSPC: no space left')) return 'The disk is full.';
  const reason = message.replace(/^E[A-Z]+: /, '');
  const end = /[.!?]$/.test(reason) ? '' : '.';
  return reason.replace(firstWord, (word) => word.toUpperCase()) + end;
}

import { messageOf } from '@zorlen/core';

/** The first letter, unless a path or the name of a file begins with it. */
const firstWord = /^\p{Ll}(?=[\p{L}\p{M}'’-]*[.,:;!?]*(?:\s|$))/u;

/** What a geometry kernel says of a failure, without the words that are for programmers: those in front and in brackets. */
export function withoutKernelWords(message: string): string {
  const [, words] = /^KernelError: (.+?)(?: \(.*\))?$/s.exec(message) ?? [];
  return words ?? message;
}

/** An error's message as a sentence, without the system's code for it. */
export function reasonOf(error: unknown): string {
  const message = withoutKernelWords(messageOf(error));
  if (message.startsWith('ENOSPC: no space left')) return 'The disk is full.';
  if (message.startsWith('EROFS: ')) return 'This folder can only be read.';
  if (/^ENOENT: [^:]+: \.?$/.test(message)) return 'The folder isn’t there.'; // the project's own
  const reason = message.replace(/^E[A-Z]+: /, '').replace(/: \.?$/, ''); // the project's own folder has no path
  const end = /[.!?]$/.test(reason) ? '' : '.';
  return reason.replace(firstWord, (word) => word.toUpperCase()) + end;
}

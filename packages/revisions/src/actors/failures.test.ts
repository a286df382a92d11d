/*
 * Runs errors through reasonOf and compares the sentence a person gets. A known phrase counts in
 * the message or in its cause, and a message that matches no pattern comes back unchanged.
 */
import { expect, test } from 'vitest';
import { reasonOf } from './failures.ts';

test.each([
  [
    'Native Git failed fast-import.',
    'fatal: write error: No space left on device',
    'The disk is full.',
  ],
  ['ENOSPC: no space left on device, write', undefined, 'The disk is full.'],
  [
    'Native Git could not move refs/heads/main.',
    'fatal: cannot lock ref: Read-only file system',
    'This disk can only be read.',
  ],
  [
    'The project path is a bare repository; a revision store needs a work tree.',
    undefined,
    'This folder is where a project is kept for several computers. To work on it, open an empty folder, and choose this one there under “Backup”.',
  ],
  ['Some files are missing.', undefined, 'Some files are missing.'],
])('tells a person the reason behind "%s"', (message, printed, reason) => {
  // The printed text goes one level down, as the cause, so the fast-import row finds its reason
  // only there.
  const cause = printed === undefined ? {} : { cause: new Error(printed) };
  expect(reasonOf(new Error(message, cause))).toBe(reason);
});

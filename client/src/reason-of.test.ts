/*
 * Checks `reasonOf` with pairs of an error's message and the sentence that people read in its
 * place.
 */
import { expect, test } from 'vitest';
import { reasonOf } from './reason-of.ts';

// Leading codes such as `ENOENT: ` and `KernelError: ` are dropped, while `Standard_Failure: `
// stays. Brackets go at the end but not in the middle, a path at the start keeps its small letter,
// and a message that ends in an exclamation mark gets no full stop.
test.for([
  ['the disk is full', 'The disk is full.'],
  ['ENOENT: no such file', 'No such file.'],
  ['ENOSPC: no space left on device, write', 'The disk is full.'],
  ["EROFS: read-only file system, mkdir '.qiv'", 'This folder can only be read.'],
  ['ENOENT: no such file or directory: .', 'The folder isn’t there.'],
  ['EACCES: permission denied: ', 'Permission denied.'],
  ['ENOENT: no such file or directory: lid.scad', 'No such file or directory: lid.scad.'],
  ['openscad/parts/lid.scad is missing', 'openscad/parts/lid.scad is missing.'],
  ['lid.scad, line 3: a bracket is missing!', 'lid.scad, line 3: a bracket is missing!'],
  [
    'KernelError: The operation has no result, for example because a size is zero (BRep_API: command not done)',
    'The operation has no result, for example because a size is zero.',
  ],
  ['KernelError: Standard_Failure: a (b) c', 'Standard_Failure: a (b) c.'],
] as const)('"%s" becomes a sentence', ([message, reason]) => {
  expect(reasonOf(new Error(message))).toBe(reason);
});

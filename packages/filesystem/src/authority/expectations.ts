import { assertRootedPath, sameBytes } from '@zorlen/core';
import type { WritePrecondition } from '@zorlen/types';

/** An expectation on contents, or on the entry itself, which only a rename that follows no links can keep. */
export type RenamePrecondition =
  | Extract<WritePrecondition, { readonly expected: unknown }>
  | { readonly path: string; readonly expectedEntry: unknown };

/** The contents that preconditions expect by path, null where they expect no file. */
export function expectationsOf(
  preconditions: readonly RenamePrecondition[],
  operation: string,
): Map<string, Uint8Array | null> {
  const expectations = new Map<string, Uint8Array | null>();
  for (const precondition of preconditions) {
    const path = assertRootedPath(precondition.path);
    if ('expectedEntry' in precondition) {
      throw new TypeError('Entry expectations require the no-follow checked rename path.');
    }
    const { expected } = precondition;
    const known = expectations.get(path);
    if (known !== undefined && !isSameContent(known, expected)) {
      throw new TypeError(`Checked ${operation} aliases disagree for '${path}'.`);
    }
    expectations.set(path, expected);
  }
  return expectations;
}

function isSameContent(first: Uint8Array | null, second: Uint8Array | null): boolean {
  return first && second ? sameBytes(first, second) : first === second;
}

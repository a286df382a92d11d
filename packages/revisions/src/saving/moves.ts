// Rules that go on holding, although others have come into the folder, need to know which revisions Git has put there since
// they were looked at: a rebase puts many there, and each may have brought rules of its own.

import type { RevisionPort } from '../contract/port.ts';

/** Where a checkout stood when somebody looked at its files. */
export interface Standing {
  readonly head?: string | undefined;
  /** How far the list of all heads that were checked out went then. */
  readonly position: number;
}

/** A rebase checks out many. */
const MAX_REVISIONS_BETWEEN = 20;

/** What Git has done since with the checkout, whose head is another one now. The heads are those that came after the position. */
export function movesSince(
  port: Pick<RevisionPort, 'readRevision'>,
  { head: before }: Pick<Standing, 'head'>,
  now: string | undefined,
  heads: readonly string[],
) {
  const between = [...new Set(heads).difference(new Set([before, now]))];
  return {
    hasMoved: between.length > 0 || now !== before,
    /** The revisions whose files lay there meanwhile. */
    async *revisionsBetween(): AsyncGenerator<string> {
      for (const id of between.slice(-MAX_REVISIONS_BETWEEN)) {
        if (await port.readRevision(id)) yield id; // else it was cleaned up
      }
    },
  };
}

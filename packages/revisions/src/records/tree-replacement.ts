import { isPlainRecord } from '@zorlen/core';

/** Says that the files of a checkout are being replaced. It is gone once they are, or as they were. */
export interface TreeReplacement {
  /** Where the checkout stood when it began. */
  readonly branch?: string | undefined;
  readonly head?: string | undefined;
  /** Revisions with the files that lay there, and with those that are to. */
  readonly before: string;
  readonly target: string;
}

export function treeReplacementOf(json: unknown): TreeReplacement | null {
  if (!isPlainRecord(json)) return null;
  const { branch, head, before, target } = json;
  if (typeof before !== 'string' || typeof target !== 'string') return null;
  return {
    before,
    target,
    ...(typeof branch === 'string' && { branch }),
    ...(typeof head === 'string' && { head }),
  };
}

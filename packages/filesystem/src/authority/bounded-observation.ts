import { codeOf } from '@zorlen/core';
import type { NodeFsProvider } from '../disk/provider.ts';
import type { ObservationBudget } from '../disk/reads/observe.ts';
import { refusal } from '../errors.ts';

/** How much a checked operation looks at before it gives up. */
export const checkedRenameLimits = {
  entries: 10_000,
  /** The bytes of names and contents together; the contents are held in memory. */
  bytes: 64 * 1024 * 1024,
} as const;

/** Shared by all observations of one operation. */
export interface SharedBudget extends ObservationBudget {
  /** The path that the operation is about. */
  readonly from: string;
}

/** What was found at a path: a file's bytes, or null when nothing is there. */
export type Observation = Uint8Array | 'directory' | 'symlink' | 'other' | null;

export async function observeBounded(
  provider: NodeFsProvider,
  path: string,
  budget: SharedBudget,
): Promise<Observation> {
  const found = await withinLimits(budget.from, () => provider.observe(path, budget));
  if (found.kind === 'absent') return null;
  return found.kind === 'file' ? found.bytes : found.kind;
}

async function withinLimits<Result>(from: string, look: () => Promise<Result>): Promise<Result> {
  try {
    return await look();
  } catch (error) {
    const code = codeOf(error);
    if (code !== 'EFBIG' && code !== 'EOVERFLOW') throw error;
    throw refusal('EFBIG', 'too large to be checked', from, { cause: error });
  }
}

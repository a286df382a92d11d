import { removeForeignDirectories, type CommonDirectories } from './common-directories.ts';
import { findNewRepositories, type KnownRepositories } from './new-repositories.ts';
import { takeOutOfUse } from './take-out-of-use.ts';

/** What there was before a program, in a form that another process can be told. */
export interface KnownBefore {
  readonly repositories?: KnownRepositories;
  readonly commonDirectories?: CommonDirectories;
}

/** Takes all out of use that has come since then, and by which Git would run something. */
export async function disableNew(known: KnownBefore): Promise<void> {
  const { repositories, commonDirectories } = known;
  if (commonDirectories) await removeForeignDirectories(commonDirectories);
  const found = repositories ? await findNewRepositories(repositories, 'ever') : [];
  for (const path of found) await takeOutOfUse(path);
}

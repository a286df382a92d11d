import { open } from 'node:fs/promises';
import type { GitStore } from './store.ts';

interface KnownIndex {
  readonly checksum: string;
  readonly revisionId: string;
}

const knownIndexes = new WeakMap<GitStore, Map<string, KnownIndex>>();

/** Remembers that what is about to take the place of the index has just what the revision has. */
export async function rememberIndex(
  store: GitStore,
  { index, draft, revisionId }: Record<'index' | 'draft' | 'revisionId', string>,
): Promise<void> {
  const known = knownIndexes.getOrInsertComputed(store, () => new Map<string, KnownIndex>());
  const checksum = await checksumOf(draft);
  if (checksum === undefined) known.delete(index);
  else known.set(index, { checksum, revisionId });
}

/** The revision that the index has exactly, if nobody else has written it since that was remembered. */
export async function revisionInIndex(store: GitStore, index: string): Promise<string | undefined> {
  const known = knownIndexes.get(store)?.get(index);
  return known && (await checksumOf(index)) === known.checksum ? known.revisionId : undefined;
}

const checksumLength = 20; // bytes

/** Git ends each index with a digest of all that stands before. Nothing where the person has it write none. */
async function checksumOf(index: string): Promise<string | undefined> {
  await using file = await open(index);
  const { size } = await file.stat();
  const { buffer } = await file.read(Buffer.alloc(checksumLength), {
    position: Math.max(0, size - checksumLength),
  });
  return buffer.every((byte) => byte === 0) ? undefined : buffer.toString('hex');
}

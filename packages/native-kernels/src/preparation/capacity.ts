/*
 * Guards a preparation against a disk that is too small, before it starts and while it runs. The
 * first check adds up what the files need at worst and throws if the volume can't take it. The
 * second turns an error that a full disk has caused into the same STORE_EXHAUSTED refusal, since
 * space can still run out after the check has passed.
 */
import { codeOf } from '@zorlen/core';
import { admitCapacityWrite, measureCapacityDomain } from '@zorlen/filesystem/capacity';
import { megabytes } from '../acquisition/megabytes.ts';
import { unpackedBytesBound } from '../acquisition/unpack.ts';
import { PreparationError, type DependencyFile } from '../contract.ts';
import { blobKey } from '../store/blobs.ts';
import type { StoreLayout } from '../store/layout.ts';

/** Refuses what wouldn't fit, before anything is downloaded. */
export async function admit(
  owner: string,
  files: readonly DependencyFile[],
  layout: StoreLayout,
): Promise<void> {
  let bytes = 0;
  for (const file of files) {
    const isStored = (await blobKey(layout, file.integrity)) !== undefined;
    // Unpacked bytes count in either case, the download only if its blob isn't stored yet. A file
    // of 50 MB that unpacks to at most 200 MB counts 250 MB, or 200 MB when stored.
    bytes += unpackedBytesBound(file) + (isStored ? 0 : file.byteLength);
  }
  const measurement = await measureCapacityDomain({ kind: 'volume', path: layout.root });
  // Where free space can't be measured, the preparation goes on unchecked.
  if (measurement.outcome === 'unsupported') return;
  const decision = admitCapacityWrite({ measurement, request: { bytes, kind: 'cache' } });
  if (decision.decision === 'admit' || !('shortfallBytes' in decision)) return;
  const message = `Preparing ${owner} needs ${megabytes(bytes)} in ${layout.root} beyond the space kept free for project revisions; free ${megabytes(decision.shortfallBytes)} more. Run qiv prepare --gc to remove closures no Qiv installation uses, then try again.`;
  throw new PreparationError('STORE_EXHAUSTED', message);
}

/** Others fill the disk too. An error that a full disk has caused says so, wherever it was met. */
export function tellFullDisk(error: unknown, owner: string, { root }: StoreLayout): unknown {
  // The code may sit several causes deep, so the whole chain is searched. The new error keeps the
  // outermost one as its cause; without a match the caller gets back the very error it passed in.
  for (let cause = error; cause instanceof Error; cause = cause.cause) {
    if (!['ENOSPC', 'EDQUOT'].includes(codeOf(cause) ?? '')) continue;
    const message = `The disk became full while ${owner} was prepared in ${root}. Free some space, then prepare again: verified dependency files are kept.`;
    return new PreparationError('STORE_EXHAUSTED', message, { cause: error });
  }
  return error;
}

import { open, type FileHandle } from 'node:fs/promises';
import type { EntryReceipt } from '@zorlen/types';
import { streamChunkSize } from '../../byte-stream.ts';
import { refusal } from '../../errors.ts';
import { descriptorsAreReachable, reachOf } from '../descriptors.ts';
import { readChunk } from '../reads/read.ts';
import { createSynced } from '../writes/atomic-write.ts';
import { fillWithCopy, type Fill } from '../writes/fill.ts';
import type { Publisher } from '../writes/publish.ts';
import { openProved, type ImportGrant } from './import-source.ts';
import { measureLanded } from './landed.ts';

/** One file to be copied from a chosen source. */
export interface ImportCopy {
  readonly source: ImportGrant;
  /** The file's path inside the source. */
  readonly from: string;
  /** Where it goes. */
  readonly path: string;
  /** The size at which it was listed. */
  readonly size: number;
}

/** Copies files into the project as batch writes land; their receipts tell the facts of what landed. */
export function copyImportFiles(
  publisher: Publisher,
  copies: readonly ImportCopy[],
  signal: AbortSignal | undefined,
): Promise<EntryReceipt[]> {
  const writes = copies.map((copy) => ({ path: copy.path, fillTemporary: fillWithImport(copy) }));
  return publisher.publish(writes, signal);
}

function fillWithImport({ source, from, size }: ImportCopy): Fill {
  return async (sibling) => {
    await using file = await openProved(source, from, 'file');
    if (descriptorsAreReachable) {
      await fillWithCopy(reachOf(file.fd))(sibling);
    } else {
      await createSynced(sibling.path, sibling.permissions, (copy) =>
        copyFromDescriptor(file, copy, size),
      );
    }
    await using copy = await open(sibling.path);
    const facts = await measureLanded(copy, size);
    if (!facts) throw refusal('ESTALE', 'the import source changed since it was listed', from);
    return { receipt: { facts } };
  };
}

/** Stops soon after the listed size: a file that has grown is refused anyway. */
async function copyFromDescriptor(
  source: FileHandle,
  target: FileHandle,
  size: number,
): Promise<void> {
  for (let position = 0; position <= size;) {
    const chunk = await readChunk(source, position, streamChunkSize);
    if (chunk.length === 0) return;
    await target.writeFile(chunk); // continues where the last chunk ended
    position += chunk.length;
  }
}

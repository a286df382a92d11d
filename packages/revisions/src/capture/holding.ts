// What a tree holds of its files: small ones as they are, up to a limit, and of all others the ids under which the store
// has them. So a project may be larger than the memory.

import { sameBytes } from '@zorlen/core';
import type { ContentIntake, ObjectFormat, RevisionPort } from '../contract/port.ts';
import type { ImmutableRevisionTree, RevisionFile, TreeFolder } from '../contract/tree.ts';
import type { AttributesReading } from '../large-objects/attributes.ts';
import { isDeferrable, maximumHeldBytes } from '../merge/deferred.ts';
import { createBlobHashing } from '../objects/blob-ids.ts';
import type { Content } from './reader.ts';

/** Where a capture puts what it doesn't hold. */
export interface ContentStore extends AttributesReading {
  readonly format: ObjectFormat;
  readonly take: () => Promise<ContentIntake>;
  readonly storeLargeObject: RevisionPort['storeLargeObject'];
}

/** Larger files are read again where somebody needs their bytes. */
export const maximumHeldFileBytes = 64 * 1024;

export function createHolding(previous: ImmutableRevisionTree, store: ContentStore | undefined) {
  const hashing = createBlobHashing();
  let room = maximumHeldBytes - heldBytesIn(previous.root);
  let intake: Promise<ContentIntake> | undefined;
  return {
    /** Returns what the tree is to have of the file. Its bytes may belong beside the commits. */
    async hold(
      path: string,
      file: Content,
      known: RevisionFile | undefined,
      isBeside: boolean,
    ): Promise<Content> {
      const { content, largeObject } = file;
      const size = content.length;
      if (!store || largeObject || !isDeferrable({ path, size })) return file;
      if (size <= maximumHeldFileBytes && size <= room) {
        room -= size;
        return file;
      }
      if (known && sameBytes(known.content, content)) return file;
      const oid = await hashing.blobOid(content, store.format);
      if (known?.deferred?.oid === oid) return { content: nothing, deferred: known.deferred };
      const taking = await (intake ??= store.take());
      if (isBeside && !taking.isPresent(oid)) {
        const beside = await store.storeLargeObject(() => inOnePiece(content));
        return { content: nothing, deferred: { oid, size, beside } };
      }
      await taking.add(oid, content);
      return { content: nothing, deferred: { oid, size } };
    },

    /** Settles once the store has all that isn't held. */
    end: async (): Promise<void> => (await intake)?.end(),
  };
}

const nothing = new Uint8Array();

async function* inOnePiece(content: Uint8Array): AsyncGenerator<Uint8Array> {
  yield content;
}

/** Trees share the folders that they have in common. */
const knownBytes = new WeakMap<TreeFolder, number>();

function heldBytesIn(folder: TreeFolder): number {
  return knownBytes.getOrInsertComputed(folder, () => {
    let bytes = 0;
    for (const { content } of folder.files.values()) bytes += content.length;
    for (const child of folder.folders.values()) bytes += heldBytesIn(child);
    return bytes;
  });
}

// What a tree holds of its files: small ones as they are, up to a limit, and of all others the ids under which the store
// has them. So a project may be larger than the memory.

import { sameBytes } from '@zorlen/core';
import type { ContentIntake, ObjectFormat, RevisionPort } from '../contract/port.ts';
import type { ImmutableRevisionTree, RevisionFile, TreeFolder } from '../contract/tree.ts';
import type { AttributesReading } from '../large-objects/attributes.ts';
import { isDeferrable, maximumHeldBytes } from '../merge/deferred.ts';
import { blobOid, createBlobHashing } from '../objects/blob-ids.ts';
import type { Content } from './reader.ts';
import { noteReading, readingOf } from './readings.ts';

/** Where a capture puts what it doesn't hold. */
export interface ContentStore extends AttributesReading {
  readonly format: ObjectFormat;
  readonly take: () => Promise<ContentIntake>;
  readonly storeLargeObject: RevisionPort['storeLargeObject'];
}

/** Larger files are held only until they are saved. */
export const maximumHeldFileBytes = 64 * 1024;

const maximumEditedBytes = 16 * 1024 * 1024;

export function createHolding(previous: ImmutableRevisionTree, store: ContentStore | undefined) {
  const hashing = createBlobHashing();
  // A program may write a file again and again before it is saved, and the store would keep each version. So there is more
  // room for what was edited.
  const isFirst = previous.size === 0;
  let room = maximumHeldBytes + (isFirst ? 0 : maximumEditedBytes) - heldBytesIn(previous.root);
  const largest = isFirst ? maximumHeldFileBytes : maximumEditedBytes;
  let intake: Promise<ContentIntake> | undefined;
  let hasEnded = false;
  return {
    /** Returns what the tree is to have of the file. Its bytes may belong beside the commits. */
    async hold(
      path: string,
      file: Content,
      known: RevisionFile | undefined,
      isBeside: (path: string) => boolean | undefined,
    ): Promise<Content> {
      const { content, largeObject, lineEnds } = file;
      const size = content.length;
      const others = lineEnds && { lineEnds };
      if (!store || largeObject || !isDeferrable({ path, size })) return file;
      if (size <= largest && size <= room) {
        room -= size;
        return file;
      }
      if (known && sameBytes(known.content, content)) return file;
      const oid = await hashing.blobOid(content, store.format);
      if (known?.deferred?.oid === oid)
        return { ...others, content: nothing, deferred: known.deferred };
      const taking = await (intake ??= store.take());
      // Where one file couldn't be read, others may still be on their way, and a Git started for them would wait for ever.
      if (hasEnded) throw new Error('The capture has ended.');
      if (isBeside(path) && !taking.isPresent(oid)) {
        const beside = await store.storeLargeObject(() => inOnePiece(content));
        return { ...others, content: nothing, deferred: { oid, size, beside } };
      }
      await taking.add(oid, content);
      return { ...others, content: nothing, deferred: { oid, size } };
    },

    /** Settles once the store has all that isn't held. */
    async end(): Promise<void> {
      hasEnded = true;
      await (await intake)?.end();
    },
  };
}

const nothing = new Uint8Array();

async function* inOnePiece(content: Uint8Array): AsyncGenerator<Uint8Array> {
  yield content;
}

/** The tree without the bytes of larger files that were saved just as they are. */
export function withoutSaved(
  tree: ImmutableRevisionTree,
  saved: ImmutableRevisionTree,
  format: ObjectFormat,
): ImmutableRevisionTree {
  const changes = new Map<string, RevisionFile>();
  for (const [path, file] of largeFilesIn(tree.root)) {
    if (saved.file(path) !== file) continue; // edited since, or kept beside the commits
    const { content } = file;
    const deferred = { oid: blobOid(content, format), size: content.length };
    const record = Object.freeze({ ...file, content: nothing, deferred });
    const reading = readingOf(file);
    if (reading) noteReading(record, reading);
    changes.set(path, record);
  }
  return changes.size > 0 ? tree.with(changes) : tree;
}

function* largeFilesIn(
  folder: TreeFolder,
  prefix = '',
): Generator<[path: string, file: RevisionFile]> {
  if (heldBytesIn(folder) <= maximumHeldFileBytes) return;
  for (const [name, file] of folder.files) {
    const size = file.content.length;
    if (size > maximumHeldFileBytes && isDeferrable({ path: name, size })) {
      yield [prefix + name, file];
    }
  }
  for (const [name, child] of folder.folders) yield* largeFilesIn(child, `${prefix}${name}/`);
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

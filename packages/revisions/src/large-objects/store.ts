import { createHash } from 'node:crypto';
import { constants } from 'node:fs';
import { copyFile, readdir, readFile, rm, stat, unlink } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { codeOf, randomUuid } from '@zorlen/core';
import { createSynced, renameOver, syncName } from '@zorlen/filesystem/atomic-write';
import { RevisionPortError } from '../contract/errors.ts';
import type { LfsPointer } from '../contract/tree.ts';
import { makeRepositoryFolder } from '../records/repository-folder.ts';

/** Where Git LFS keeps the objects of a repository. Its own commands read and write there too. */
export function largeObjectsFolder(gitFolder: string): string {
  return join(gitFolder, 'lfs', 'objects');
}

export type LargeObjectStore = ReturnType<typeof openLargeObjectStore>;

export function openLargeObjectStore(folder: string) {
  let swept: Promise<void> | undefined;
  const fileOf = (oid: string) => join(folder, oid.slice(0, 2), oid.slice(2, 4), checkedOid(oid));

  const store = {
    fileOf,

    async holds({ oid, size }: LfsPointer): Promise<boolean> {
      const found = await stat(fileOf(oid)).catch(() => undefined);
      return found?.isFile() === true && found.size === size;
    },

    async isEmpty(): Promise<boolean> {
      const names = await readdir(folder).catch((error: unknown) => {
        if (codeOf(error) === 'ENOENT') return [];
        throw error;
      });
      return names.length === 0;
    },

    /** Returns nothing when the store lacks the object, or has a file of another length in its place. */
    async read(pointer: LfsPointer): Promise<Uint8Array | undefined> {
      if (!(await store.holds(pointer))) return undefined;
      try {
        const bytes = await readFile(fileOf(pointer.oid));
        return bytes.length === pointer.size ? bytes : undefined;
      } catch (error) {
        if (codeOf(error) === 'ENOENT') return undefined;
        throw error;
      }
    },

    /** Puts the object at a path where nothing lies. False where the store lacks it. */
    async copyTo(path: string, pointer: LfsPointer): Promise<boolean> {
      if (!(await store.holds(pointer))) return false;
      await copyFile(
        fileOf(pointer.oid),
        path,
        constants.COPYFILE_FICLONE | constants.COPYFILE_EXCL,
      );
      return true;
    },

    /** Reads the content once to know its name, and again only when the store lacks it. */
    async add(open: () => AsyncIterable<Uint8Array>): Promise<LfsPointer> {
      const known = await pointerOf(open());
      if (await store.holds(known)) return known;
      await (swept ??= sweepAbandonedPartials(folder).catch(() => undefined));
      await makeRepositoryFolder(folder);
      const partial = join(folder, `${process.pid}.${randomUuid()}${partialEnding}`);
      try {
        const pointer = await createSynced(partial, undefined, (file) =>
          pointerOf(open(), (piece) => file.appendFile(piece)),
        );
        await makeRepositoryFolder(dirname(fileOf(pointer.oid)));
        await renameOver(partial, fileOf(pointer.oid));
        await syncName(fileOf(pointer.oid));
        return pointer;
      } finally {
        await rm(partial, { force: true }).catch(() => undefined); // must not hide the first failure
      }
    },

    /** Fails when the object isn't there whole. */
    async assertStored({ oid, size }: LfsPointer): Promise<void> {
      const found = await stat(fileOf(oid)).catch((error: unknown) => {
        throw unreadable(error);
      });
      if (found.size !== size) {
        throw new RevisionPortError(
          'ENGINE_FAILED',
          'A stored large object does not have the size its pointer names.',
        );
      }
    },
  };
  return store;
}

function checkedOid(oid: string): string {
  if (/^[0-9a-f]{64}$/.test(oid)) return oid;
  throw new TypeError(`Not the id of a large object: ${JSON.stringify(oid)}`);
}

async function pointerOf(
  content: AsyncIterable<Uint8Array>,
  onPiece?: (piece: Uint8Array) => Promise<void>,
): Promise<LfsPointer> {
  const hash = createHash('sha256');
  let size = 0;
  for await (const piece of content) {
    hash.update(piece);
    size += piece.length;
    await onPiece?.(piece);
  }
  return Object.freeze({ oid: hash.digest('hex'), size });
}

export function unreadable(cause: unknown): RevisionPortError {
  return new RevisionPortError(
    codeOf(cause) === 'ENOENT' ? 'MISSING_LARGE_OBJECT' : 'ENGINE_FAILED',
    'A large object this revision references could not be read on this machine.',
    { cause },
  );
}

const partialEnding = '.partial';

/** An older partial file is abandoned: whoever writes one renews its time with every piece. */
const abandonedPartialMilliseconds = 24 * 60 * 60 * 1000;

/** Removes what writers that were killed have left. */
async function sweepAbandonedPartials(folder: string): Promise<void> {
  const names = await readdir(folder, { recursive: true });
  await Promise.all(
    names
      .filter((name) => name.endsWith(partialEnding))
      .map(async (name) => {
        const partial = join(folder, name);
        const { mtimeMs } = await stat(partial);
        if (Date.now() - mtimeMs > abandonedPartialMilliseconds) await unlink(partial);
      })
      .map((removal) => removal.catch(() => undefined)),
  );
}

// A revision may name large files whose bytes aren't here yet, and a Git host that takes none never brings them. Where an
// earlier version lies in the folder, it stays until the new one has come. It is no edit meanwhile: captures have the pointer
// to the new one in its place.

import { join } from 'node:path';
import { isPlainRecord, sha256Hex } from '@zorlen/core';
import type { RevisionPort } from '../contract/port.ts';
import {
  lyingOf,
  type ImmutableRevisionTree,
  type LfsPointer,
  type RevisionFile,
} from '../contract/tree.ts';
import { placeholdersIn } from '../large-objects/placeholders.ts';
import { isEditedPointer, readLfsPointer } from '../large-objects/pointer.ts';
import { mayBePointerSize } from '../large-objects/policy.ts';
import { readContents } from '../merge/deferred.ts';
import { createCheckoutNotes } from './notes.ts';

export interface EarlierFilesOptions {
  readonly port: Pick<RevisionPort, 'describe' | 'listTree' | 'readContents' | 'readTree'>;
  /** Where it is noted for each checkout which files lie there in place of others. */
  readonly recordsFolder: string;
}

/** A file that lies in a folder in place of a newer one. */
interface EarlierFile {
  readonly path: string;
  /** The newer one. */
  readonly awaited: LfsPointer;
  readonly sha256: string;
  /** A revision that has the earlier one, and where. */
  readonly revisionId: string;
  readonly pathThere: string;
}

interface FilesOfHead {
  readonly checkoutId: string;
  readonly head: string | undefined;
  readonly tree: ImmutableRevisionTree;
}

/** Enough for the branches of a project. The oldest notes go first. */
const maximumNotes = 1000;

export type EarlierFiles = ReturnType<typeof createEarlierFiles>;

export function createEarlierFiles({ port, recordsFolder }: EarlierFilesOptions) {
  const notesOf = createCheckoutNotes(
    (checkoutId) => join(recordsFolder, `${checkoutId}.json`),
    earlierFilesOf,
  );
  /** Where the last capture of a checkout found such files. */
  const found = new Map<string, readonly string[]>();

  const digests = new WeakMap<RevisionFile, Promise<string>>();
  /** The SHA-256 of what lies on the disk. */
  const digestOf = (lying: RevisionFile): Promise<string> =>
    digests.getOrInsertComputed(lying, async () => {
      if (lying.largeObject) return lying.largeObject.oid;
      const contents = await readContents(port, [lying]);
      return sha256Hex(contents.get(lying) ?? lying.content);
    });

  const readAgain = async (note: EarlierFile): Promise<RevisionFile | undefined> => {
    const { revisionId, pathThere, sha256 } = note;
    const options = { paths: [pathThere], largeObjects: 'local' } as const;
    const tree = await port.readTree(revisionId, options).catch(() => undefined); // it may be cleaned up
    const file = tree?.file(pathThere);
    return file && (await digestOf(file)) === sha256 ? file : undefined;
  };

  return {
    digestOf,

    /** The files that are to come, with those that stay in the place of some. From now on, captures know these. */
    async keep(
      { checkoutId, head, tree: saved }: FilesOfHead,
      target: ImmutableRevisionTree,
    ): Promise<ImmutableRevisionTree> {
      const awaited = placeholdersIn(target, await port.describe());
      if (awaited.size === 0 || head === undefined) return target;
      const known = notesOf(checkoutId);
      const noted = await known.read();
      const moved = new Map(
        Array.from(saved.entries()).flatMap(({ path, content, onDisk }) =>
          onDisk && !target.has(path) ? [[readLfsPointer(content)?.oid, path]] : [],
        ),
      );
      const staying = new Map<string, RevisionFile>();
      const fresh: EarlierFile[] = [];
      for (const [path, { object }] of awaited) {
        const before = saved.has(path) ? path : moved.get(object.oid);
        const here = before === undefined ? undefined : lyingOf(saved.file(before)!);
        const note = noted.find((one) => one.path === path && one.awaited.oid === object.oid);
        // After a switch to another branch and back, the file of this one is wanted.
        const isAsNoted = here && note && (await digestOf(here)) === note.sha256;
        const earlier = isAsNoted ? here : ((note && (await readAgain(note))) ?? here);
        if (!earlier || isPlaceholder(earlier) || isEditedPointer(earlier.content)) continue;
        const { content, mode } = target.file(path)!;
        staying.set(path, Object.freeze({ content, mode, onDisk: earlier }));
        if (earlier !== here || isAsNoted) continue;
        const origin = noted.find((one) => one.path === before && saved.file(before)?.onDisk);
        fresh.push({
          path,
          awaited: object,
          sha256: await digestOf(earlier),
          revisionId: origin?.revisionId ?? head,
          pathThere: origin?.pathThere ?? before!,
        });
      }
      if (fresh.length > 0) await known.write([...noted, ...fresh].slice(-maximumNotes));
      return staying.size > 0 ? target.with(staying) : target;
    },

    /** The captured files as they are to be saved. Some may be pointers that somebody has written into. */
    async recognize(
      { checkoutId, head, tree }: FilesOfHead,
      edited: Iterable<string>,
    ): Promise<ImmutableRevisionTree> {
      const known = notesOf(checkoutId);
      const noted = await known.read();
      const before = found.get(checkoutId) ?? [];
      const paths = [...new Set([...noted.map(({ path }) => path), ...before, ...edited])];
      if (paths.length === 0) return tree;
      const recorded = head === undefined ? [] : await port.listTree(head, { paths });
      const small = recorded.filter(({ size }) => mayBePointerSize(size));
      const contents = await port.readContents(small);
      const pointers = new Map(small.map((file) => [file.path, file]));

      const changes = new Map<string, RevisionFile>();
      const spent = new Set<EarlierFile>();
      const now: string[] = [];
      for (const path of paths) {
        const file = tree.file(path);
        if (!file) continue;
        const lying = lyingOf(file);
        const { oid = '', mode = file.mode } = pointers.get(path) ?? {};
        const content = contents.get(oid);
        const awaited = content && readLfsPointer(content);
        const note = noted.find((one) => one.path === path && one.awaited.oid === awaited?.oid);
        const isNoted = note && (await digestOf(lying)) === note.sha256;
        if (content && awaited && (isNoted || isEditedPointer(lying.content, awaited))) {
          now.push(path);
          if (!file.onDisk) changes.set(path, Object.freeze({ content, mode, onDisk: lying }));
          continue;
        }
        if (note) spent.add(note); // the person has written there
        if (file.onDisk) changes.set(path, lying);
      }
      found.set(checkoutId, now);
      if (spent.size > 0) await known.write(noted.filter((note) => !spent.has(note)));
      return changes.size > 0 ? tree.with(changes) : tree;
    },

    /** The bytes of these files have come. */
    async arrived(checkoutId: string, paths: ReadonlySet<string>): Promise<void> {
      const known = notesOf(checkoutId);
      const noted = await known.read();
      const left = noted.filter(({ path }) => !paths.has(path));
      if (left.length < noted.length) await known.write(left);
    },
  };
}

function isPlaceholder({ content, largeObject }: RevisionFile): boolean {
  return !largeObject && readLfsPointer(content) !== undefined;
}

function earlierFilesOf(json: unknown): readonly EarlierFile[] {
  return Array.isArray(json) ? json.filter(isEarlierFile) : [];
}

function isEarlierFile(value: unknown): value is EarlierFile {
  if (!isPlainRecord(value) || !isPlainRecord(value['awaited'])) return false;
  const { path, pathThere, revisionId, sha256, awaited } = value;
  const texts = [path, pathThere, revisionId, sha256, awaited['oid']];
  return texts.every((text) => typeof text === 'string') && typeof awaited['size'] === 'number';
}

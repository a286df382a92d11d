// What a filter changes on its way into the history, by encrypting it for example, only the person's own Git saves.
//
// Qiv runs no filter, so it would save and send the text that was to stay secret. Each revision has such files as the one
// before, and their folder keeps what lies there. This also holds once other attributes come into the folder by a return, a
// switch or a merge: only who edits the attributes has the files saved as they are.

import { readFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { createKeyedQueue, isPlainRecord } from '@zorlen/core';
import { writeFileAtomic } from '@zorlen/filesystem/atomic-write';
import type { CheckoutPlace, RevisionPort } from '../contract/port.ts';
import type { AttributesFiles } from '../large-objects/attributes.ts';
import { attributesAt, foreignFilters } from '../large-objects/foreign-filters.ts';
import { makeRepositoryFolder } from '../records/repository-folder.ts';
import { movesSince, type Standing } from './moves.ts';
import { rootOf } from './places.ts';

export interface FilteredFilesOptions {
  readonly port: Pick<
    RevisionPort,
    'attributesBeside' | 'describe' | 'headsSince' | 'listTree' | 'readRevision' | 'readTree'
  >;
  readonly recordPathOf: (checkoutId: string) => string;
}

interface Known extends Standing {
  /** The filtered files of the folder. */
  readonly paths: ReadonlySet<string>;
  /** All attributes in one text. */
  readonly attributes: string;
}

export type FilteredFiles = ReturnType<typeof createFilteredFiles>;

export function createFilteredFiles({ port, recordPathOf }: FilteredFilesOptions) {
  const checkouts = new Map<string, Known | undefined>();
  /** After an edit of the attributes, until it is saved: Git may just be putting other files into the folder. */
  const edited = new Map<string, Known>();

  const inOrder = createKeyedQueue();

  /** Git may move the branch before the next start, or this process may end at any moment. */
  const keep = (id: string) =>
    inOrder(id, async () => {
      const known = await knownOf(id);
      if (!known) return;
      const path = recordPathOf(id);
      await makeRepositoryFolder(dirname(path));
      await writeFileAtomic(path, JSON.stringify({ ...known, paths: [...known.paths] }));
    });

  /** What is new beside the head's files may have come while Git had the attributes of another revision here. */
  const filterOfEarlier = async (
    known: Known,
    head: string | undefined,
    heads: readonly string[],
  ): Promise<((path: string) => boolean) | undefined> => {
    const { hasMoved, revisionsBetween } = movesSince(port, known, head, heads);
    if (!hasMoved) return undefined;
    const beside = await port.attributesBeside();
    const { ignoreCase = false } = await port.describe();
    const all = [attributesOf(known)];
    for await (const id of revisionsBetween()) all.push(await attributesAt(port, id));
    const filters = all.flatMap((files) => foreignFilters(files, beside, ignoreCase) ?? []);
    if (filters.length === 0) return undefined;
    const listed = head === undefined ? [] : await port.listTree(head);
    const saved = new Set(listed.map(({ path }) => path));
    return (path) => !saved.has(path) && filters.some((isFiltered) => isFiltered(path));
  };

  const knownOf = async (id: string): Promise<Known | undefined> => {
    if (!checkouts.has(id)) checkouts.set(id, await readRecord(recordPathOf(id)));
    return checkouts.get(id);
  };

  return {
    /** Looks which files are to be left alone, by the attributes files that are in the folder now. */
    async open(place: CheckoutPlace) {
      const { id, baseRevisionId: head } = place;
      const known = await knownOf(id);
      const { heads, position } = await port.headsSince(known?.position ?? Infinity, rootOf(place));
      const isEarlier = known && (await filterOfEarlier(known, head, heads));
      const beside = await port.attributesBeside();
      const { ignoreCase = false } = await port.describe();
      let attributes = known?.attributes ?? '';
      return {
        filterFor(files: AttributesFiles): ((path: string) => boolean) | undefined {
          attributes = JSON.stringify([...files, beside]);
          const isFiltered = foreignFilters(files, beside, ignoreCase);
          const isEdited = known?.head === head && known?.attributes !== attributes;
          const before = isEdited ? undefined : known?.paths;
          if (!isFiltered && !isEarlier && !before?.size) return undefined;
          return (path) =>
            before?.has(path) === true || isFiltered?.(path) === true || isEarlier?.(path) === true;
        },

        /** Notes what was found. */
        close(found: Iterable<string>): void {
          const now = { paths: new Set(found), attributes, head, position };
          const isEdited = known?.head === head && known?.attributes !== attributes;
          if (!known || !isEdited) {
            checkouts.set(id, now);
            edited.delete(id);
          } else {
            checkouts.set(id, { ...known, position, paths: known.paths.union(now.paths) });
            edited.set(id, now);
          }
          const isNews =
            !known || known.attributes !== attributes || !now.paths.isSubsetOf(known.paths);
          if (isNews) keep(id).catch(() => undefined); // what is known from before holds as well
        },
      };
    },

    /** The head now is a revision of the last captured files. */
    headSaved(checkoutId: string, head: string): void {
      const known = edited.get(checkoutId) ?? checkouts.get(checkoutId);
      edited.delete(checkoutId);
      if (known) checkouts.set(checkoutId, { ...known, head });
    },

    /** Keeps what is known for the next start. */
    keep,
  };
}

/** Those of the folder, without the ones beside it. */
function attributesOf({ attributes }: Known): AttributesFiles {
  const all: unknown = attributes === '' ? [] : JSON.parse(attributes);
  const isFile = (one: unknown): one is [string, string] =>
    Array.isArray(one) && one.length === 2 && one.every((text) => typeof text === 'string');
  return new Map(Array.isArray(all) ? all.filter(isFile) : []);
}

async function readRecord(path: string): Promise<Known | undefined> {
  try {
    const record: unknown = JSON.parse(await readFile(path, 'utf8'));
    if (!isPlainRecord(record)) return undefined;
    const { paths, attributes, head } = record;
    const position = record['position'] ?? Infinity; // earlier records have none
    const isText = (value: unknown) => typeof value === 'string';
    const isValid =
      Array.isArray(paths) &&
      paths.every(isText) &&
      isText(attributes) &&
      typeof position === 'number' &&
      (head === undefined || isText(head));
    if (!isValid) return undefined;
    const known = { paths: new Set(paths), attributes, head, position } as Known;
    attributesOf(known); // fails where they are damaged
    return known;
  } catch {
    return undefined; // there is none, or it is damaged
  }
}

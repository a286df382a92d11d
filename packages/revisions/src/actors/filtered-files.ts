// What a filter changes on its way into the history, by encrypting it for example, only the person's own Git saves.
//
// Qiv runs no filter, so it would save and send the text that was to stay secret. Each revision has such files as the one
// before, and their folder keeps what lies there. This also holds once other attributes come into the folder by a return, a
// switch or a merge: only who edits the attributes has the files saved as they are.

import { readFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { isPlainRecord } from '@zorlen/core';
import { writeFileAtomic } from '@zorlen/filesystem/atomic-write';
import type { CheckoutPlace, RevisionPort } from '../contract/port.ts';
import type { AttributesFiles } from '../large-objects/attributes.ts';
import { foreignFilters } from '../large-objects/foreign-filters.ts';
import { makeRepositoryFolder } from '../records/repository-folder.ts';

export interface FilteredFilesOptions {
  readonly port: Pick<RevisionPort, 'attributesBeside' | 'describe'>;
  readonly recordPathOf: (checkoutId: string) => string;
}

interface Known {
  /** The filtered files of the folder. */
  readonly paths: ReadonlySet<string>;
  /** All attributes in one text. */
  readonly attributes: string;
  readonly head?: string | undefined;
}

export type FilteredFiles = ReturnType<typeof createFilteredFiles>;

export function createFilteredFiles({ port, recordPathOf }: FilteredFilesOptions) {
  const checkouts = new Map<string, Known | undefined>();
  /** After an edit of the attributes, until it is saved: Git may just be putting other files into the folder. */
  const edited = new Map<string, Known>();

  const knownOf = async (id: string): Promise<Known | undefined> => {
    if (!checkouts.has(id)) checkouts.set(id, await readRecord(recordPathOf(id)));
    return checkouts.get(id);
  };

  return {
    /** Looks which files are to be left alone, by the attributes files that are in the folder now. */
    async open({ id, baseRevisionId: head }: CheckoutPlace) {
      const known = await knownOf(id);
      const beside = await port.attributesBeside();
      const { ignoreCase = false } = await port.describe();
      let attributes = known?.attributes ?? '';
      return {
        filterFor(files: AttributesFiles): ((path: string) => boolean) | undefined {
          attributes = JSON.stringify([...files, beside]);
          const isFiltered = foreignFilters(files, beside, ignoreCase);
          const isEdited = known?.head === head && known?.attributes !== attributes;
          const before = isEdited ? undefined : known?.paths;
          if (!isFiltered && !before?.size) return undefined;
          return (path) => before?.has(path) === true || isFiltered?.(path) === true;
        },

        /** Notes what was found. */
        close(found: Iterable<string>): void {
          const now = { paths: new Set(found), attributes, head };
          const isEdited = known?.head === head && known?.attributes !== attributes;
          if (!known || !isEdited) {
            checkouts.set(id, now);
            edited.delete(id);
            return;
          }
          checkouts.set(id, { ...known, paths: known.paths.union(now.paths) });
          edited.set(id, now);
        },
      };
    },

    /** The head now is a revision of the last captured files. */
    headSaved(checkoutId: string, head: string): void {
      const known = edited.get(checkoutId) ?? checkouts.get(checkoutId);
      edited.delete(checkoutId);
      if (known) checkouts.set(checkoutId, { ...known, head });
    },

    /** Keeps what is known for the next start, since Git may move the branch meanwhile. */
    async keep(checkoutId: string): Promise<void> {
      const known = await knownOf(checkoutId);
      if (!known) return;
      const path = recordPathOf(checkoutId);
      await makeRepositoryFolder(dirname(path));
      await writeFileAtomic(path, JSON.stringify({ ...known, paths: [...known.paths] }));
    },
  };
}

async function readRecord(path: string): Promise<Known | undefined> {
  try {
    const record: unknown = JSON.parse(await readFile(path, 'utf8'));
    if (!isPlainRecord(record)) return undefined;
    const { paths, attributes, head } = record;
    const isText = (value: unknown) => typeof value === 'string';
    const isValid =
      Array.isArray(paths) &&
      paths.every(isText) &&
      isText(attributes) &&
      (head === undefined || isText(head));
    return isValid ? ({ paths: new Set(paths), attributes, head } as Known) : undefined;
  } catch {
    return undefined; // there is none, or it is damaged
  }
}

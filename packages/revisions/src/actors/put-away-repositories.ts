// A project may hold folders that Git takes for repositories, as tests of Git tools do, and hooks. None arrives from elsewhere,
// since Git would run what they name. But those that a switch or a return has taken out of the folder may come back as they
// were.

import { parentPathOf } from '@zorlen/core';
import { isLookingHook, isRepositoryWith } from '@zorlen/filesystem';
import type { ProjectDecisions } from '@zorlen/types';
import type { RevisionPort } from '../contract/port.ts';
import type { ImmutableRevisionTree } from '../contract/tree.ts';
import { itemId } from '../objects/tree-ids.ts';

/** The kind of the notes. They lie outside of the project, which may come from anybody. */
const putAway = 'repository put away';

export interface PutAwayRepositoriesOptions {
  readonly port: Pick<RevisionPort, 'describe'>;
  readonly decisions: ProjectDecisions;
}

export type PutAwayRepositories = ReturnType<typeof createPutAwayRepositories>;

export function createPutAwayRepositories({ port, decisions }: PutAwayRepositoriesOptions) {
  const keyOf = async (tree: ImmutableRevisionTree, path: string): Promise<string | undefined> => {
    const id = itemId(tree, path, (await port.describe()).objectFormat);
    return id && `${id} ${path}`;
  };

  return {
    /** Notes what lies in the project folder and is about to change there. */
    async note(
      lying: ImmutableRevisionTree,
      changing: Iterable<string>,
      namesIn: (folder: string) => Promise<readonly { readonly name: string }[]>,
    ): Promise<void> {
      const folders = new Set<string>();
      const found: string[] = [];
      for (const path of changing) {
        if (isLookingHook(path.slice(path.lastIndexOf('/') + 1))) found.push(path);
        for (let folder = parentPathOf(path); folder !== ''; folder = parentPathOf(folder)) {
          if (folders.has(folder)) break;
          folders.add(folder);
        }
      }
      for (const folder of folders) {
        const names = [...(lying.folder(folder)?.files.keys() ?? [])];
        const mayBeOne = names.some((name) => name.toLowerCase() === 'head');
        if (mayBeOne && isRepositoryWith(await namesIn(folder))) found.push(folder);
      }
      for (const path of found) {
        const key = await keyOf(lying, path);
        const isNew = key !== undefined && !(await decisions.find(putAway, key));
        if (isNew) await decisions.record(putAway, key);
      }
    },

    /** Whether the folder or the file has lain in the project folder as it is in the tree. */
    async has(tree: ImmutableRevisionTree, path: string): Promise<boolean> {
      const key = await keyOf(tree, path);
      return key !== undefined && (await decisions.find(putAway, key)) !== undefined;
    },
  };
}

// Files may have gone into the history itself before the attributes sent them through Git LFS. They stay there until they
// change, or until the person has them moved out.

import { fileNameOf, sha256Hex } from '@zorlen/core';
import type { RevisionPort } from '../contract/port.ts';
import type { ImmutableRevisionTree, RevisionFile } from '../contract/tree.ts';
import { attributesFileName, largeObjectVerdict } from '../large-objects/attributes.ts';
import { maximumPointerBytes, pointerFileOf, readLfsPointer } from '../large-objects/pointer.ts';
import { attributesIn } from '../large-objects/policy.ts';
import { readContents } from '../merge/deferred.ts';

export type Adoption = ReturnType<typeof createAdoption>;

export function createAdoption(
  port: Pick<
    RevisionPort,
    | 'describe'
    | 'listTree'
    | 'readContents'
    | 'readLargeObject'
    | 'readTree'
    | 'storeLargeObject'
  >,
) {
  const asked = new Set<string>();

  const ruleOf = async (tree: ImmutableRevisionTree) => {
    const { ignoreCase = false } = await port.describe();
    return largeObjectVerdict(attributesIn(tree), { ignoreCase });
  };

  /** The history refers to nothing that the store doesn't give back. */
  const stored = async (content: Uint8Array): Promise<Omit<RevisionFile, 'mode'> | undefined> => {
    const largeObject = await port.storeLargeObject(async function* () {
      yield content;
    });
    const kept = await port.readLargeObject(largeObject);
    const isWhole = kept !== undefined && sha256Hex(kept) === largeObject.oid;
    return isWhole ? { content: pointerFileOf(largeObject), largeObject } : undefined;
  };

  return {
    /** Has the next save of the checkout move such files out. */
    ask: (checkoutId: string): void => void asked.add(checkoutId),

    isAsked: (checkoutId: string): boolean => asked.has(checkoutId),

    /** The files as they are to be saved, once that was asked for. On the disk, they stay as they are. */
    async adopt(checkoutId: string, tree: ImmutableRevisionTree): Promise<ImmutableRevisionTree> {
      if (!asked.delete(checkoutId)) return tree;
      const isTracked = await ruleOf(tree);
      const changes = new Map<string, RevisionFile>();
      for (const file of tree.entries()) {
        const { path, mode, largeObject } = file;
        if (largeObject || !isTracked(path)) continue;
        const content = (await readContents(port, [file])).get(file) ?? file.content;
        const isWhole = content.length > 0 && !readLfsPointer(content);
        const moved = isWhole && (await stored(content));
        if (moved) changes.set(path, { ...moved, mode });
      }
      return changes.size > 0 ? tree.with(changes) : tree;
    },

    /** How many such files the revision has. Without captured files, its own attributes count. */
    async countIn(revisionId: string, captured?: ImmutableRevisionTree): Promise<number> {
      const files = await port.listTree(revisionId);
      const paths = files
        .map(({ path }) => path)
        .filter((path) => fileNameOf(path) === attributesFileName);
      if (paths.length === 0 && !captured) return 0;
      const tree = captured ?? (await port.readTree(revisionId, { paths, largeObjects: 'local' }));
      const isTracked = await ruleOf(tree!);
      // Smaller files may be pointers, and do no harm.
      return files.filter(({ path, size }) => size > maximumPointerBytes && isTracked(path)).length;
    },
  };
}

// Files may have gone into the history itself before the attributes sent them through Git LFS. They stay there until they
// change, or until the person has them moved out.

import { sha256Hex } from '@zorlen/core';
import type { RevisionPort } from '../contract/port.ts';
import type { ImmutableRevisionTree, RevisionFile } from '../contract/tree.ts';
import { largeObjectVerdict, type AttributesFiles } from '../large-objects/attributes.ts';
import { maximumPointerBytes, pointerFileOf, readLfsPointer } from '../large-objects/pointer.ts';
import { attributesIn } from '../large-objects/policy.ts';
import { readContents } from '../merge/deferred.ts';

export type Adoption = ReturnType<typeof createAdoption>;

export function createAdoption(
  port: Pick<
    RevisionPort,
    'describe' | 'listTree' | 'readContents' | 'readLargeObject' | 'storeLargeObject'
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

    /** How many of the files the revision has that way. The attributes are those of the folder. */
    async countIn(
      revisionId: string,
      paths: Iterable<string>,
      attributes: AttributesFiles,
    ): Promise<number> {
      const { ignoreCase = false } = await port.describe();
      const isTracked = largeObjectVerdict(attributes, { ignoreCase });
      const tracked = [...paths].filter(isTracked);
      if (tracked.length === 0) return 0;
      const recorded = await port.listTree(revisionId, { paths: tracked });
      // Smaller files may be pointers, and do no harm.
      return recorded.filter(({ size }) => size > maximumPointerBytes).length;
    },
  };
}

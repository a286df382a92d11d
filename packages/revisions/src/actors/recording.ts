import type { LargeFileCapture } from '../capture/capture.ts';
import { MAX_WHOLE_BYTES } from '../capture/reader.ts';
import type { RevisionPort, RevisionPortDescription } from '../contract/port.ts';
import type { ImmutableRevisionTree } from '../contract/tree.ts';
import { attributesFileName } from '../large-objects/attributes.ts';
import {
  cleanLargeObjects,
  largeFileRule,
  withOwedAttributes,
  type LargeObjectBasis,
} from '../large-objects/policy.ts';
import { withContentsAt } from '../merge/deferred.ts';
import { treeObject } from '../objects/tree-ids.ts';

export type RecordingPort = Pick<
  RevisionPort,
  'describe' | 'listTree' | 'readContents' | 'storeLargeObject'
>;

export interface Recordable {
  /** The captured files, with a line in the attributes for each large file that had none. */
  readonly tree: ImmutableRevisionTree;
  /** Set when the disk lacks such a line: what its attributes are, or null where it has none. */
  readonly attributesOnDisk?: Uint8Array | null;
  /** The id that the port will give the tree. */
  readonly treeId: string;
  /** The files as the revision has them, some of them as pointers. */
  readonly recorded: ImmutableRevisionTree;
}

const maximumBases = 8;

/** Tells how files will be recorded over a revision, without writing anything. */
export function createRecording(port: RecordingPort) {
  let description: Promise<RevisionPortDescription> | undefined;
  const describe = () =>
    (description ??= port.describe().catch((error: unknown) => {
      description = undefined;
      throw error;
    }));
  const bases = new Map<string, Promise<LargeObjectBasis>>();

  const basisOf = async (head: string | undefined): Promise<LargeObjectBasis> => {
    if (head === undefined) return [];
    const known = bases.get(head);
    if (known) return known;
    const basis = port
      .listTree(head)
      .then((files) => [new Map(files.map((file) => [file.path, file] as const))]);
    basis.catch(() => bases.delete(head));
    bases.set(head, basis);
    if (bases.size > maximumBases) bases.delete(bases.keys().next().value!);
    return basis;
  };

  return {
    async recordable(given: ImmutableRevisionTree, head: string | undefined): Promise<Recordable> {
      const { ignoreCase = false, objectFormat: format } = await describe();
      // Most projects have no large files, and need no look at what the head has of them.
      let cleaned = cleanLargeObjects(given, { ignoreCase, format });
      let tree = given;
      let owing: ImmutableRevisionTree | undefined;
      if (cleaned.hasLargeObjects || cleaned.unread.length > 0) {
        const basis = await basisOf(head);
        if (cleaned.unread.length > 0) {
          const { unread } = cleanLargeObjects(given, { basis, ignoreCase, format });
          tree = await withContentsAt(port, given, unread);
        }
        owing = withOwedAttributes(tree, { basis, ignoreCase });
        cleaned = cleanLargeObjects(owing ?? tree, { basis, ignoreCase, format });
      }
      const { oid } = await treeObject(cleaned.tree, format);
      const recordable = { tree: owing ?? tree, treeId: oid, recorded: cleaned.tree };
      if (!owing) return recordable;
      return { ...recordable, attributesOnDisk: tree.get(attributesFileName) ?? null };
    },

    largeFilesOver: (head: string | undefined): LargeFileCapture => ({
      store: port.storeLargeObject,
      async ruleFor(attributes) {
        const { ignoreCase = false } = await describe();
        const basis = await basisOf(head);
        const isLarge = largeFileRule(attributes, { basis, ignoreCase });
        // A file that is in the history itself is read whole: it stays there unless it has changed.
        const mayBeRecorded = (path: string, size: number) =>
          size <= MAX_WHOLE_BYTES && basis.some((parent) => parent.get(path)?.size === size);
        return (path, size) => isLarge(path, size) && !mayBeRecorded(path, size);
      },
    }),
  };
}

export type Recording = ReturnType<typeof createRecording>;

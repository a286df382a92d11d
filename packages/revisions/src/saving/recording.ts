/*
 * Works out what a revision of captured files will hold, and its tree id, before anything is
 * committed. A capture is given textsOver for its texts and largeFilesOver for its large files,
 * both measured against the head; recordable then turns the captured tree into the recorded one,
 * and withLineEnds goes the other way, towards the disk. They share the port's description and the
 * file lists of a few heads, so that repeated captures over one head need not list it again.
 */
import { KeptLast } from '@zorlen/core';
import type { LargeFileCapture, TextCapture } from '../capture/capture.ts';
import {
  asOnDisk,
  carriageReturn,
  hasPairs,
  hasSingles,
  lineEndRules,
  looksLikeText,
  withoutPairs,
  type LineEndRules,
} from '../capture/line-ends.ts';
import { MAX_WHOLE_BYTES } from '../capture/reader.ts';
import type { RevisionPort, RevisionPortDescription } from '../contract/port.ts';
import type { ImmutableRevisionTree, RevisionFile } from '../contract/tree.ts';
import {
  attributesFileName,
  largeObjectVerdict,
  type AttributesFiles,
} from '../large-objects/attributes.ts';
import { readLfsPointer } from '../large-objects/pointer.ts';
import {
  attributesIn,
  cleanLargeObjects,
  largeFileRule,
  withOwedAttributes,
  type LargeObjectBasis,
} from '../large-objects/policy.ts';
import { withContentsAt } from '../merge/deferred.ts';
import { blobOid, blobOidOf } from '../objects/blob-ids.ts';
import { treeObject } from '../objects/tree-ids.ts';
import type { EarlierFiles } from './earlier-files.ts';

export type RecordingPort = Pick<
  RevisionPort,
  | 'attributesBeside'
  | 'describe'
  | 'largeFileKeepers'
  | 'listTree'
  | 'readContents'
  | 'recordedAmong'
  | 'storeLargeObject'
  | 'textSettings'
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
export function createRecording(port: RecordingPort, earlierFiles?: EarlierFiles) {
  let description: Promise<RevisionPortDescription> | undefined;
  const describe = () =>
    (description ??= port.describe().catch((error: unknown) => {
      // A failure is forgotten, so the next call asks the port again. Calls that were already
      // waiting fail together.
      description = undefined;
      throw error;
    }));
  const bases = new KeptLast<string, Promise<LargeObjectBasis>>(maximumBases);

  // Without a head the basis is empty, otherwise it holds one map from path to file. The promise
  // is kept rather than its result, so calls at the same time share one listing.
  const basisOf = async (head: string | undefined): Promise<LargeObjectBasis> => {
    if (head === undefined) return [];
    const known = bases.get(head);
    if (known) return known;
    const basis = port
      .listTree(head)
      .then((files) => [new Map(files.map((file) => [file.path, file] as const))]);
    // This runs after the set below, as promise callbacks wait for the current code to end, so a
    // failed listing is taken out again. Callers still see the failure.
    basis.catch(() => bases.delete(head));
    bases.set(head, basis);
    return basis;
  };

  const lineEndRulesIn = async (attributes: AttributesFiles): Promise<LineEndRules> =>
    lineEndRules(
      attributes,
      await port.attributesBeside(),
      await port.textSettings(),
      await describe(),
    );

  return {
    // Cleans once with the files alone. Only when that finds large objects or unread contents are
    // the head, the keepers and what is recorded already looked up, and the cleaning done again
    // with them.
    async recordable(given: ImmutableRevisionTree, head: string | undefined): Promise<Recordable> {
      const { ignoreCase = false, objectFormat: format } = await describe();
      // Most projects have no large files, and need no look at what the head has of them.
      let cleaned = cleanLargeObjects(given, { ignoreCase, format });
      let tree = given;
      let owing: ImmutableRevisionTree | undefined;
      if (cleaned.hasLargeObjects || cleaned.unread.length > 0) {
        const basis = await basisOf(head);
        const keepers = await port.largeFileKeepers();
        const { sizeable } = cleanLargeObjects(given, { basis, ignoreCase, keepers, format });
        const recorded = await port.recordedAmong(sizeable);
        const over = { basis, recorded, ignoreCase, keepers, format };
        if (cleaned.unread.length > 0) {
          // Contents are fetched only for files that are still unread once the basis is known.
          tree = await withContentsAt(port, given, cleanLargeObjects(given, over).unread);
        }
        owing = withOwedAttributes(tree, over);
        // The owed lines change the attributes file itself, so the cleaning is repeated over them;
        // otherwise the tree id would belong to files without these lines.
        cleaned = cleanLargeObjects(owing ?? tree, over);
      }
      const { oid } = await treeObject(cleaned.tree, format);
      const recordable = { tree: owing ?? tree, treeId: oid, recorded: cleaned.tree };
      if (!owing) return recordable;
      const before = tree.file(attributesFileName);
      // The tree may hold the attributes without their carriage returns, so these are put back to
      // give the bytes of the disk.
      const attributesOnDisk = before ? asOnDisk(before.content, before.lineEnds) : null;
      return { ...recordable, attributesOnDisk };
    },

    textsOver(head: string | undefined): TextCapture {
      let attributes: AttributesFiles | undefined;
      let rules: Promise<LineEndRules> | undefined;
      const recordedAt = async (path: string) => (await basisOf(head))[0]?.get(path);
      return {
        begin: (found) => void (attributes = found),
        headOid: async (path) => (await recordedAt(path))?.oid ?? null,
        // Until begin has handed over the attributes, nothing is converted. Under a guessing rule,
        // a new text 'one\r\ntwo\r\n' becomes 'one\ntwo\n' with its pairs noted, while
        // 'one\r\ntwo\n' is kept as it is.
        async stored(path, content) {
          if (!attributes || !hasPairs(content)) return { content };
          const rule = (await (rules ??= lineEndRulesIn(attributes)))(path);
          if (!rule || (rule.isGuess && !looksLikeText(content))) return { content };
          const { objectFormat: format } = await describe();
          const recorded = await recordedAt(path);
          const over = recorded?.oid ?? null;
          // The head has exactly these bytes, so they stay, even under a rule that would convert
          // them; otherwise an untouched file would count as changed.
          if (over === blobOid(content, format)) return { content, over };
          const plain = withoutPairs(content);
          if (!rule.isGuess || over === blobOid(plain, format)) {
            return { content: plain, lineEnds: 'pairs', over };
          }
          const before = recorded && (await port.readContents([recorded])).get(recorded.oid);
          // A new file with both kinds of line ends would come back with other ones.
          const isAsItIs = before ? before.includes(carriageReturn) : hasSingles(content);
          return isAsItIs ? { content, over } : { content: plain, lineEnds: 'pairs', over };
        },
      };
    },

    /** The tree with the line ends that Git would give these files on the disk. */
    async withLineEnds(
      tree: ImmutableRevisionTree,
      paths: Iterable<string>,
      attributes: AttributesFiles = attributesIn(tree),
    ): Promise<ImmutableRevisionTree> {
      const ruleOf = await lineEndRulesIn(attributes);
      const changes = new Map<string, RevisionFile>();
      for (const path of paths) {
        const file = tree.file(path);
        if (!file || file.largeObject || file.onDisk || readLfsPointer(file.content)) continue;
        const rule = ruleOf(path);
        if (!rule?.writesPairs) continue;
        // Line ends that the file already carries win over those of the rule.
        const { lineEnds = rule.isGuess ? 'guessed' : 'pairs' } = file;
        changes.set(path, Object.freeze({ ...file, lineEnds }));
      }
      return changes.size > 0 ? tree.with(changes) : tree;
    },

    largeFilesOver(head: string | undefined, checkoutId?: string): LargeFileCapture {
      // Set by ruleFor, which therefore has to run before recorded; until then no path counts as
      // tracked.
      let isTracked: (path: string) => boolean | undefined = () => undefined;
      return {
        async ruleFor(attributes) {
          const { ignoreCase = false } = await describe();
          const basis = await basisOf(head);
          isTracked = largeObjectVerdict(attributes, { ignoreCase });
          const keepers = await port.largeFileKeepers();
          const isLarge = largeFileRule(attributes, { basis, ignoreCase, keepers });
          // A file that is in the history itself is read whole: it stays there unless it has changed.
          const mayBeRecorded = (path: string, size: number) =>
            size <= MAX_WHOLE_BYTES && basis.some((parent) => parent.get(path)?.size === size);
          return (path, size) => isLarge(path, size) && !mayBeRecorded(path, size);
        },
        async recorded({ path, size }, open) {
          // A path on which the attributes have a verdict, yes or no, is not looked up. Any other
          // is hashed, and comes back with its id and size if the port knows that id as recorded.
          if (isTracked(path) !== undefined) return undefined;
          const { objectFormat } = await describe();
          const oid = await blobOidOf(open(), size, objectFormat);
          return (await port.recordedAmong([oid])).has(oid) ? { oid, size } : undefined;
        },
        store: port.storeLargeObject,
        recognize: async (tree, edited) =>
          earlierFiles && checkoutId !== undefined
            ? earlierFiles.recognize({ checkoutId, head, tree }, edited)
            : tree,
      };
    },
  };
}

export type Recording = ReturnType<typeof createRecording>;

/*
 * Turns a commit into the bytes and id that Git gives it, and such bytes back into a commit.
 * Writing is strict: ids, signatures and the number of conflict sides are checked before anything
 * is hashed. Reading is more lenient, since commits of other programs come this way too: it
 * insists on a tree, an author and a committer, leaves out optional fields that are absent, and
 * ignores headers it doesn't know.
 */
import type { ObjectFormat } from '../contract/port.ts';
import { encodeHeader, splitHeader, splitMessage } from './headers.ts';
import {
  assertObjectId,
  checkedFormat,
  encodeObject,
  GitObjectError,
  type EncodedObject,
} from './object-format.ts';
import { encodeSignature, parseSignature, type GitSignature } from './signature.ts';

export interface CommitObject {
  readonly tree: string;
  readonly parents: readonly string[];
  readonly author: GitSignature;
  readonly committer: GitSignature;
  readonly message: string;
  /** Absent in commits of other programs. */
  readonly changeId?: string;
  /** Ours, the base and theirs: an odd number of them, at least 3. So also the trees. */
  readonly conflictLabels?: readonly string[];
  readonly conflictedTrees?: readonly string[];
}

/**
 * Commits written here must have a change id, though those that are read may lack one.
 */
export type NewCommit = CommitObject & {
  readonly objectFormat: ObjectFormat;
  readonly changeId: string;
};

/** Jujutsu keeps conflicts under these names too, and shows them as such. */
const labelsHeader = 'jj:conflict-labels';
const treesHeader = 'jj:trees';

/**
 * Git expects tree, parents, author and committer in just this order, with further headers after
 * them. Reordering them changes the id even where the commit stays readable. Each header brings
 * its own line end, so the single line break before the message makes the empty line that ends the
 * headers.
 */
export function encodeCommit(commit: NewCommit): EncodedObject {
  const format = checkedFormat(commit.objectFormat);
  const headers = [
    encodeId('tree', commit.tree, format),
    ...commit.parents.map((parent) => encodeId('parent', parent, format)),
    encodeHeader('author', encodeSignature(commit.author)),
    encodeHeader('committer', encodeSignature(commit.committer)),
  ];
  const { conflictLabels, conflictedTrees } = commit;
  if (conflictLabels) {
    // Labels are stored one to a line, so a label with a line break would be read back as two.
    if (!hasSides(conflictLabels) || conflictLabels.some((label) => label.includes('\n'))) {
      throw new GitObjectError('Invalid jj:conflict-labels values.');
    }
    // `encodeHeader` drops the last line break and indents the lines after the first: "ours", "the
    // base" and "theirs" become "jj:conflict-labels ours", " the base" and " theirs".
    headers.push(encodeHeader(labelsHeader, conflictLabels.map((label) => `${label}\n`).join('')));
  }
  if (conflictedTrees) {
    if (!hasSides(conflictedTrees)) throw new GitObjectError('Invalid jj:trees values.');
    for (const tree of conflictedTrees) assertObjectId(tree, format);
    headers.push(encodeHeader(treesHeader, conflictedTrees.join(' ')));
  }
  headers.push(encodeHeader('change-id', commit.changeId));
  return encodeObject('commit', Buffer.from(`${headers.join('')}\n${commit.message}`), format);
}

function encodeId(name: string, id: string, format: ObjectFormat): string {
  assertObjectId(id, format);
  return encodeHeader(name, id);
}

/**
 * Each further side of a conflict brings a base with it, so 3 and 5 pass, while 1 and 4 don't.
 */
function hasSides(values: readonly string[]): boolean {
  return values.length >= 3 && values.length % 2 === 1;
}

export function decodeCommit(body: Uint8Array): CommitObject {
  const [lines, message] = splitMessage(body, 'Commit');
  const headers = readHeaders(lines);
  // The first value counts if a header is repeated. Only parents are taken as a whole list.
  const [tree] = headers.get('tree') ?? [];
  const [author] = headers.get('author') ?? [];
  const [committer] = headers.get('committer') ?? [];
  if (tree === undefined || author === undefined || committer === undefined) {
    throw new GitObjectError('Commit object is missing a required header.');
  }
  const changeId = headers.get('change-id')?.[0];
  const labels = headers.get(labelsHeader)?.[0];
  const trees = headers.get(treesHeader)?.[0];
  return Object.freeze({
    tree,
    parents: headers.get('parent') ?? [],
    author: parseSignature(author),
    committer: parseSignature(committer),
    message,
    ...(changeId !== undefined && { changeId }),
    ...(labels !== undefined && { conflictLabels: labels.split('\n').filter(Boolean) }),
    ...(trees !== undefined && { conflictedTrees: trees.split(' ') }),
  });
}

/**
 * Collects the values by name, in the order of their lines, so that several parents keep theirs.
 */
function readHeaders(lines: readonly string[]): Map<string, string[]> {
  const headers = new Map<string, string[]>();
  let current: string[] | undefined;
  for (const line of lines) {
    if (line.startsWith(' ')) {
      if (!current) throw new GitObjectError('Commit continuation line has no header.');
      // `current` is the very list that the map holds, so replacing its last value here extends
      // the header read just before. The leading space only marks the continuation and is cut off.
      current.push(`${current.pop()}\n${line.slice(1)}`);
    } else {
      const [name, value] = splitHeader(line, 'Commit');
      current = headers.getOrInsertComputed(name, () => []);
      current.push(value);
    }
  }
  return headers;
}

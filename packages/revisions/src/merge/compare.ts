// What is different between two versions of a file or of all files.

import { sameBytes } from '@zorlen/core';
import { seemsBinary } from '@zorlen/filesystem';
import type { ComparisonNotice } from '../contract/history.ts';
import type { RevisionChange } from '../contract/port.ts';
import type {
  ImmutableRevisionTree,
  RevisionFile,
  TreeFolder,
  TreeItem,
} from '../contract/tree.ts';
import { largeObjectThresholdBytes } from '../large-objects/policy.ts';
import { blobOid } from '../objects/blob-ids.ts';

/**
 * `binary` and `utf-32` stand for contents that are never decoded, so a file that turns from text
 * to binary gets the notice about its encoding, too.
 */
export type TextEncoding = 'utf8' | 'utf8-bom' | 'utf-16le' | 'utf-16be' | 'utf-32' | 'binary';

export interface FileComparison {
  /** Empty unless both versions can be shown as text; so also below. */
  readonly original: string;
  readonly modified: string;
  /** "unsupported": a text in an encoding that can't be read. */
  readonly kind: 'text' | 'binary' | 'unsupported';
  readonly change: 'added' | 'deleted' | 'modified' | 'unchanged';
  readonly notices: readonly ComparisonNotice[];
}

export interface FileVersions {
  readonly original?: RevisionFile | undefined;
  readonly modified?: RevisionFile | undefined;
}

/**
 * Decodes each side by itself, then joins the results. A missing side counts as empty text, and
 * two missing ones are "unchanged".
 */
export function compareRevisionFile({ original, modified }: FileVersions): FileComparison {
  const before = decode(original);
  const after = decode(modified);
  const change = changeOf(original, modified);
  const kinds = [before.kind, after.kind];
  // The order of this list decides: one binary and one unsupported version make "unsupported", and
  // only two texts make "text".
  const kind = (['unsupported', 'binary'] as const).find((one) => kinds.includes(one)) ?? 'text';
  const notices: ComparisonNotice[] = [];
  if (kind === 'text' && change === 'added' && after.text === '') notices.push('empty-added');
  if (kind === 'text' && change === 'deleted' && before.text === '') notices.push('empty-deleted');
  // A missing side decodes as empty UTF-8, so without this check a new UTF-16 file would seem to
  // have changed its encoding.
  if (original && modified) {
    if (before.encoding !== after.encoding) notices.push('encoding');
    if (original.mode !== modified.mode) {
      notices.push(modified.mode === '100755' ? 'executable-added' : 'executable-removed');
    }
    if (kind === 'text') notices.push(...lineNotices(before.text, after.text));
  }
  return { original: before.text, modified: after.text, kind, change, notices };
}

function changeOf(original?: RevisionFile, modified?: RevisionFile): FileComparison['change'] {
  if (isSameFile(original, modified)) return 'unchanged';
  if (!original) return 'added';
  return modified ? 'modified' : 'deleted';
}

/** Whether a revision would record both alike. */
export function isSameFile(
  one: RevisionFile | undefined,
  other: RevisionFile | undefined,
): boolean {
  if (one === other) return true;
  return one?.mode === other?.mode && sameContent(one, other);
}

type Content = Pick<RevisionFile, 'content' | 'deferred'>;

/**
 * The content of a deferred file is an empty array, so comparing bytes would make two different
 * deferred files equal. As soon as one side is deferred, both are therefore checked against its
 * id.
 */
export function sameContent(one: Content | undefined, other: Content | undefined): boolean {
  if (!one || !other) return one === other;
  const { oid } = one.deferred ?? other.deferred ?? {};
  if (oid !== undefined) return isBlob(one, oid) && isBlob(other, oid);
  return one.content === other.content || sameBytes(one.content, other.content);
}

/**
 * Held bytes are hashed to an id of the same kind: 40 digits call for SHA-1, any other length for
 * SHA-256. Hashes of different kinds would never match.
 */
function isBlob({ deferred, content }: Content, oid: string): boolean {
  if (deferred) return deferred.oid === oid;
  return blobOid(content, oid.length === 40 ? 'sha1' : 'sha256') === oid;
}

interface Decoded {
  readonly kind: FileComparison['kind'];
  readonly text: string;
  readonly encoding: TextEncoding;
}

/**
 * The order of the checks matters: size comes first, so that huge contents are never decoded, then
 * the marks, then the guess at binary data. Only `content` is decoded, so a deferred file has to
 * be read beforehand.
 */
function decode(file: RevisionFile | undefined): Decoded {
  if (!file) return { kind: 'text', text: '', encoding: 'utf8' };
  const { content, largeObject } = file;
  if (largeObject || content.length > largeObjectThresholdBytes) {
    return { kind: 'binary', text: '', encoding: 'binary' }; // no page could show the text
  }
  const begins = (...mark: readonly number[]) =>
    mark.every((byte, index) => content[index] === byte);
  // Has to come before the check for UTF-16: FF FE 00 00 also begins with FF FE, the mark of
  // UTF-16LE.
  if (begins(0, 0, 0xfe, 0xff) || begins(0xff, 0xfe, 0, 0)) {
    return { kind: 'unsupported', text: '', encoding: 'utf-32' };
  }
  const encoding = begins(0xff, 0xfe) ? 'utf-16le' : begins(0xfe, 0xff) ? 'utf-16be' : 'utf8';
  if (seemsBinary(content)) return { kind: 'binary', text: '', encoding: 'binary' };
  try {
    // `fatal` makes malformed bytes throw instead of becoming replacement characters. The decoder
    // drops the mark, so EF BB BF 61 and 61 both give "a", and only the encoding still tells them
    // apart.
    const text = new TextDecoder(encoding, { fatal: true }).decode(content);
    return { kind: 'text', text, encoding: begins(0xef, 0xbb, 0xbf) ? 'utf8-bom' : encoding };
  } catch {
    return { kind: 'unsupported', text: '', encoding };
  }
}

function lineNotices(before: string, after: string): ComparisonNotice[] {
  const notices: ComparisonNotice[] = [];
  const styles = [before, after].map(lineEndings);
  // Finds mixed endings that the first line doesn't show: from "a\r\nb\n" to "a\r\nb\r\n", both
  // styles are "\r\n", yet the texts are equal once normalized.
  const differOnlyThere = before !== after && withLineFeeds(before) === withLineFeeds(after);
  // A text without a line end has no style, so going from "a" to "a\n" only gives "final-newline".
  if ((styles[0] && styles[1] && styles[0] !== styles[1]) || differOnlyThere) {
    notices.push('line-endings');
  }
  if (hasFinalNewline(before) !== hasFinalNewline(after)) notices.push('final-newline');
  return notices;
}

/** How the first line ends, or nothing when there is but one. */
function lineEndings(text: string): string | undefined {
  return /\r\n|\r|\n/.exec(text)?.[0];
}

function withLineFeeds(text: string): string {
  return text.replaceAll(/\r\n?/g, '\n');
}

function hasFinalNewline(text: string): boolean {
  return /[\r\n]$/.test(text);
}

/** The changes from one tree to another, by their paths. */
export function diffRevisionTrees({
  original,
  modified,
}: {
  readonly original: ImmutableRevisionTree;
  readonly modified: ImmutableRevisionTree;
}): RevisionChange[] {
  return Array.from(changesBetween(original, modified).keys())
    .toSorted(comparePath)
    .map((path) => {
      const [before, after] = [original.item(path), modified.item(path)];
      const kind = !before ? 'added' : after ? 'modified' : 'deleted';
      return { path, kind };
    });
}

/** Paths under which the trees have different files. Folders that both share needn't be looked at. */
export function differingPaths(one: ImmutableRevisionTree, other: ImmutableRevisionTree): string[] {
  const found: string[] = [];
  // A folder that one side lacks is compared with an empty one, so all files in it are found.
  const visit = (first: TreeFolder = nothing, second: TreeFolder = nothing, prefix = '') => {
    // This compares identity, not contents, so it only holds as long as nobody changes a folder in
    // place.
    if (first === second) return;
    for (const name of namesIn(first.files, second.files)) {
      if (!isSameFile(first.files.get(name), second.files.get(name))) found.push(prefix + name);
    }
    for (const name of namesIn(first.folders, second.folders)) {
      visit(first.folders.get(name), second.folders.get(name), `${prefix}${name}/`);
    }
  };
  visit(one.root, other.root);
  return found;
}

/** What takes one tree to the other, for `with`: its files, links and all else. Paths without an item are gone there. */
export function changesBetween(
  one: ImmutableRevisionTree,
  other: ImmutableRevisionTree,
): Map<string, TreeItem | undefined> {
  // A path that was a file and became a link is in both lists; the map keeps it once.
  const paths = [...differingPaths(one, other), ...differingOthers(one, other)];
  return new Map(paths.map((path) => [path, other.item(path)]));
}

/** Paths under which the trees have different links, submodules and the like. */
export function differingOthers(
  one: ImmutableRevisionTree,
  other: ImmutableRevisionTree,
): string[] {
  const [first, second] = [new Map(one.others()), new Map(other.others())];
  return [...namesIn(first, second)].filter(
    (path) => !isSameItem(first.get(path), second.get(path)),
  );
}

/** Whether a revision would have both alike. */
export function isSameItem(one: TreeItem | undefined, other: TreeItem | undefined): boolean {
  if (one === other || !one || !other) return one === other;
  if (one.mode !== other.mode) return false;
  if ('oid' in one || 'oid' in other) {
    return 'oid' in one && 'oid' in other && one.oid === other.oid;
  }
  return sameContent(one, other); // links have contents, too
}

function namesIn(
  one: ReadonlyMap<string, unknown>,
  other: ReadonlyMap<string, unknown>,
): ReadonlySet<string> {
  return new Set([...one.keys(), ...other.keys()]);
}

/**
 * Shared by all calls as the default side, so nothing may ever be added to its maps.
 */
const nothing: TreeFolder = { files: new Map(), others: new Map(), folders: new Map() };

/** Orders paths by code units, so that every computer has the same order. */
export function comparePath(one: string, other: string): number {
  // "B" comes before "a", as 66 is less than 97, whatever the locale.
  return one < other ? -1 : Number(one > other);
}

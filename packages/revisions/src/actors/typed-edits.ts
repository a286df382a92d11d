// What a person types in the window is known as theirs, whoever writes the same files meanwhile. Here it comes into the text
// of a tree, and is found there again.

import { isAtOrBelow } from '@zorlen/core';
import {
  defaultParameterRecord,
  parameterRecordsFolder,
  serializeParameterRecord,
} from '@zorlen/parameters';
import type { RevisionPort } from '../contract/port.ts';
import type { ImmutableRevisionTree } from '../contract/tree.ts';
import { withContentsAt } from '../merge/deferred.ts';
import { withEditApart } from '../merge/edit-apart.ts';
import { decodeText } from '../merge/text.ts';
import { mergeChangedFile, type MergeOptions } from '../merge/trees.ts';

/** A text that the person has changed in the window, or a model's record with changed values. */
export interface TypedEdit {
  readonly path: string;
  /** Null where there was no file. */
  readonly before: string | null;
  readonly after: string;
}

export interface TypedOptions {
  readonly port: Pick<RevisionPort, 'readContents'>;
  readonly mergeOptions: MergeOptions;
}

/**
 * The tree with the edit, in the form that the text has there or else in the folder's files. What nobody else has changed is the
 * folder's file, with its own line ends and rights.
 */
export async function withTyped(
  options: TypedOptions,
  tree: ImmutableRevisionTree,
  edit: TypedEdit,
  files: ImmutableRevisionTree,
): Promise<ImmutableRevisionTree> {
  const texts = await textsWith(options, tree, edit, files);
  if (!texts) return tree;
  const { edited, found } = texts;
  const isAsFound = found !== undefined && plain(edited) === plain(found);
  return isAsFound
    ? tree.with(new Map([[edit.path, files.item(edit.path)]]))
    : withText(tree, edit.path, edited);
}

/** Whether the edit stands in the files. */
export async function hasTyped(
  options: TypedOptions,
  files: ImmutableRevisionTree,
  edit: TypedEdit,
): Promise<boolean> {
  const texts = await textsWith(options, files, edit, files);
  return texts?.edited === texts?.ours || (texts !== undefined && hasLines(texts.ours, edit));
}

/** Merged once more, an edit may take out what others have written beside it. So its lines are looked for, too. */
function hasLines(text: string, { path, before, after }: TypedEdit): boolean {
  if (isAtOrBelow(path, parameterRecordsFolder)) return false;
  const [now, old, made] = [text, before ?? '', after].map(countLines);
  const changes = Array.from(new Set([...old!.keys(), ...made!.keys()]), (line) => {
    const [there, wanted] = [now!.get(line) ?? 0, made!.get(line) ?? 0];
    return { missing: wanted - there, added: wanted - (old!.get(line) ?? 0) };
  }).filter(({ added }) => added !== 0);
  return changes.length > 0 && changes.every(({ missing, added }) => missing * added <= 0);
}

export function countLines(text: string): ReadonlyMap<string, number> {
  const counts = new Map<string, number>();
  for (const line of linesOf(text)) counts.set(line, (counts.get(line) ?? 0) + 1);
  return counts;
}

/** Without their ends, which may be others in revisions than on the disk. */
export function linesOf(text: string): string[] {
  return text.split(/\r?\n/);
}

interface Texts {
  readonly ours: string;
  readonly edited: string;
  readonly found?: string | undefined;
}

/** The text in the tree, the same with the edit, and that in the folder. Nothing where there is another kind of file. */
async function textsWith(
  { port, mergeOptions }: TypedOptions,
  tree: ImmutableRevisionTree,
  { path, before, after }: TypedEdit,
  files: ImmutableRevisionTree,
): Promise<Texts | undefined> {
  const file = (await withContentsAt(port, tree, [path])).file(path);
  const ours = file ? decodeText(file.content) : '';
  if (ours === undefined) return undefined;
  if (isAtOrBelow(path, parameterRecordsFolder)) {
    // Lines of a record make no sense by themselves.
    const [base, own, theirs] = [before, file && ours, after].map(recordOf);
    const sides = { base: base!, ours: own!, theirs: theirs! };
    const merge = mergeChangedFile(path, sides, { ...mergeOptions, prefer: 'theirs' });
    return { ours, edited: (merge.status === 'merged' && decodeText(merge.content)) || after };
  }
  const there = (await withContentsAt(port, files, [path])).get(path);
  const found = there && decodeText(there);
  const like = ours || found;
  const formed = (typed: string) => (like ? inFormOf(like, typed) : typed);
  const theirs = formed(after);
  // An agent may have made the file, which is of no use without its other lines.
  const text = file ? withEditApart({ base: formed(before ?? ''), ours, theirs }) : theirs;
  return { ours, edited: text ?? theirs, found };
}

/** A model without a record has its own values. */
function recordOf(text: string | null | undefined): Uint8Array {
  return text ? new TextEncoder().encode(text) : serializeParameterRecord(defaultParameterRecord);
}

/** Revisions may have other line ends than the disk, and typed texts come with either. */
export function inFormOf(like: string, typed: string): string {
  const text = typed.startsWith(mark) ? typed.slice(1) : typed;
  return (like.startsWith(mark) ? mark : '') + withLineEndsOf(like, text);
}

export function withLineEndsOf(like: string, text: string): string {
  const hasPairs = text.includes('\r\n');
  const [from, to] = like.includes('\r\n') ? ['\n', '\r\n'] : ['\r\n', '\n'];
  const isFormed = hasPairs === like.includes('\r\n'); // a text that mixes them stays as it is
  return isFormed ? text : text.replaceAll(from, to);
}

function plain(text: string): string {
  return (text.startsWith(mark) ? text.slice(1) : text).replaceAll('\r\n', '\n');
}

const mark = '\ufeff';

export function withText(
  tree: ImmutableRevisionTree,
  path: string,
  text: string,
): ImmutableRevisionTree {
  const content = new TextEncoder().encode(text);
  return tree.with(new Map([[path, { content, mode: tree.mode(path) ?? '100644' }]]));
}

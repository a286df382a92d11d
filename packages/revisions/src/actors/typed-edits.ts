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

/** A text that the person has typed in the window, with line feeds alone, or a model's record with changed values. */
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

/** The files with the edit. */
export async function withTyped(
  options: TypedOptions,
  tree: ImmutableRevisionTree,
  edit: TypedEdit,
): Promise<ImmutableRevisionTree> {
  const texts = await textsWith(options, tree, edit);
  return texts ? withText(tree, edit.path, texts.edited) : tree;
}

/** The edits that were known before the files were looked at, and those since that stand in them: one hears of each late. */
export async function typedIn(
  options: TypedOptions,
  files: ImmutableRevisionTree,
  before: readonly TypedEdit[],
  all: readonly TypedEdit[],
): Promise<readonly TypedEdit[]> {
  const typed = [...before];
  const later = new Set<string>();
  for (const edit of all) {
    if (before.includes(edit) || later.has(edit.path)) continue;
    if (await isIn(options, files, edit)) typed.push(edit);
    else later.add(edit.path);
  }
  return typed;
}

/** Whether the edit stood in the files already. */
async function isIn(
  options: TypedOptions,
  files: ImmutableRevisionTree,
  edit: TypedEdit,
): Promise<boolean> {
  const texts = await textsWith(options, files, edit);
  return texts?.edited === texts?.ours;
}

/** The text in the tree, and the same with the edit. Nothing where there is another kind of file. */
async function textsWith(
  { port, mergeOptions }: TypedOptions,
  tree: ImmutableRevisionTree,
  { path, before, after }: TypedEdit,
): Promise<{ readonly ours: string; readonly edited: string } | undefined> {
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
  // The window knows neither the line ends nor the mark at the beginning.
  const formed = (typed: string) =>
    (ours.startsWith(mark) ? mark : '') +
    (ours.includes('\r\n') ? typed.replaceAll('\n', '\r\n') : typed);
  const theirs = formed(after);
  // An agent may have made the file, which is of no use without its other lines.
  const text = file ? withEditApart({ base: formed(before ?? ''), ours, theirs }) : theirs;
  return { ours, edited: text ?? theirs };
}

/** A model without a record has its own values. */
function recordOf(text: string | null | undefined): Uint8Array {
  return text ? new TextEncoder().encode(text) : serializeParameterRecord(defaultParameterRecord);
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

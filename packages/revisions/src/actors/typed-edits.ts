// What a person types in the window is known as theirs, whoever writes the same files meanwhile. Here it comes into the text
// of a tree, and is found there again.

import type { RevisionPort } from '../contract/port.ts';
import type { ImmutableRevisionTree } from '../contract/tree.ts';
import { withContentsAt } from '../merge/deferred.ts';
import { withEditApart } from '../merge/edit-apart.ts';
import { decodeText } from '../merge/text.ts';

/** A text that the person has typed in the window, with line feeds alone. */
export interface TypedEdit {
  readonly path: string;
  /** Null where there was no file. */
  readonly before: string | null;
  readonly after: string;
}

type ContentsPort = Pick<RevisionPort, 'readContents'>;

/** The files with the edit. */
export async function withTyped(
  port: ContentsPort,
  tree: ImmutableRevisionTree,
  edit: TypedEdit,
): Promise<ImmutableRevisionTree> {
  const texts = await textsWith(port, tree, edit);
  return texts ? withText(tree, edit.path, texts.edited) : tree;
}

/** The edits that were known before the files were looked at, and those since that stand in them: one hears of each late. */
export async function typedIn(
  port: ContentsPort,
  files: ImmutableRevisionTree,
  before: readonly TypedEdit[],
  all: readonly TypedEdit[],
): Promise<readonly TypedEdit[]> {
  const typed = [...before];
  const later = new Set<string>();
  for (const edit of all) {
    if (before.includes(edit) || later.has(edit.path)) continue;
    if (await isIn(port, files, edit)) typed.push(edit);
    else later.add(edit.path);
  }
  return typed;
}

/** Whether the edit stood in the files already. */
async function isIn(
  port: ContentsPort,
  files: ImmutableRevisionTree,
  edit: TypedEdit,
): Promise<boolean> {
  const texts = await textsWith(port, files, edit);
  return texts?.edited === texts?.ours;
}

/** The text in the tree, and the same with the edit. Nothing where there is another kind of file. */
async function textsWith(
  port: ContentsPort,
  tree: ImmutableRevisionTree,
  { path, before, after }: TypedEdit,
): Promise<{ readonly ours: string; readonly edited: string } | undefined> {
  const file = (await withContentsAt(port, tree, [path])).file(path);
  const ours = file ? decodeText(file.content) : '';
  if (ours === undefined) return undefined;
  // The window knows neither the line ends nor the mark at the beginning.
  const formed = (typed: string) =>
    (ours.startsWith(mark) ? mark : '') +
    (ours.includes('\r\n') ? typed.replaceAll('\n', '\r\n') : typed);
  const theirs = formed(after);
  // An agent may have made the file, which is of no use without its other lines.
  const text = file ? withEditApart({ base: formed(before ?? ''), ours, theirs }) : theirs;
  return { ours, edited: text ?? theirs };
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

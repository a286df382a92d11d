// What a person changes in the window is known as theirs, whoever works in the same folder meanwhile. Here it comes into a
// tree, and is found there again.

import { isAtOrBelow } from '@zorlen/core';
import { qivPathPolicy, type PersonsChange } from '@zorlen/filesystem';
import type { ImmutableRevisionTree, TreeItem } from '../contract/tree.ts';
import { attributesFileName } from '../large-objects/attributes.ts';
import { readLfsPointer } from '../large-objects/pointer.ts';
import { isSameItem } from '../merge/compare.ts';
import { decodeText } from '../merge/text.ts';
import { isLeftOut, type LeftOutOptions } from '../saving/left-out.ts';
import { hasTyped, withTyped, type TypedEdit, type TypedOptions } from './typed-edits.ts';

export type PersonsEdit = TypedEdit | MovedFiles | GoneFiles | WholeFiles;

/** A file or a folder has another name. What an agent has changed in it stays the agent's. */
export interface MovedFiles {
  readonly from: string;
  readonly to: string;
}

/** A file or a folder was deleted. */
export interface GoneFiles {
  readonly gone: string;
}

/** Files and folders that count as the person's as they are, such as pictures that were imported. */
export interface WholeFiles {
  readonly whole: readonly string[];
}

export type EditOptions = TypedOptions & LeftOutOptions;

/** What a change of the folder's files means for its revisions. */
export function editsOf(changes: readonly PersonsChange[]): PersonsEdit[] {
  const edits: PersonsEdit[] = [];
  const whole: string[] = [];
  for (const change of changes) {
    if ('from' in change) {
      edits.push(change);
      continue;
    }
    const { path, before, after } = change;
    const [was, is] = [before && decodeText(before), after && decodeText(after)];
    if (after === null) edits.push({ gone: path });
    else if (was !== undefined && is !== undefined) edits.push({ path, before: was, after: is! });
    else whole.push(path);
  }
  return whole.length > 0 ? [...edits, { whole }] : edits;
}

/** What the history can have of an edit. A file that was left out until it was moved is a new one. */
export function savedPartOf(
  edit: PersonsEdit,
  isIgnored: (path: string) => boolean,
): PersonsEdit | undefined {
  const isSaved = (path: string) => qivPathPolicy.classify(path).versioned && !isIgnored(path);
  if ('from' in edit) {
    if (isSaved(edit.from)) return isSaved(edit.to) ? edit : { gone: edit.from };
    return isSaved(edit.to) ? { whole: [edit.to] } : undefined;
  }
  const places = placesOfEdit(edit).filter(isSaved);
  if (places.length === 0) return undefined;
  return 'whole' in edit ? { whole: places } : edit;
}

/** Files that count as the person's as they are do so under their new names, too. */
export function wholeAfter(
  edits: readonly PersonsEdit[],
  move: MovedFiles,
): WholeFiles | undefined {
  let places: string[] = [];
  for (const edit of [...edits, move]) {
    if ('whole' in edit) places.push(...edit.whole);
    else if ('from' in edit) places = places.flatMap((place) => placesAfter(place, edit));
  }
  const whole = places.filter((place) => isAtOrBelow(place, move.to));
  return whole.length > 0 ? { whole: Array.from(new Set(whole)) } : undefined;
}

function placesAfter(place: string, { from, to }: MovedFiles): string[] {
  if (isAtOrBelow(place, from)) return [to + place.slice(from.length)];
  return isAtOrBelow(from, place) ? [place, to] : [place];
}

/** The paths at and below which an edit changes something. */
export function placesOfEdit(edit: PersonsEdit): readonly string[] {
  if ('path' in edit) return [edit.path];
  if ('from' in edit) return [edit.from, edit.to];
  return 'gone' in edit ? [edit.gone] : edit.whole;
}

export function isTyped(edit: PersonsEdit | undefined): edit is TypedEdit {
  return edit !== undefined && 'path' in edit;
}

/** Whether the edits change anything in the same place. */
export function meet(one: PersonsEdit, other: PersonsEdit): boolean {
  const places = placesOfEdit(other);
  return placesOfEdit(one).some((place) =>
    places.some((at) => isAtOrBelow(place, at) || isAtOrBelow(at, place)),
  );
}

/** The tree with the edit. The files are those of the folder, without what is to stay out of the history. */
export async function withEdit(
  options: EditOptions,
  tree: ImmutableRevisionTree,
  edit: PersonsEdit,
  files: ImmutableRevisionTree,
): Promise<ImmutableRevisionTree> {
  if (isTyped(edit)) {
    const { path } = edit;
    if (await isLeftOut(options, files, path)) return tree;
    const content = files.get(path);
    return content && readLfsPointer(content) // the text lies beside the commits
      ? withWhole(tree, { whole: [path] }, files)
      : withTyped(options, tree, edit, files);
  }
  if ('from' in edit) {
    const isKept = hasAny(files, edit.to) || !(await isLeftOut(options, files, edit.to));
    return isKept ? withMove(tree, edit) : withoutFiles(tree, edit.from, files);
  }
  return 'gone' in edit ? withoutFiles(tree, edit.gone, files) : withWhole(tree, edit, files);
}

export function withMove(
  tree: ImmutableRevisionTree,
  { from, to }: MovedFiles,
): ImmutableRevisionTree {
  const moved = itemsBelow(tree, from);
  if (moved.length === 0) return tree;
  const changes = new Map<string, TreeItem | undefined>();
  for (const [path] of [...itemsBelow(tree, to), ...moved]) changes.set(path, undefined);
  for (const [path, item] of moved) changes.set(to + path.slice(from.length), item);
  return tree.with(changes);
}

/** What is still there as before couldn't be read, or is kept by rules. */
function withoutFiles(
  tree: ImmutableRevisionTree,
  gone: string,
  files: ImmutableRevisionTree,
): ImmutableRevisionTree {
  const left = itemsBelow(tree, gone).filter(([path, item]) => !isSameItem(item, files.item(path)));
  return left.length > 0 ? tree.with(new Map(left.map(([path]) => [path, undefined]))) : tree;
}

function withWhole(
  tree: ImmutableRevisionTree,
  { whole }: WholeFiles,
  files: ImmutableRevisionTree,
): ImmutableRevisionTree {
  const changes = new Map<string, TreeItem | undefined>();
  for (const place of whole) {
    for (const [path] of itemsBelow(tree, place)) changes.set(path, undefined);
    for (const [path, item] of itemsBelow(files, place)) changes.set(path, item);
  }
  const hasLarge = [...changes.values()].some((item) => item && 'largeObject' in item);
  if (hasLarge) changes.set(attributesFileName, files.item(attributesFileName)); // it has their lines
  return changes.size > 0 ? tree.with(changes) : tree;
}

/** The edits that were known before the files were looked at, and those since that stand in them: one hears of each late. */
export async function editsIn(
  options: EditOptions,
  files: ImmutableRevisionTree,
  before: readonly PersonsEdit[],
  all: readonly PersonsEdit[],
): Promise<readonly PersonsEdit[]> {
  const found = [...before];
  const later: PersonsEdit[] = [];
  for (const edit of all) {
    if (before.includes(edit)) continue;
    const isThere = !later.some((one) => meet(one, edit)) && (await standsIn(options, files, edit));
    (isThere ? found : later).push(edit);
  }
  return found;
}

/** Whether the files are as the edit has left them, also where others have written beside it. */
export async function standsIn(
  options: TypedOptions,
  files: ImmutableRevisionTree,
  edit: PersonsEdit,
): Promise<boolean> {
  if (isTyped(edit)) return hasAny(files, edit.path) && hasTyped(options, files, edit);
  if ('from' in edit) return hasAny(files, edit.to) && !hasAny(files, edit.from);
  return 'gone' in edit
    ? !hasAny(files, edit.gone)
    : edit.whole.every((path) => hasAny(files, path));
}

export function hasAny(files: ImmutableRevisionTree, path: string): boolean {
  return files.item(path) !== undefined || files.folder(path) !== undefined;
}

function itemsBelow(tree: ImmutableRevisionTree, path: string): [string, TreeItem][] {
  const files = Array.from(tree.entries(path), (entry): [string, TreeItem] => [
    entry.path,
    tree.item(entry.path)!,
  ]);
  return [...files, ...tree.others(path)];
}

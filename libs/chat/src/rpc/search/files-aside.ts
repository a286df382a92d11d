import { isAtOrBelow } from '@zorlen/core';
import type { ToolFileSystem } from '@zorlen/filesystem';
import createRules, { type Ignore } from 'ignore';
import { artifactsDirectory } from '../../artifacts/write-artifact-set.ts';
import { globMatcher } from './glob-matcher.ts';

const asideFolders = [artifactsDirectory, '.qiv/parameters'];
const MAX_PLACES = 20; // that are told of

export interface SearchPlace {
  readonly files: Pick<ToolFileSystem, 'readFile'>;
  readonly folder: string;
  readonly glob?: string | undefined;
  /**
   * Whether single files that Git ignores are left out, too. Whole folders of them are, such as those of a build, but
   * many people keep scans and exports out of the history that they work with.
   */
  readonly withoutIgnoredFiles: boolean;
}

/** Files that would have matched, but weren't looked at. */
export interface LeftOut {
  readonly totalFiles: number;
  /** The folders and files that have to be named to be searched. */
  readonly places: readonly string[];
}

export interface ChosenFiles<File> {
  readonly chosen: File[];
  /** An agent that isn't told takes them for missing. */
  readonly leftOut?: LeftOut;
}

/**
 * Chooses the files that match the glob, without those that would hide the person's sources from whoever searches the
 * whole project: installed packages, exports, saved values, and what Git ignores. They are there for a search whose
 * folder or glob names them.
 */
export async function chooseFiles<File>(
  found: readonly File[],
  pathOf: (file: File) => string,
  place: SearchPlace,
): Promise<ChosenFiles<File>> {
  const { folder, glob } = place;
  const isWanted = glob === undefined ? () => true : globMatcher(glob);
  const named = new Set(glob?.split(/[/{},]/));
  const asideOf = await asideFinder(found.map(pathOf), place);
  const places = new Set<string>();
  const wanted = found.filter((file) => isWanted(pathOf(file)));
  const chosen = wanted.filter((file) => {
    const aside = asideOf(pathOf(file));
    if (aside === undefined || isAtOrBelow(folder, aside)) return true;
    if (named.has(aside.slice(aside.lastIndexOf('/') + 1))) return true;
    places.add(aside);
    return false;
  });
  const totalFiles = wanted.length - chosen.length;
  if (totalFiles === 0) return { chosen };
  return { chosen, leftOut: { totalFiles, places: [...places].toSorted().slice(0, MAX_PLACES) } };
}

/** Finds the outermost folder or file that is left out and has the path in it. */
async function asideFinder(
  paths: readonly string[],
  { files, folder, withoutIgnoredFiles }: SearchPlace,
): Promise<(path: string) => string | undefined> {
  const rules = await readIgnoreFiles(files, paths);
  const sources = paths.filter((path) => !isIgnoreFile(path) && !isNeverSource(path));
  const hidesAll = (one: IgnoreFile) =>
    sources.every((path) => !isAtOrBelow(path, one.folder) || isIgnoredBy(one, path, false));
  const [hiding = [], telling = []] = [true, false].map((isHiding) =>
    rules.filter((one) => hidesAll(one) === isHiding),
  );
  // Some programs hide their folder as a whole from within. But where all of the searched folder is hidden, the project
  // lies in the repository of something else.
  const hidden = new Set(
    hiding.map((one) => one.folder).filter((one) => !isAtOrBelow(folder, one)),
  );

  const asideAt = new Map<string, string | undefined>();
  const asideOf = (path: string, isFolder: boolean): string | undefined => {
    const end = path.lastIndexOf('/');
    const above = end < 0 ? undefined : asideOfFolder(path.slice(0, end));
    if (above !== undefined) return above;
    const isAside =
      path.slice(end + 1) === 'node_modules' ||
      asideFolders.includes(path) ||
      hidden.has(path) ||
      ((isFolder || withoutIgnoredFiles) &&
        telling.some((one) => isIgnoredBy(one, path, isFolder)));
    return isAside ? path : undefined;
  };
  const asideOfFolder = (path: string) => {
    if (!asideAt.has(path)) asideAt.set(path, asideOf(path, true));
    return asideAt.get(path);
  };
  return (path) => asideOf(path, false);
}

const isIgnoreFile = (path: string) => /(?:^|\/)\.gitignore$/.test(path);
const isNeverSource = (path: string) =>
  /(?:^|\/)node_modules\//.test(path) || asideFolders.some((one) => isAtOrBelow(path, one));

/** Each holds for its own folder. */
interface IgnoreFile {
  readonly folder: string;
  readonly rules: Ignore;
}

async function readIgnoreFiles(
  files: SearchPlace['files'],
  paths: readonly string[],
): Promise<IgnoreFile[]> {
  const found: IgnoreFile[] = [];
  const names = paths.filter(isIgnoreFile);
  if (!names.includes('.gitignore')) names.push('.gitignore'); // a search may begin below it
  for (const path of names) {
    if (isNeverSource(path)) continue;
    const text = await files.readFile(path).catch(() => undefined);
    const folder = path.slice(0, -'/.gitignore'.length);
    if (text) found.push({ folder, rules: createRules().add(text) });
  }
  return found;
}

function isIgnoredBy({ folder, rules }: IgnoreFile, path: string, isFolder: boolean): boolean {
  if (path === folder || !isAtOrBelow(path, folder)) return false;
  const inside = folder === '' ? path : path.slice(folder.length + 1);
  return rules.ignores(inside + (isFolder ? '/' : ''));
}

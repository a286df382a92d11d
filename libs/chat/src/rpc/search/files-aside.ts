import { isAtOrBelow } from '@zorlen/core';
import type { ToolFileSystem } from '@zorlen/filesystem';
import createRules, { type Ignore } from 'ignore';
import { artifactsDirectory } from '../../artifacts/write-artifact-set.ts';

const asideFolders = [artifactsDirectory, '.qiv/parameters'];

/**
 * Leaves out what would hide the person's sources from whoever searches the whole project: installed packages, exports,
 * saved values, and what Git ignores. It is there for a search whose folder or glob names it.
 */
export async function withoutFilesAside<File>(
  found: readonly File[],
  pathOf: (file: File) => string,
  { files, folder, glob }: SearchPlace,
): Promise<File[]> {
  const named = new Set(glob?.split(/[/{},]/));
  const isIgnored = await readIgnoreFiles(files, found.map(pathOf));
  const asideAt = new Map<string, string | undefined>();
  /** The outermost folder or file that is left out and has the path in it. */
  const asideOf = (path: string, isFolder: boolean): string | undefined => {
    const end = path.lastIndexOf('/');
    const above = end < 0 ? undefined : asideOfFolder(path.slice(0, end));
    if (above !== undefined) return above;
    const isAside =
      path.slice(end + 1) === 'node_modules' ||
      asideFolders.includes(path) ||
      isIgnored(path, isFolder);
    return isAside ? path : undefined;
  };
  const asideOfFolder = (path: string) => {
    if (!asideAt.has(path)) asideAt.set(path, asideOf(path, true));
    return asideAt.get(path);
  };
  return found.filter((file) => {
    const aside = asideOf(pathOf(file), false);
    if (aside === undefined || isAtOrBelow(folder, aside)) return true;
    return named.has(aside.slice(aside.lastIndexOf('/') + 1));
  });
}

export interface SearchPlace {
  readonly files: Pick<ToolFileSystem, 'readFile'>;
  readonly folder: string;
  readonly glob?: string | undefined;
}

/** Each file holds for its own folder. */
async function readIgnoreFiles(files: SearchPlace['files'], paths: readonly string[]) {
  const rules: [folder: string, rules: Ignore][] = [];
  const names = paths.filter((path) => /(?:^|\/)\.gitignore$/.test(path));
  if (!names.includes('.gitignore')) names.push('.gitignore'); // a search may begin below it
  for (const path of names) {
    if (/(?:^|\/)node_modules\//.test(path)) continue;
    const text = await files.readFile(path).catch(() => undefined);
    if (text) rules.push([path.slice(0, -'.gitignore'.length), createRules().add(text)]);
  }
  return (path: string, isFolder: boolean) =>
    rules.some(([folder, own]) => {
      if (!path.startsWith(folder) || path === folder) return false;
      return own.ignores(path.slice(folder.length) + (isFolder ? '/' : ''));
    });
}

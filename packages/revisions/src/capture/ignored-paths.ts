import { fileNameOf, parentPathOf } from '@zorlen/core';

export function isIgnoreRules(path: string): boolean {
  return fileNameOf(path).toLowerCase() === '.gitignore';
}

/** Whether the path or a folder above it is listed. Folders end in "/". */
export function coversPath(ignored: ReadonlySet<string>, path: string): boolean {
  return ignored.size > 0 && coveringPath(ignored, path) !== undefined;
}

/** What is listed of the path: itself, or the nearest folder with it. */
export function coveringPath(ignored: ReadonlySet<string>, path: string): string | undefined {
  if (ignored.has(path)) return path;
  for (let folder = path; folder !== ''; folder = parentPathOf(folder)) {
    if (ignored.has(`${folder}/`)) return `${folder}/`;
  }
  return undefined;
}

/** The same for many paths. Each folder is looked up once, and not for all that it has. */
export function coverOf(ignored: ReadonlySet<string>): (path: string) => boolean {
  const folders = new Map([['', false]]);
  const isFolderIgnored = (folder: string): boolean => {
    const known = folders.get(folder);
    if (known !== undefined) return known;
    const isIgnored = ignored.has(`${folder}/`) || isFolderIgnored(parentPathOf(folder));
    folders.set(folder, isIgnored);
    return isIgnored;
  };
  return (path) =>
    ignored.size > 0 &&
    (ignored.has(path) || ignored.has(`${path}/`) || isFolderIgnored(parentPathOf(path)));
}

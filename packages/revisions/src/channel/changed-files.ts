import { fileNameOf } from '@zorlen/core';
import { parameterRecordsFolder } from '@zorlen/parameters';
import type { ChangedFiles, FileChange } from '../contract/history.ts';

/** Whoever reads more names than these sees the files themselves. */
const MAX_NAMES = 50;

/** Lists up to three names. Of more, the first one stands for all. */
const MAX_LISTED = 3;

type Change = Pick<FileChange, 'path' | 'kind'>;

/** What people call the files that changed. A model and its saved values are one thing to them. */
export function changedFilesOf(changes: readonly Change[]): ChangedFiles {
  const subjects = new Map<string, boolean>(); // by their paths, whether they were deleted
  for (const { path, kind } of changes) {
    const model = modelOfRecord(path);
    if (model === undefined) subjects.set(path, kind === 'deleted');
    else if (!subjects.has(model)) subjects.set(model, false);
  }
  const paths = [...subjects.keys()];
  const alike = Map.groupBy(paths, shortNameOf);
  const names = paths.slice(0, MAX_NAMES).map((path) => {
    const others = alike.get(shortNameOf(path))!.filter((other) => other !== path);
    const isSameFile = (other: string) => fileNameOf(other) === fileNameOf(path);
    const name =
      others.length === 0 ? shortNameOf(path) : others.some(isSameFile) ? path : fileNameOf(path);
    return subjects.get(path) ? `${name} (deleted)` : name;
  });
  return { names, count: paths.length };
}

/** Such as "foot, shade" or "foot and 11 more". */
export function wordsOfFiles({ names, count }: ChangedFiles): string {
  return count <= MAX_LISTED ? names.join(', ') : `${names[0]} and ${count - 1} more`;
}

/** The model whose saved values stand in the file, if it is such a record. */
export function modelOfRecord(path: string): string | undefined {
  const folder = `${parameterRecordsFolder}/`;
  return path.startsWith(folder) ? path.slice(folder.length).replace(/\.json$/, '') : undefined;
}

/** Such as "view front-door", if the file is the record of a saved view. */
export function viewOfRecord(path: string): string | undefined {
  const [, name] = /^\.qiv\/views\/([^/]+)\.json$/.exec(path) ?? [];
  return name && `view ${name}`;
}

/**
 * The file's name without what tells its language: "foot" for "parts/foot.replicad.ts". Others keep their endings, or who
 * takes a change of "foot" back would lose the "foot.stl" that they have exported since.
 */
function shortNameOf(path: string): string {
  return viewOfRecord(path) ?? fileNameOf(path).replace(languageEnding, '');
}

const languageEnding =
  /(?<=.)(?:(?:\.(?:build123d|[a-z]+))?\.(?:[cm]?[jt]sx?|py|cs)|\.(?:scad|kcl|jscad))$/i;

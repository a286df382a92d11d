import { fileNameOf } from '@zorlen/core';
import { parameterRecordsFolder } from '@zorlen/parameters';
import type { ChangedFiles, FileChange } from '../contract/history.ts';

/** Whoever reads more names than these sees the files themselves. */
const MAX_NAMES = 50;

/** Lists up to three names. Of more, the first one stands for all. */
const MAX_LISTED = 3;

type Change = Pick<FileChange, 'path' | 'kind'>;

/** The files of a change by the paths that people know. A model and its saved values are one thing to them. */
export interface ChangedPaths {
  readonly paths: readonly string[];
  readonly deleted: ReadonlySet<string>;
  readonly count: number;
}

/** What people call the files that changed. */
export function changedFilesOf(changes: readonly Change[]): ChangedFiles {
  const changed = changedPathsOf(changes);
  return nameChanges([changed])[0]!;
}

export function changedPathsOf(changes: readonly Change[]): ChangedPaths {
  const subjects = new Map<string, boolean>(); // by their paths, whether they were deleted
  for (const { path, kind } of changes) {
    const model = modelOfRecord(path);
    if (model === undefined) subjects.set(path, kind === 'deleted');
    else if (!subjects.has(model)) subjects.set(model, false);
  }
  const paths = [...subjects.keys()].slice(0, MAX_NAMES);
  const deleted = new Set(paths.filter((path) => subjects.get(path)));
  return { paths, deleted, count: subjects.size };
}

/** Names the files of changes that are listed together: each file has one name there, and no two have the same. */
export function nameChanges(changes: readonly ChangedPaths[]): ChangedFiles[] {
  const all = new Set(changes.flatMap(({ paths }) => paths));
  const [alike, alikeWithEnding] = [shortNameOf, fileNameOf].map((name) => Map.groupBy(all, name));
  const nameOf = (path: string) => {
    if (alike!.get(shortNameOf(path))!.length === 1) return shortNameOf(path);
    return alikeWithEnding!.get(fileNameOf(path))!.length === 1 ? fileNameOf(path) : path;
  };
  return changes.map(({ paths, deleted, count }) => ({
    names: paths.map((path) => (deleted.has(path) ? `${nameOf(path)} (deleted)` : nameOf(path))),
    count,
  }));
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

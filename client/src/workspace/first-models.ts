import { fileNameOf, parentPathOf } from '@zorlen/core';
import { splitFileName } from '../file-name.ts';
import { isModelName, isSurelyModelName, isWrittenByProgram } from '../model/model-names.ts';

/**
 * The files of a project that may be models, in the order in which one is looked for to begin with. Scripts come last, since
 * many do other work. But what was saved from one, such as "carriage.stl" from "carriage.ts", comes after it.
 */
export function firstModels(paths: readonly string[]): readonly string[] {
  const surely = paths.filter(isSurelyModelName);
  const scripts = paths.filter((path) => isModelName(path) && !isSurelyModelName(path));
  const sources = [...surely, ...scripts].filter((path) => !isWrittenByProgram(path));
  const inOrder = surely.flatMap((path) =>
    isWrittenByProgram(path)
      ? [...sources.filter((source) => isNamedAfter(path, source)), path]
      : path,
  );
  return Array.from(new Set([...inOrder, ...scripts]));
}

/** Among models that take the place of one that is gone, those of its name come first: most likely it was moved there. */
export function startingWithMoved(models: readonly string[], gone = ''): readonly string[] {
  const isMoved = (path: string) => fileNameOf(path) === fileNameOf(gone);
  return [...models.filter(isMoved), ...models.filter((path) => !isMoved(path))];
}

/** Exports add values to the name of their source, as "carriage-600.stl", or a number. */
function isNamedAfter(path: string, source: string): boolean {
  const [[stem], [sourceStem]] = [splitFileName(path), splitFileName(source)];
  const isAlike = stem === sourceStem || /^[- ]/.test(stem.slice(sourceStem.length));
  return parentPathOf(path) === parentPathOf(source) && stem.startsWith(sourceStem) && isAlike;
}

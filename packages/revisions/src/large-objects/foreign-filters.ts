/*
 * Finds the paths that Git attributes send through a filter other than Git LFS. `filteredIn` reads
 * the attributes beside the revisions once, then combines them with the attributes files of each
 * revision and asks `foreignFilters` for a verdict on each.
 */
import { fileNameOf } from '@zorlen/core';
import type { RevisionPort } from '../contract/port.ts';
import { attributesFileName, filterStateOf, type AttributesFiles } from './attributes.ts';
import { attributesIn } from './policy.ts';

type AttributesBeside = Awaited<ReturnType<RevisionPort['attributesBeside']>>;

/** Tells which files go through a filter other than Git LFS. Returns nothing where none do. */
export function foreignFilters(
  files: AttributesFiles,
  { repository, persons }: AttributesBeside,
  ignoreCase: boolean,
): ((path: string) => boolean) | undefined {
  // Order matters: the first level that states anything about a path decides. With `=lfs` in
  // `repository`, another filter named in `files` no longer counts.
  const levels = [alone(repository), files, alone(persons)];
  // A cheap look at the text spares building the matchers. The callers have to handle the
  // undefined result.
  if (!levels.some((level) => level.values().some(namesFilter))) return undefined;
  const states = levels.map((level) => filterStateOf(level, { ignoreCase }));
  return (path) => {
    for (const stateOf of states) {
      const state = stateOf(path);
      if (state !== undefined) return state.startsWith('=') && state !== '=lfs';
    }
    return false;
  };
}

function alone(text: string): AttributesFiles {
  return new Map([[attributesFileName, text]]);
}

function namesFilter(text: string): boolean {
  // The name must end after `lfs`: `filter=lfs -text` doesn't match, but `filter=lfs2` does.
  return /\bfilter=(?!lfs(?:\s|$))/.test(text);
}

/** The attributes files of a revision. */
export async function attributesAt(
  port: Pick<RevisionPort, 'listTree' | 'readTree'>,
  revisionId: string,
): Promise<AttributesFiles> {
  const listed = (await port.listTree(revisionId)).map(({ path }) => path);
  const paths = listed.filter((path) => fileNameOf(path) === attributesFileName);
  const tree = await port.readTree(revisionId, { paths, largeObjects: 'local' });
  return tree ? attributesIn(tree) : new Map();
}

/** Tells which files one of the revisions puts through such a filter. */
export async function filteredIn(
  port: Pick<RevisionPort, 'attributesBeside' | 'describe' | 'listTree' | 'readTree'>,
  revisionIds: readonly string[],
): Promise<(path: string) => boolean> {
  const beside = await port.attributesBeside();
  const { ignoreCase = false } = await port.describe();
  const verdicts = revisionIds.map(async (id) =>
    foreignFilters(await attributesAt(port, id), beside, ignoreCase),
  );
  const all = await Promise.all(verdicts);
  // One revision is enough. A revision without such filters has no verdict function and counts as
  // no.
  return (path) => all.some((isFiltered) => isFiltered?.(path));
}

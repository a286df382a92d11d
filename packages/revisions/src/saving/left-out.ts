// What a person types can reach the history without a capture, which knows the files that are to stay out of it.

import { qivPathPolicy } from '@zorlen/filesystem';
import { isIgnoreRules } from '../capture/ignored-paths.ts';
import type { RevisionPort } from '../contract/port.ts';
import { isFile, type ImmutableRevisionTree } from '../contract/tree.ts';
import { liveCheckoutId } from '../git/checkouts.ts';
import { foreignFilters } from '../large-objects/foreign-filters.ts';
import { attributesIn } from '../large-objects/policy.ts';
import type { Captures } from './captures.ts';

export interface LeftOutOptions {
  readonly port: Pick<
    RevisionPort,
    'attributesBeside' | 'describe' | 'ignoreContext' | 'ignoreRulesFor'
  >;
  readonly captures: Pick<Captures, 'isFiltered' | 'isIgnored'>;
}

/**
 * Whether no revision may have what the person has typed at the path, since the file is ignored, for example. The files are
 * those of the last capture of the project folder. By now, the file may be gone from there.
 */
export async function isLeftOut(
  { port, captures }: LeftOutOptions,
  files: ImmutableRevisionTree,
  path: string,
): Promise<boolean> {
  const item = files.item(path);
  if (item) return !isFile(item);
  if (captures.isIgnored(liveCheckoutId, path) || captures.isFiltered(liveCheckoutId, path)) {
    return true;
  }
  if (!qivPathPolicy.classify(path).versioned) return true;
  const { ignoreCase = false } = await port.describe();
  const beside = await port.attributesBeside();
  if (foreignFilters(attributesIn(files), beside, ignoreCase)?.(path)) return true;
  const ignoreFiles = new Map(
    Array.from(files.entries())
      .filter((file) => isIgnoreRules(file.path))
      .map((file) => [file.path, file.content]),
  );
  return (await port.ignoreRulesFor(ignoreFiles, [path], await port.ignoreContext())).has(path);
}

/*
 * Edits the dependencies of a manifest in place and sorts them by name, after checks that leave
 * the manifest untouched if they find a conflict.
 */
import { isPlainRecord, type PlainRecord } from '@zorlen/core';
import { isPackageName } from './package-names.ts';

const inEnglish = new Intl.Collator('en');

/** Changes what the manifest depends on, or tells why it can't. */
export function editDependencies(
  manifest: PlainRecord,
  add: ReadonlyMap<string, string>,
  remove: readonly string[],
): { readonly conflict: string } | undefined {
  const { dependencies = {} } = manifest;
  if (!isPlainRecord(dependencies)) {
    return {
      conflict: 'package.json dependencies must be an object. Fix it by hand, then run Install.',
    };
  }
  const wrong = [...add.keys(), ...remove].find((name) => !isPackageName(name));
  if (wrong !== undefined) return { conflict: `'${wrong}' is not an npm package name.` };

  // Of two entries with one name the later counts, so an added range replaces the declared one. A
  // name both added and removed ends up removed.
  const edited = new Map([...Object.entries(dependencies), ...add]);
  for (const name of remove) edited.delete(name);
  manifest['dependencies'] = Object.fromEntries(
    [...edited].toSorted(([first], [second]) => inEnglish.compare(first, second)),
  );
  return undefined;
}

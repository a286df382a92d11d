import { isPlainRecord } from '@zorlen/core';

/** Adds the name of every glTF extension that the value uses. Extras are the authors' own and not read. */
export function collectGltfExtensions(value: unknown, names: Set<string>): void {
  if (Array.isArray(value)) {
    for (const item of value) collectGltfExtensions(item, names);
  } else if (isPlainRecord(value)) {
    for (const [key, member] of Object.entries(value)) {
      if (key === 'extras') continue;
      if (key === 'extensions' && isPlainRecord(member)) {
        for (const name of Object.keys(member)) names.add(name);
      }
      collectGltfExtensions(member, names);
    }
  }
}

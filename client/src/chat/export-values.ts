import { isPlainRecord, type JsonValue } from '@zorlen/core';
import { nameOfValue } from '../model/name-for-file.ts';

const MAX_CHARACTERS = 120; // of a file's name, which may have 255 bytes

/** The values that an agent has given for one export, such as "dn 150". */
export function valuesOfExport(input: JsonValue): readonly string[] {
  const parameters = isPlainRecord(input) ? input.parameters : undefined;
  return isPlainRecord(parameters) ? valuesIn(parameters) : [];
}

function valuesIn(values: object): string[] {
  return Object.entries(values).flatMap(([name, value]: [string, unknown]) => {
    if (typeof value === 'object' && value !== null) return valuesIn(value);
    return `${name.slice(name.lastIndexOf('/') + 1)} ${String(value)}`; // a name or a pointer
  });
}

/** "flansch-dn-150.ts" for dn 150: other sizes of the model get files of their own. */
export function pathWithValues(path: string, values: readonly string[]): string {
  const [, stem = path, ending = ''] = /^(.*?[^/.][^/.]*)(\.[^/]*)?$/.exec(path) ?? [];
  const written = values.map(nameOfValue);
  return [stem, ...written].join('-').slice(0, stem.length + MAX_CHARACTERS) + ending;
}

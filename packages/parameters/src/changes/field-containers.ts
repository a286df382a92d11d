import {
  formatPointer,
  isPlainRecord,
  parsePointer,
  type JsonObject,
  type JsonValue,
} from '@zorlen/core';
import type { ParameterGroup, ParameterManifest } from '@zorlen/types';
import { ParameterEditError } from '../edit-error.ts';
import { schemaTypesAtPointer } from '../values/native-values.ts';
import { setPointer, valueAtPointer } from '../values/pointers.ts';
import { fittingValues } from '../values/saved-values.ts';

// A field may lie in lists and objects that the record doesn't hold yet, or has something else in place of.

/**
 * The values with a way to the edited fields. A saved value around them that the model can't take is not in use:
 * whoever edits one of its members has seen the model's default, and that edit alone wouldn't mend the others.
 */
export function withUsedContainers(
  manifest: ParameterManifest,
  group: ParameterGroup,
  fields: readonly string[],
): JsonObject {
  const stored = fields.map((field) =>
    placesAround(field).filter((place) => valueAtPointer(group.values, place) !== undefined),
  );
  if (stored.every((places) => places.length === 0)) return group.values;
  const used = fittingValues(manifest, { activeGroup: 'edited', groups: { edited: group } }).values;
  const unused = stored.flatMap(
    (places) => places.find((place) => valueAtPointer(used, place) === undefined) ?? [],
  );
  return unused.reduce(
    (values, place) => setPointer(values, place, usableContainer(manifest, group, place)),
    group.values,
  );
}

/** A list begins with the model's own items, an object with no members: those have their defaults. */
function usableContainer(
  manifest: ParameterManifest,
  { values }: ParameterGroup,
  place: string,
): JsonValue {
  const saved = valueAtPointer(values, place)!;
  const byDefault = valueAtPointer(manifest.defaults, place);
  if (Array.isArray(byDefault)) return byDefault;
  // The edit may be what mends an object, or a list that has no default.
  return isPlainRecord(saved) || takesLists(manifest, place) ? saved : {};
}

/** The values with the list that a field lies in. It is stored as a whole, so it begins as the model's default. */
export function withListAround(
  manifest: ParameterManifest,
  values: JsonObject,
  field: string,
): JsonObject {
  const places = placesAround(field);
  const { defaults } = manifest;
  const listed = places.find((place) => Array.isArray(valueAtPointer(defaults, place)));
  const isMissing = listed !== undefined && valueAtPointer(values, listed) === undefined;
  const begun = isMissing ? setPointer(values, listed, valueAtPointer(defaults, listed)!) : values;
  for (const place of places) {
    if (Array.isArray(valueAtPointer(begun, place)) || !takesLists(manifest, place)) continue;
    const message = 'Parameter pointer crosses an absent array item.';
    throw new ParameterEditError('INVALID_POINTER', message);
  }
  return begun;
}

function takesLists(manifest: ParameterManifest, place: string): boolean {
  const types = schemaTypesAtPointer(manifest, place).filter((type) => type !== 'null');
  return types.length > 0 && types.every((type) => ['array', 'set', 'tuple'].includes(type));
}

/** The places that a field lies in, the outermost first. */
function placesAround(field: string): string[] {
  const segments = parsePointer(field) ?? [];
  return segments.slice(1).map((_, depth) => formatPointer(segments.slice(0, depth + 1)));
}

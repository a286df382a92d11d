import {
  formatPointer,
  isPlainRecord,
  parsePointer,
  type JsonObject,
  type JsonValue,
} from '@zorlen/core';
import type { ParameterGroup, ParameterManifest } from '@zorlen/types';
import { schemaTypesAtPointer } from '../values/native-values.ts';
import { setPointer, valueAtPointer } from '../values/pointers.ts';
import { fittingValues } from '../values/saved-values.ts';

/**
 * The values with the objects and lists that the edited fields lie in. What is missing, or what the model can't take, is
 * not in use: whoever edits a member has seen the model's default, and that edit alone wouldn't mend the others.
 */
export function withContainers(
  manifest: ParameterManifest,
  group: ParameterGroup,
  fields: readonly string[],
): JsonObject {
  let { values } = group;
  const nested = fields.map(placesAround).filter((places) => places.length > 0);
  if (nested.length === 0) return values;
  const used = fittingValues(manifest, { activeGroup: 'edited', groups: { edited: group } }).values;
  for (const places of nested) {
    for (const place of places) {
      if (valueAtPointer(used, place) === undefined) {
        values = setPointer(values, place, containerAt(manifest, values, place));
      }
      if (!isPlainRecord(valueAtPointer(values, place))) break; // members of a list are stored with it
    }
  }
  return values;
}

/**
 * A list begins with the model's own items, without which there is none to edit; an object with no members, which have
 * their defaults. What is saved there stays if the edit may be what mends it.
 */
function containerAt(manifest: ParameterManifest, values: JsonObject, place: string): JsonValue {
  const byDefault = valueAtPointer(manifest.defaults, place);
  if (Array.isArray(byDefault)) return byDefault;
  const saved = valueAtPointer(values, place);
  if (takesLists(manifest, place)) return Array.isArray(saved) ? saved : [];
  return isPlainRecord(saved) ? saved : {};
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

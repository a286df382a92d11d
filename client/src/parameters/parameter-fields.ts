import {
  escapeSegment,
  isPlainRecord,
  memberAt,
  type JsonObject,
  type JsonValue,
  type PlainRecord,
} from '@zorlen/core';
import { resolveLocalSchema } from '@zorlen/parameters';
import { element } from '../element.ts';

export interface ParameterField {
  readonly caption: string;
  readonly pointer: string;
  /** In draft-07 JSON Schema. */
  readonly schema: JsonObject;
}

/** Arranges the fields as the values are nested. What the schema doesn't know is left out. */
export function arrangeFields(
  root: JsonObject,
  values: JsonObject,
  createField: (field: ParameterField) => HTMLElement,
): HTMLElement[] {
  const arrange = (schema: PlainRecord, values: object, place: string): HTMLElement[] => {
    const isList = Array.isArray(values);
    // Saved values are sorted by name, which must not move the fields.
    const names = Object.keys(isList ? values : (schema['properties'] ?? {}));
    return names.flatMap((name) => {
      const member = isList ? schema['items'] : memberAt(schema['properties'], name);
      const value = memberAt(values, name) as JsonValue | undefined;
      if (!isPlainRecord(member) || value === undefined) return [];
      const field: ParameterField = {
        caption: isList ? String(Number(name) + 1) : captionOf(member, name),
        pointer: `${place}/${escapeSegment(name)}`,
        schema: resolveLocalSchema(root, member) as JsonObject,
      };
      if (typeof value !== 'object' || value === null) return createField(field);
      const inner = arrange(field.schema, value, field.pointer);
      return element('fieldset', {}, element('legend', {}, field.caption), ...inner);
    });
  };
  return arrange(root, values, '');
}

/** "holeDiameter" is read as "Hole diameter". */
function captionOf({ title }: PlainRecord, name: string): string {
  if (typeof title === 'string') return title;
  const words = name.replaceAll('_', ' ').replace(/(?<=[a-z\d])[A-Z](?![A-Z])/g, ' $&');
  return words.charAt(0).toUpperCase() + words.slice(1).toLowerCase();
}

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
  const arrange = (schema: PlainRecord, values: object, place: string): HTMLElement[] =>
    Object.entries(values).flatMap(([name, value]: [string, JsonValue]) => {
      const isItem = Array.isArray(values);
      const member = isItem ? schema['items'] : memberAt(schema['properties'], name);
      if (!isPlainRecord(member)) return [];
      const field: ParameterField = {
        caption: isItem ? String(Number(name) + 1) : captionOf(member, name),
        pointer: `${place}/${escapeSegment(name)}`,
        schema: resolveLocalSchema(root, member) as JsonObject,
      };
      if (typeof value !== 'object' || value === null) return createField(field);
      const inner = arrange(field.schema, value, field.pointer);
      return element('fieldset', {}, element('legend', {}, field.caption), ...inner);
    });
  return arrange(root, values, '');
}

/** "holeDiameter" is read as "Hole diameter". */
function captionOf({ title }: PlainRecord, name: string): string {
  if (typeof title === 'string') return title;
  const words = name.replaceAll('_', ' ').replace(/(?<=[a-z\d])[A-Z](?![A-Z])/g, ' $&');
  return words.charAt(0).toUpperCase() + words.slice(1).toLowerCase();
}

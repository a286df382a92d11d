import { isPlainRecord, setOwn, type JsonObject, type JsonValue } from '@zorlen/core';

/** Shorter texts are easy to read inside a line of JSON. */
const textBlockThreshold = 400;

/** Writes a result down so that it can be paged and searched by lines. */
export function renderForReading(content: JsonValue): string {
  if (typeof content === 'string') return content;
  const blocks: { readonly path: string; readonly text: string }[] = [];
  const outline = JSON.stringify(walk(content, ''), null, 2);
  const texts = blocks.map(
    ({ path, text }, index) => `\n\n--- text block ${index + 1} (${path || 'result'}) ---\n${text}`,
  );
  return outline + texts.join('');

  function walk(value: JsonValue, path: string): JsonValue {
    if (typeof value === 'string') {
      if (value.length < textBlockThreshold && !value.includes('\n')) return value;
      blocks.push({ path, text: value });
      return `[text block ${blocks.length} below]`;
    }
    if (Array.isArray(value)) {
      return value.map((item: JsonValue, index) => walk(item, `${path}[${index}]`));
    }
    return mapMembers(value, (member, key) => walk(member, path ? `${path}.${key}` : key));
  }
}

/** Changes each member of a record. Other values stay as they are. */
export function mapMembers(
  value: JsonValue,
  map: (member: JsonValue, key: string) => JsonValue,
): JsonValue {
  if (!isPlainRecord(value)) return value;
  const mapped: Record<string, JsonValue> = {};
  for (const [key, member] of Object.entries(value as JsonObject)) {
    setOwn(mapped, key, map(member, key));
  }
  return mapped;
}

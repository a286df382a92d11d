import type { JsonValue } from '@zorlen/core';
import { mapMembers } from './render-for-reading.ts';

const previewTextLimit = 2000; // characters
const previewListLimit = 4000; // characters of JSON

/** Shows the beginning of a result whose whole lies in a file. */
export function previewOf(content: JsonValue, artifactPath: string): JsonValue {
  const preview = (value: JsonValue): JsonValue => {
    if (typeof value === 'string') return cutText(value, artifactPath);
    return Array.isArray(value) ? beginningOf(value.map(preview)) : mapMembers(value, preview);
  };
  return Array.isArray(content) ? content.map(preview) : preview(content);
}

function cutText(text: string, artifactPath: string): string {
  if (text.length <= previewTextLimit) return text;
  const lastBreak = text.lastIndexOf('\n', previewTextLimit - 1);
  const head = text.slice(0, lastBreak > previewTextLimit / 2 ? lastBreak : previewTextLimit);
  return (
    `${head}\n\n[${text.length - head.length} more characters not shown. The full result is in ` +
    `${artifactPath}; page it with read_file offset and limit, or grep it.]`
  );
}

/** As many items as there is room for. The first one stays, however long it is. */
function beginningOf(items: readonly JsonValue[]): JsonValue[] {
  let length = 0;
  const end = items.findIndex((item, index) => {
    length += JSON.stringify(item).length;
    return index > 0 && length > previewListLimit;
  });
  return end < 0 ? [...items] : items.slice(0, end);
}

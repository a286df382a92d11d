import { isPlainRecord, type JsonValue, type PlainRecord } from '@zorlen/core';
import { mapMembers } from './render-for-reading.ts';

const previewTextLimit = 2000; // characters

/** Characters of JSON. */
const previewListLimit = 4000;
const failuresLimit = 16_000; // what tests found is mended all at once, or the rest is taken for right

/** Shows the beginning of a result whose whole lies in a file. */
export function previewOf(content: JsonValue, artifactPath: string): JsonValue {
  const preview = (value: JsonValue, key?: string): JsonValue => {
    if (typeof value === 'string') return cutText(value, artifactPath);
    if (!Array.isArray(value)) return mapMembers(value, preview);
    const items = value.map((item: JsonValue) => preview(item));
    return beginningOf(items, key === 'failures' ? failuresLimit : previewListLimit);
  };
  if (Array.isArray(content)) return content.map((item: JsonValue) => preview(item));
  return withOmittedFailures(preview(content), content);
}

/** Adds the failures that the preview has lost to those that the run has left out itself. */
function withOmittedFailures(preview: JsonValue, content: JsonValue): JsonValue {
  const omitted = failuresIn(content).length - failuresIn(preview).length;
  if (omitted === 0) return preview;
  const { omittedFailures = 0 } = content as PlainRecord;
  return { ...(preview as object), omittedFailures: Number(omittedFailures) + omitted };
}

function failuresIn(content: JsonValue): readonly unknown[] {
  return isPlainRecord(content) && Array.isArray(content.failures) ? content.failures : [];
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
function beginningOf(items: readonly JsonValue[], limit: number): JsonValue[] {
  let length = 0;
  const end = items.findIndex((item, index) => {
    length += JSON.stringify(item).length;
    return index > 0 && length > limit;
  });
  return end < 0 ? [...items] : items.slice(0, end);
}

import { isPlainRecord, memberAt, parsePointer, type PlainRecord } from '@zorlen/core';

/** The schema node of a property that is reached through nothing but properties, or nothing. */
export function schemaNodeAt(schema: unknown, pointer: string): PlainRecord | undefined {
  const path = parsePointer(pointer)?.flatMap((segment) => ['properties', segment]);
  const node = path?.reduce<unknown>(memberAt, schema);
  return isPlainRecord(node) ? node : undefined;
}

import { join } from 'node:path';
import { isPlainRecord, type JsonObject, type JsonValue } from '@zorlen/core';

/**
 * Has a tool's result name the files that it has left in the project by their absolute paths. Outside agents open them
 * with tools of their own, and may work in another folder.
 */
export function withAbsoluteArtifacts(workspaceRoot: string, content: JsonObject): JsonObject {
  const { offloadedTo } = content;
  const whole = isPlainRecord(offloadedTo) ? offloadedTo.path : undefined;
  const absolute = (value: JsonValue, key?: string): JsonValue => {
    if (typeof value === 'string') {
      if (key === 'artifactPath') return join(workspaceRoot, value);
      // Texts that were cut tell where the rest is.
      return typeof whole === 'string'
        ? value.replaceAll(whole, () => join(workspaceRoot, whole))
        : value;
    }
    if (Array.isArray(value)) return value.map((item) => absolute(item));
    if (!isPlainRecord(value)) return value;
    const members = Object.entries(value as JsonObject);
    return Object.fromEntries(members.map(([name, member]) => [name, absolute(member, name)]));
  };
  return absolute(content) as JsonObject;
}

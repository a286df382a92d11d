import { toolNames } from '@zorlen/chat/contract';
import { isPlainRecord, type JsonObject, type JsonValue } from '@zorlen/core';

const fileChanges: ReadonlySet<string> = new Set([
  toolNames.createFile,
  toolNames.editFile,
  toolNames.deleteFile,
]);

/**
 * What the model needs of a tool's result. People are shown a changed file before and after; the model wrote the change
 * itself, and would pay for both texts with each further call.
 */
export function trimStructuredResult(toolName: string, value: JsonValue): JsonValue {
  if (!fileChanges.has(toolName) || !isPlainRecord(value)) return value;
  const { message, diffStats, revision } = value;
  if (!isPlainRecord(diffStats)) return value;
  const { linesAdded, linesRemoved } = diffStats;
  return {
    ...(toolName !== toolNames.editFile && typeof message === 'string' && { message }),
    diffStats: { linesAdded, linesRemoved },
    ...(revision !== undefined && { revision }),
  } as JsonObject;
}

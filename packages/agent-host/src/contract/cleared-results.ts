import type { JsonValue } from '@zorlen/core';

// These texts are stored in chats, so they stay as they are.
const clearedText =
  '[The result of this call was cleared to make room. Call the tool again if you need it.]';
const forcedText =
  '[The result of this call was too large and was cleared. Ask for a smaller part of it.]';

/** What the model is shown in place of an old tool result. */
export function clearedContent(isForced: boolean): string {
  return isForced ? forcedText : clearedText;
}

/** Results of tools are records, so none is taken for a cleared one. */
export function isClearedContent(content: JsonValue | undefined): boolean {
  return content === clearedText || content === forcedText;
}

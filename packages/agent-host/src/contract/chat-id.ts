import { CodedError } from '@zorlen/core';

/** Whether a chat's folder can bear the id as its name, and lies where the chats are. */
export function isChatId(id: unknown): id is string {
  return typeof id === 'string' && /^(?!\.{1,2}$)[^/\\\u0000-\u001f\u007f]+$/.test(id);
}

export function requireChatId(id: unknown): string {
  if (isChatId(id)) return id;
  throw new CodedError('STORAGE_PATH_INVALID', 'chatId must be one storage path segment.');
}

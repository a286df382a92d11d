import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { isPlainRecord } from '@zorlen/core';
import { chatFiles, chatsDirectory } from '@zorlen/types';
import { requireChatId } from '../contract/chat-id.ts';

/** The folder of a chat. Ids that lead elsewhere are refused. */
export function chatFolderOf(workspaceRoot: string, chatId: string): string {
  return join(workspaceRoot, chatsDirectory, requireChatId(chatId));
}

/** Whether the chat's record says that the person has deleted it for good. */
export async function isNodeChatPurged(workspaceRoot: string, chatId: string): Promise<boolean> {
  const path = join(chatFolderOf(workspaceRoot, chatId), chatFiles.record);
  try {
    const record: unknown = JSON.parse(await readFile(path, 'utf8'));
    return isPlainRecord(record) && record.purged === true;
  } catch {
    return false; // most chats have no record, and a broken one marks nothing
  }
}

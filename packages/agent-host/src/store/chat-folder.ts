import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { isPlainRecord, type PlainRecord } from '@zorlen/core';
import { makeRoomFor, refuseLinks } from '@zorlen/filesystem/location';
import { chatFiles, chatsDirectory } from '@zorlen/types';
import { requireChatId } from '../contract/chat-id.ts';

/** The folder of a chat. Ids that lead elsewhere are refused. */
export function chatFolderOf(workspaceRoot: string, chatId: string): string {
  return join(workspaceRoot, chatsDirectory, requireChatId(chatId));
}

/** The absolute path of a chat's file, for who writes it: its folder is there, and no link leads elsewhere. */
export function makeRoomInChat(
  workspaceRoot: string,
  chatId: string,
  path: string,
): Promise<string> {
  return makeRoomFor(workspaceRoot, rootedPathOf(chatId, path));
}

/** The absolute path of a chat's file, for who reads it. */
export async function findInChat(
  workspaceRoot: string,
  chatId: string,
  path: string,
): Promise<string> {
  await refuseLinks(workspaceRoot, rootedPathOf(chatId, path));
  return join(chatFolderOf(workspaceRoot, chatId), path);
}

const rootedPathOf = (chatId: string, path: string) =>
  `${chatsDirectory}/${requireChatId(chatId)}/${path}`;

/** Whether the chat's record says that the person has deleted it for good. */
export async function isNodeChatPurged(workspaceRoot: string, chatId: string): Promise<boolean> {
  return (await recordOf(workspaceRoot, chatId)).purged === true;
}

/** What the person calls the chat. Nothing until it has a title. */
export async function titleOfNodeChat(
  workspaceRoot: string,
  chatId: string,
): Promise<string | undefined> {
  const { title } = await recordOf(workspaceRoot, chatId);
  return typeof title === 'string' && title !== '' ? title : undefined;
}

async function recordOf(workspaceRoot: string, chatId: string): Promise<PlainRecord> {
  const path = join(chatFolderOf(workspaceRoot, chatId), chatFiles.record);
  try {
    const record: unknown = JSON.parse(await readFile(path, 'utf8'));
    return isPlainRecord(record) ? record : {};
  } catch {
    return {}; // new chats have no record, and a broken one tells nothing
  }
}

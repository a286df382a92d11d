import { link, readFile, rm, stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import {
  CodedError,
  codeOf,
  randomUuid,
  retryWhileHeldOpen,
  sameBytes,
  sha256Hex,
} from '@zorlen/core';
import { createSynced, renameOver, syncFolder } from '@zorlen/filesystem/atomic-write';
import { isAttachmentPath, isJpegPath } from '../contract/attachments.ts';
import { findInChat, makeRoomInChat } from './chat-folder.ts';
import { lacksHardLinks } from './hard-links.ts';

/** Files of a project's chats, by the chat and their path in its folder. */
export interface ChatAttachments {
  read(chatId: string, path: string): Promise<Uint8Array>;
  /** Files are named by what they hold, or by what they were made of, so the same bytes may come again. */
  write(chatId: string, path: string, bytes: Uint8Array): Promise<void>;
}

export function createNodeAttachmentReader(workspaceRoot: string): ChatAttachments {
  const assertAttachment = (path: string) => {
    if (isAttachmentPath(path) || isJpegPath(path)) return;
    throw new CodedError('STORAGE_PATH_INVALID', `"${path}" is no path of an attachment.`);
  };
  return {
    async read(chatId, path) {
      assertAttachment(path);
      return readFile(await findInChat(workspaceRoot, chatId, path));
    },
    async write(chatId, path, bytes) {
      assertAttachment(path);
      if (isAttachmentPath(path) && !path.includes(sha256Hex(bytes))) throw conflict(path);
      await publishAttachment(await makeRoomInChat(workspaceRoot, chatId, path), bytes);
    },
  };
}

/** Puts a file in place whole or not at all, and never over another one. */
async function publishAttachment(target: string, bytes: Uint8Array): Promise<void> {
  const sibling = `${target}.${randomUuid()}.tmp`;
  try {
    await createSynced(sibling, undefined, (file) => file.writeFile(bytes));
    await place(sibling, target, bytes);
    await syncFolder(dirname(target));
  } finally {
    await retryWhileHeldOpen(process.platform, () => rm(sibling, { force: true }));
  }
}

async function place(sibling: string, target: string, bytes: Uint8Array): Promise<void> {
  try {
    await link(sibling, target);
  } catch (error) {
    if (codeOf(error) !== 'EEXIST' && !lacksHardLinks(error)) throw error;
    if (await isPublished(target, bytes)) return;
    await renameOver(sibling, target);
  }
}

/** Whether the target holds the bytes. Other bytes are left there, and nothing else may take their place. */
async function isPublished(target: string, bytes: Uint8Array): Promise<boolean> {
  if (!(await stat(target).catch(() => undefined))) return false;
  if (sameBytes(await readFile(target), bytes)) return true;
  throw conflict(target);
}

function conflict(target: string): CodedError {
  const message = `${target} is named by other bytes than these, so it was left as it is.`;
  return new CodedError('ATTACHMENT_CONFLICT', message);
}

import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { codeOf } from '@zorlen/core';
import { chatFiles, chatsDirectory } from '@zorlen/types';
import type { EventLog } from '../log/appender.ts';
import { shareLog, type SharedSegment } from '../log/merged-log.ts';
import { EventLogError } from '../log/event-log-error.ts';
import { createNodeAttachmentReader, type ChatAttachments } from './attachments.ts';
import {
  chatFolderOf,
  findInChat,
  isNodeChatPurged,
  makeRoomInChat,
  titleOfNodeChat,
} from './chat-folder.ts';
import { createNodeLeadership, type CreateLeadership } from './leadership.ts';
import { createLogObservation, type LogObserver, type WatchFiles } from './observe-logs.ts';
import { openWriter } from './open-writer.ts';
import { createSegmentsReader } from './read-segments.ts';

/** Where the chats of a project are kept. */
export interface ChatStore {
  /** How durable rows are here, as the rows tell that admit a run. */
  readonly durability: string;
  readonly attachments: ChatAttachments;
  /** The bytes of a chat's log, for readers. Nothing when there is none. */
  readBytes(chatId: string): Promise<Uint8Array | undefined>;
  /** Whether the person has deleted the chat for good. */
  purged?(chatId: string): Promise<boolean>;
  /** What the person calls the chat. */
  titleOf?(chatId: string): Promise<string | undefined>;
  /** Tells of changes of a chat's log, until the returned function is called or the signal aborts. */
  observeBytes?(
    chatId: string,
    observer: LogObserver & { readonly signal: AbortSignal },
  ): Promise<() => void>;
  openWriter(chatId: string): Promise<EventLog>;
  /** Makes a reader of what other devices have written for the chat. It reads again only what has changed. */
  segmentsReader?(chatId: string): () => Promise<readonly SharedSegment[]>;
  readonly leadership: CreateLeadership;
}

export interface NodeChatStoreOptions {
  readonly workspaceRoot: string;
  /** Watches the project's files. Without it, readers hear only of what is written here. */
  readonly watch?: WatchFiles;
}

/** Keeps each chat in a folder of its own in the project. */
export function createNodeChatStore({ workspaceRoot, watch }: NodeChatStoreOptions): ChatStore {
  const segmentsReader = (chatId: string) =>
    createSegmentsReader(join(chatFolderOf(workspaceRoot, chatId), chatFiles.segments));
  const observe = watch && createLogObservation(watch);
  return fencePurged({
    durability: 'exclusive-append',
    attachments: createNodeAttachmentReader(workspaceRoot),
    async readBytes(chatId) {
      try {
        return await readFile(await findInChat(workspaceRoot, chatId, chatFiles.log));
      } catch (error) {
        if (codeOf(error) === 'ENOENT') return undefined;
        throw error;
      }
    },
    purged: (chatId) => isNodeChatPurged(workspaceRoot, chatId),
    titleOf: (chatId) => titleOfNodeChat(workspaceRoot, chatId),
    ...(observe && {
      async observeBytes(chatId, { signal, ...observer }) {
        signal.throwIfAborted();
        const folder = `${chatsDirectory}/${chatId}`;
        const ofLog = await observe(`${folder}/${chatFiles.log}`, observer);
        const ofOthers = await observe(`${folder}/${chatFiles.segments}`, observer);
        const release = () => {
          ofLog();
          ofOthers();
        };
        if (signal.aborted) release();
        else signal.addEventListener('abort', release, { once: true });
        return () => {
          signal.removeEventListener('abort', release);
          release();
        };
      },
    }),
    segmentsReader,
    async openWriter(chatId) {
      const log = await openWriter(await makeRoomInChat(workspaceRoot, chatId, chatFiles.log));
      try {
        return await shareLog(log, segmentsReader(chatId));
      } catch (cause) {
        await log.close();
        const message = 'The other devices’ copies of this chat could not be read.';
        throw new EventLogError('SEGMENTS_UNREADABLE', message, { cause });
      }
    },
    leadership: createNodeLeadership,
  });
}

/** Refuses to write into chats that were deleted for good. They can still be read. */
export function fencePurged(store: ChatStore): ChatStore {
  const assertKept = async (chatId: string): Promise<void> => {
    if (!(await store.purged?.(chatId))) return;
    throw new EventLogError('CHAT_PURGED', 'This chat was deleted, so nothing can be added to it.');
  };
  return {
    ...store,
    attachments: {
      read: (chatId, path) => store.attachments.read(chatId, path),
      async write(chatId, path, bytes) {
        await assertKept(chatId);
        await store.attachments.write(chatId, path, bytes);
      },
    },
    async openWriter(chatId) {
      await assertKept(chatId);
      const log = await store.openWriter(chatId);
      return {
        ...log,
        async append(...rows) {
          await assertKept(chatId);
          return log.append(...rows);
        },
      };
    },
  };
}

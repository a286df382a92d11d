import { CodedError, createSerialQueue, randomUuid } from '@zorlen/core';
import type { History } from '../contract/history.ts';
import type { ProviderMessage } from '../contract/messages.ts';
import type { ChatLogRow, OpaqueRow, RowBody } from '../contract/rows.ts';
import type { TurnChat } from '../contract/turn-engine.ts';
import { MessageIdentities } from './identities.ts';
import { storeScreenshotImages } from './screenshots.ts';

/** The chat as a session writes it: row after row, in the order of the calls. */
export interface SessionRecord {
  readonly messages: MessageIdentities;
  append(body: RowBody): Promise<void>;
  /** All rows, with those that are being written. */
  events(): Promise<readonly (ChatLogRow | OpaqueRow)[]>;
  /** Fails with "HISTORY_INVALID" when rows can't be applied. */
  history(): Promise<History>;
  /** Nothing is written from now on, not even what waits: the chat belongs to another host. */
  close(): void;
}

export function createSessionRecord(
  chat: TurnChat,
  createId: () => string = randomUuid,
): SessionRecord {
  const inOrder = createSerialQueue();
  let isClosed = false;
  const storeImages = (message: ProviderMessage) =>
    storeScreenshotImages(message, (path, bytes) => chat.writeAttachment(path, bytes));

  const withStoredImages = async (body: RowBody): Promise<RowBody> => {
    if (body.type === 'message.appended') {
      return { ...body, message: await storeImages(body.message) };
    }
    if (body.type === 'message.envelope-replaced') {
      return { ...body, replacement: await storeImages(body.replacement) };
    }
    return body;
  };

  return {
    messages: new MessageIdentities(createId),
    append: (body) =>
      inOrder(async () => {
        const stored = await withStoredImages(body);
        if (isClosed) throw new CodedError('TURN_ENDED', 'Another host goes on with this chat.');
        await chat.append([stored]);
      }),
    events: () => inOrder(() => chat.rows()),
    history: () => inOrder(() => chat.history()),
    close() {
      isClosed = true;
    },
  };
}

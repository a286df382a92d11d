import { createSerialQueue, randomUuid } from '@zorlen/core';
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
}

export function createSessionRecord(
  chat: TurnChat,
  createId: () => string = randomUuid,
): SessionRecord {
  const inOrder = createSerialQueue();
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
    append: (body) => inOrder(async () => chat.append([await withStoredImages(body)])),
    events: () => inOrder(() => chat.rows()),
    history: () => inOrder(() => chat.history()),
  };
}

import { CodedError, createSerialQueue, randomUuid } from '@zorlen/core';
import type { History } from '../contract/history.ts';
import type { ProviderMessage } from '../contract/messages.ts';
import type { ChatLogRow, OpaqueRow, RowBody } from '../contract/rows.ts';
import type { TurnChat } from '../contract/turn-engine.ts';
import { MessageIdentities } from '../messages/identities.ts';
import { storeScreenshotImages } from '../messages/screenshots.ts';
import type { OwnWords } from './own-words.ts';

/** The chat as a session writes it: row after row, in the order of the calls. Rows that wait share one disk sync. */
export interface SessionRecord {
  readonly messages: MessageIdentities;
  /** Begins to write the row. Nothing may rely on it before `saved` has settled. */
  append(body: RowBody): void;
  /** Settles once all rows until now are on disk. Those that the disk refused are tried again. */
  saved(): Promise<void>;
  /** All rows, with those that are being written. */
  events(): Promise<readonly (ChatLogRow | OpaqueRow)[]>;
  /** The messages that the model is shown. Fails with "HISTORY_INVALID" when rows can't be applied. */
  history(): Promise<History>;
  /** Ends the writing, also of what waits: the chat belongs to another host. */
  close(): void;
}

export function createSessionRecord(chat: TurnChat, own?: Pick<OwnWords, 'signed'>): SessionRecord {
  const inOrder = createSerialQueue();
  let isClosed = false;
  const storeImages = (message: ProviderMessage) =>
    storeScreenshotImages(message, (path, bytes) => chat.writeAttachment(path, bytes));

  const finished = async (body: RowBody): Promise<RowBody> => {
    const stored = await withStoredImages(body);
    return own?.signed(stored) ?? stored;
  };
  const withStoredImages = async (body: RowBody): Promise<RowBody> => {
    if (body.type === 'message.appended') {
      return { ...body, message: await storeImages(body.message) };
    }
    if (body.type === 'message.envelope-replaced') {
      return { ...body, replacement: await storeImages(body.replacement) };
    }
    return body;
  };

  const unsaved: RowBody[] = [];
  const save = async (): Promise<void> => {
    if (unsaved.length === 0) return;
    const bodies = await Promise.all(unsaved.map(finished));
    if (isClosed) throw new CodedError('TURN_ENDED', 'Another host goes on with this chat.');
    try {
      await chat.append(bodies);
      unsaved.splice(0, bodies.length);
    } catch (error) {
      if (bodies.length === 1) throw error;
      // One row that is refused must not take those before it along.
      for (const body of bodies) {
        await chat.append([body]);
        unsaved.shift();
      }
    }
  };
  const afterSaving = <Result>(read: () => Promise<Result>): Promise<Result> =>
    inOrder(async () => {
      await save();
      return read();
    });

  return {
    messages: new MessageIdentities(randomUuid),
    append(body) {
      unsaved.push(body);
      inOrder(save).catch(() => undefined); // whoever relies on the row hears of it from `saved`
    },
    saved: () => inOrder(save),
    events: () => afterSaving(() => chat.rows()),
    history: () => afterSaving(() => chat.history()),
    close() {
      isClosed = true;
    },
  };
}

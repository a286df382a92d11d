import { isPlainRecord } from '@zorlen/core';
import { chatFiles, chatsDirectory, type FileSystemProvider } from '@zorlen/types';
import type { RunningProject } from '../workflows/run-project.ts';
import { admitMessage, type PlaceIntent } from './admission.ts';

export interface IntentsOptions {
  readonly project: Pick<RunningProject, 'state'>;
  /** Of the project folder. */
  readonly files: Pick<FileSystemProvider, 'readFile'>;
}

/** Finds where a chat wants to work: where it is asked to, else where its record says. */
export function createIntents({ project, files }: IntentsOptions): PlaceIntent {
  const recordedCheckout = async (chatId: string): Promise<string | undefined> => {
    try {
      const path = `${chatsDirectory}/${chatId}/${chatFiles.record}`;
      const record: unknown = JSON.parse(await files.readFile(path, 'utf8'));
      const checkoutId = isPlainRecord(record) ? record['checkoutId'] : undefined;
      return typeof checkoutId === 'string' && checkoutId !== '' ? checkoutId : undefined;
    } catch {
      return undefined; // most chats have no record
    }
  };

  return async ({ chatId }, asked) => {
    const checkoutId = asked ?? (await recordedCheckout(chatId));
    if (checkoutId === undefined) return {};
    if (project.state.checkouts.some(({ id }) => id === checkoutId)) return { checkoutId };
    const code = 'CHECKOUT_UNKNOWN';
    return { refusal: { code, message: admitMessage(code, checkoutId, '') } };
  };
}

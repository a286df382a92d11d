/*
 * Drives a HistoryView over one stored tool result with a reader that counts its calls, first
 * twice with the same object and then with a changed copy of it.
 */
import { expect, test } from 'vitest';
import { DocumentSentinels } from '../context/documents.ts';
import type { ProviderMessage } from '../contract/messages.ts';
import { HistoryView } from './history-view.ts';

test('pictures are read once, and gone when their result was cleared', async () => {
  let reads = 0;
  const view = new HistoryView({
    chatId: 'c',
    readAttachment: async () => {
      reads += 1;
      // The eight bytes that begin a PNG. With latin1, \x89 stays one byte; UTF-8 would make two
      // of it and change the base64 text expected below.
      return Buffer.from('\x89PNG\r\n\x1a\n', 'latin1');
    },
    sentinels: new DocumentSentinels(),
    refusals: { has: () => false, holdsBack: () => false },
  });
  const path = `attachments/${'a'.repeat(64)}.png`;
  const result: ProviderMessage = {
    id: 'shots',
    role: 'tool-output',
    toolCallId: 'call',
    toolName: 'screenshot',
    content: { images: [{ view: 'top', path, mimeType: 'image/png' }] },
  };
  for (const _ of [1, 2]) {
    const [shown] = await view.materializeHistory([result]);
    expect(shown!.content).toEqual({
      images: [{ view: 'top', dataUrl: 'data:image/png;base64,iVBORw0KGgo=' }],
    });
  }
  expect(reads).toBe(1);
  // The copy keeps the id but is another object, so nothing kept for the first applies to it.
  const cleared = { ...result, content: '[Cleared]' };
  expect(await view.materializeHistory([cleared])).toEqual([cleared]);
});

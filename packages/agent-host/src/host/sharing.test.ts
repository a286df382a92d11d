/*
 * Checks that a publication which throws is tried again at the next beat, ten milliseconds later,
 * and then counts as done.
 */
import { eventually } from '@zorlen/core/testing';
import { expect, onTestFinished, test } from 'vitest';
import { ChatSharing } from './sharing.ts';

test('the last rows of a run reach the other devices, also when the first try fails', async () => {
  const asked: string[] = [];
  const sharing = new ChatSharing({
    placement: {
      async publish({ requestId, chatId }) {
        asked.push(chatId);
        if (asked.length === 1) throw new Error('The network is down.');
        return { requestId, status: 'applied' } as never;
      },
    },
    // With no live run, only the rows still marked as news can bring about the second beat.
    liveRunOf: () => undefined,
    heartbeat: 10,
  });
  onTestFinished(() => sharing.close());
  sharing.noteRows('chat', 'run');
  await eventually(() => expect(asked).toEqual(['chat', 'chat']));
});

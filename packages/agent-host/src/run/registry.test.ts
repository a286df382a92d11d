/*
 * Checks that a cancel sent while its chat opens outlives an eviction: the registry opens the chat
 * a second time and answers the command from there.
 */
import { eventually } from '@zorlen/core/testing';
import { expect, test } from 'vitest';
import { emptyChatLedger } from '../contract/ledger.ts';
import { ChatRunRegistry } from './registry.ts';

test('a command whose chat is let go of while it opens is decided once the chat is open again', async () => {
  const openings: (() => void)[] = [];
  const openLog = async () => {
    const { promise, resolve } = Promise.withResolvers<void>();
    openings.push(resolve);
    await promise;
    return { ledger: emptyChatLedger, repair: [] };
  };
  const registry = new ChatRunRegistry({
    services: { placement: undefined, openLog } as never,
    createTerm: () => `term ${openings.length}`,
  });
  const payload = { chatId: 'chat', runId: 'run' };
  const answering = registry.execute({ type: 'cancel', commandId: 'c', payload });
  await eventually(() => expect(openings).toHaveLength(1));
  // The close is sent before the first opening resolves, so it meets a machine that hasn't served
  // the command yet.
  const evicting = registry.evict('chat');
  openings[0]!();
  await evicting;
  // Nobody else asks for the chat, so this second opening comes from the waiting cancel.
  await eventually(() => expect(openings).toHaveLength(2));
  openings[1]!();
  expect(await answering).toMatchObject({ code: 'NO_RUN_ADMITTED' });
  await registry.close();
});

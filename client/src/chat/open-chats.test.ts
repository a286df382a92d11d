/*
 * Checks, with a made-up opener that notes the scope of each chat, that showing another chat
 * closes the scope of the one before only if nothing goes on in it.
 */
import { signal } from '@preact/signals';
import { expect, test } from 'vitest';
import { Scope } from '../scope.ts';
import type { Chat, ChatActivity } from './chat.ts';
import { OpenChats } from './open-chats.ts';

test('a chat is followed for as long as it is shown or something goes on in it', () => {
  const scopes = new Map<string, Scope>();
  const activity = signal<ChatActivity | undefined>('works');
  const open = (scope: Scope, id = 'new') => {
    scopes.set(id, scope);
    return { id, activity: id === 'busy' ? activity : signal() } as unknown as Chat;
  };
  const chats = new OpenChats({ open }, new Scope());
  const isFollowed = (id: string) => !scopes.get(id)!.isClosed;

  const busy = chats.show('busy');
  chats.show('idle');
  chats.show();
  expect(isFollowed('idle')).toBe(false);
  expect(chats.activities.value).toEqual(new Map([['busy', 'works']]));
  expect(chats.show('busy')).toBe(busy);

  // The end of the activity closes nothing by itself: scopes are closed in show alone, so the chat
  // stays followed until the next call shows another one.
  activity.value = undefined;
  expect(isFollowed('busy')).toBe(true);
  chats.show('idle');
  expect(isFollowed('busy')).toBe(false);
});

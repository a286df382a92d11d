import { signal } from '@preact/signals';
import { expect, onTestFinished, test, vi } from 'vitest';
import { Scope } from '../scope.ts';
import type { Chat } from './chat.ts';
import type { ProjectChats } from './chats.ts';
import { ChatState } from './state.ts';

test('what is typed stays until it is sent, also when the chats of the project are known only then', () => {
  vi.stubGlobal('localStorage', { getItem: () => null }); // of the model that was chosen last
  const scope = new Scope();
  onTestFinished(() => scope.close());
  const all = signal<readonly { readonly id: string; readonly title: string }[] | undefined>();
  const prepareAgent = vi.fn(async () => undefined);
  const chats = {
    all,
    prepareAgent,
    open: (_scope: Scope, id = 'new') =>
      ({ id, activity: signal(), run: signal({ name: 'none' }) }) as unknown as Chat,
    askPermissions: async () => 'ask',
    modeOfNewChats: async () => 'ask',
    branchOf: async () => undefined,
  };
  const state = new ChatState(chats as unknown as ProjectChats, scope);
  state.draft.value = 'make it thicker';
  all.value = [{ id: 'first', title: 'First' }];
  expect(state.chat.value).toMatchObject({ id: 'first' });
  expect(state.draft.value).toBe('make it thicker');

  state.show();
  expect(state.draft.value).toBe('');
  state.show('first');
  expect(state.draft.value).toBe('make it thicker');
  expect(prepareAgent).toHaveBeenCalledTimes(1); // with the first words, so that nobody waits for it
});

test('how far commands go is chosen for a chat that has begun, else for all new ones', async () => {
  vi.stubGlobal('localStorage', { getItem: () => null });
  const scope = new Scope();
  onTestFinished(() => scope.close());
  const modes = new Map([['new chats', 'ask']]);
  const set = async (place: string, mode: string) => modes.set(place, mode).get(place);
  const chats = {
    all: signal([{ id: 'first', title: 'First' }]),
    open: (_scope: Scope, id = 'new') =>
      ({ id, activity: signal(), run: signal({ name: 'none' }) }) as unknown as Chat,
    askPermissions: async (_: string, { chatId, mode }: { chatId: string; mode?: string }) =>
      mode ? set(chatId, mode) : (modes.get(chatId) ?? modes.get('new chats')),
    modeOfNewChats: async () => modes.get('new chats'),
    setModeOfNewChats: (mode: string) => set('new chats', mode),
    branchOf: async () => undefined,
  };
  const state = new ChatState(chats as unknown as ProjectChats, scope);
  await state.chooseMode('ask');
  state.show();
  await state.chooseMode('bypass');
  expect(Object.fromEntries(modes)).toEqual({ first: 'ask', 'new chats': 'bypass' });
  expect(state.mode.value).toBe('bypass');
  state.show('first');
  await state.readMode();
  expect(state.mode.value).toBe('ask');
});

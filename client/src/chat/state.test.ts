/*
 * Drives ChatState through hand-made chats to check that words, files, mode, branch and agent stay
 * with their chat while the person switches, sends and restarts. A restart is a further ChatState
 * over the same stored data: maps take the place of localStorage and the database, and outlast
 * each state. Promises that a test resolves itself hold back answers and lists of agents, so that
 * it can look at the time in between.
 */
import { signal } from '@preact/signals';
import type { ModelList } from '@zorlen/page-channels';
import { expect, onTestFinished, test, vi } from 'vitest';
import { Scope } from '../scope.ts';
import type { GivenFile } from './attachments.tsx';
import type { Chat } from './chat.ts';
import type { ProjectChats } from './chats.ts';
import { ChatState } from './state.ts';
import { UnsentFiles } from './unsent-files.ts';
import { UnsentWords } from './unsent-words.ts';

/**
 * The mock below is moved above the imports, so the map that it uses has to be hoisted as well.
 */
const storedFiles = vi.hoisted(() => new Map<string, unknown>());

vi.mock('../database.ts', () => {
  // One store serves whatever transaction and name are asked for. Its get returns the value itself
  // instead of a request, which is why settled just passes it on.
  const store = {
    get: (key: string) => storedFiles.get(key),
    put: (files: unknown, key: string) => void storedFiles.set(key, files),
  };
  return {
    openDatabase: async () => ({ transaction: () => ({ objectStore: () => store }) }),
    settled: async (result: unknown) => result,
  };
});

test('what is typed stays until it is sent, also when the chats of the project are known only then', async () => {
  vi.stubGlobal('localStorage', { getItem: () => null }); // of the model that was chosen last
  const scope = new Scope();
  onTestFinished(() => scope.close());
  // Undefined means that the chats aren't known yet, which differs from an empty list.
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
  // Typed before there is any list. Once the list comes, these words have to turn up in its first
  // chat.
  state.draft.value = 'make it thicker';
  expect(state.title.value).not.toBe('New chat'); // the words go to another one
  all.value = [{ id: 'first', title: 'First' }];
  expect(state.chat.value).toMatchObject({ id: 'first' });
  expect(state.draft.value).toBe('make it thicker');

  // Without an id, this goes to a new chat, whose draft is empty. The words wait in the chat that
  // they were typed in.
  state.show();
  expect(state.draft.value).toBe('');
  state.show('first');
  expect(state.draft.value).toBe('make it thicker');
  expect(prepareAgent).toHaveBeenCalledTimes(1); // with the first words, so that nobody waits for it

  // No list of models has come yet, so sending fails and must leave the draft alone. The problem
  // goes away by itself when a list with a model arrives.
  await state.send();
  expect(state.problem.value).toContain('nobody can answer');
  expect(state.draft.value).toBe('make it thicker');
  state.models.list.value = { models: [{ modelId: 'any' }] } as unknown as ModelList;
  expect(state.problem.value).toBeUndefined();
});

test('how far commands go is chosen for a chat that has begun, else for all new ones', async () => {
  vi.stubGlobal('localStorage', { getItem: () => null });
  const scope = new Scope();
  onTestFinished(() => scope.close());
  // Holds the mode of each chat by its id, and under "new chats" the one for those that haven't
  // begun.
  const modes = new Map([['new chats', 'ask']]);
  // Setting returns the map, so the chained get gives back the mode just stored.
  const set = async (place: string, mode: string) => modes.set(place, mode).get(place);
  const chats = {
    all: signal([{ id: 'first', title: 'First' }]),
    open: (_scope: Scope, id = 'new') =>
      ({ id, activity: signal(), run: signal({ name: 'none' }) }) as unknown as Chat,
    // Without a mode this only reads: the chat's own mode if it has one, else that of new chats.
    askPermissions: async (_: string, { chatId, mode }: { chatId: string; mode?: string }) =>
      mode ? set(chatId, mode) : (modes.get(chatId) ?? modes.get('new chats')),
    modeOfNewChats: async () => modes.get('new chats'),
    setModeOfNewChats: (mode: string) => set('new chats', mode),
    branchOf: async () => undefined,
  };
  const state = new ChatState(chats as unknown as ProjectChats, scope);
  await state.chooseMode('ask');
  state.show();
  // A chat that hasn't begun has no entry of its own, so the choice goes to "new chats", and
  // "first" keeps "ask".
  await state.chooseMode('bypass');
  expect(Object.fromEntries(modes)).toEqual({ first: 'ask', 'new chats': 'bypass' });
  expect(state.mode.value).toBe('bypass');
  state.show('first');
  await state.readMode();
  expect(state.mode.value).toBe('ask');
});

test('words and files that weren’t sent are there after a restart, in their chat and with their branch', async () => {
  const stored = new Map<string, string>();
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
    removeItem: (key: string) => stored.delete(key),
  });
  vi.stubGlobal('crypto', { randomUUID: () => 'any' });
  vi.stubGlobal('qivPage', {});
  const photo = { id: 'photo', name: 'hook.jpg' } as GivenFile;
  // Every say waits for this. Undefined means that the words arrived, a string tells why they
  // didn't. It is replaced further down, and say takes whichever promise is there when it is
  // called.
  let answer = Promise.withResolvers<string | undefined>();
  // The branch that each chat was put on by workOn.
  const placed = new Map<string, string | undefined>();
  let count = 0;
  const begin = () => {
    const scope = new Scope();
    onTestFinished(() => scope.close());
    const all = signal<readonly { readonly id: string; readonly title: string }[] | undefined>();
    const chats = {
      all,
      prepareAgent: async () => undefined,
      // Counting gives each new chat an id of its own, also across restarts.
      open: (_scope: Scope, id = `new ${(count += 1)}`) =>
        ({
          id,
          activity: signal(),
          run: signal({ name: 'over' }),
          isOutside: signal(false),
          say: () => answer.promise,
        }) as unknown as Chat,
      askPermissions: async () => 'ask',
      modeOfNewChats: async () => 'ask',
      branchOf: async () => undefined,
      workOn: async (id: string, branch: string | undefined) => void placed.set(id, branch),
    };
    // Both are made anew for each state but with the same key, so whatever they find must come
    // from storage.
    const unsent = new UnsentWords('/project');
    const files = new UnsentFiles('/project');
    const state = new ChatState(chats as unknown as ProjectChats, scope, undefined, unsent, files);
    // Puts a ready answerer in place, so that sending doesn't depend on models or agents.
    Object.assign(state, { answerer: signal({}) });
    const know = () => (all.value = ['latest', 'older'].map((id) => ({ id, title: id })));
    return { state, know };
  };

  const first = begin();
  first.know();
  first.state.show('older');
  first.state.draft.value = 'Make it thicker';
  first.state.files.value = [photo];
  first.state.show('latest'); // only to read there
  // The files are stored some time after they are set, so the test waits for them before it
  // restarts.
  await vi.waitFor(() => expect(storedFiles.get('/project')).toEqual([photo]));

  const second = begin();
  // Typed before the list is known. The stored words then decide which chat opens, and these
  // follow them after an empty line.
  second.state.draft.value = 'And round';
  second.know();
  expect(second.state.chat.value).toMatchObject({ id: 'older' });
  expect(second.state.draft.value).toBe('Make it thicker\n\nAnd round');
  await vi.waitFor(() => expect(second.state.files.value).toEqual([photo]));
  // Not awaited, since the answer is still held back. Until it comes, words and files must stay
  // stored, or a restart at this moment would lose them.
  const sending = second.state.send();
  expect(new UnsentWords('/project').read()?.text).toBe('Make it thicker\n\nAnd round'); // nobody has it yet
  expect(storedFiles.get('/project')).toEqual([photo]);
  answer.resolve(undefined);
  await sending;
  expect(new UnsentWords('/project').read()).toBeUndefined();
  await vi.waitFor(() => expect(storedFiles.get('/project')).toEqual([]));

  // Files alone are enough to have the next start open their chat instead of the latest.
  second.state.show('older');
  second.state.files.value = [photo]; // without a word
  const next = begin();
  next.know();
  expect(next.state.chat.value).toMatchObject({ id: 'older' });
  await vi.waitFor(() => expect(next.state.files.value).toEqual([photo]));
  const early = begin();
  const sketch = { id: 'sketch', name: 'hook.png' } as GivenFile;
  // Given before the stored files are read. They must be added to those, not replace them: photo
  // first, then sketch.
  early.state.files.value = [sketch];
  early.know();
  await vi.waitFor(() => expect(early.state.files.value).toEqual([photo, sketch]));
  await vi.waitFor(() => expect(storedFiles.get('/project')).toEqual([photo, sketch]));
  // Another chat is shown by now, so forgetting has to reach files that aren't on the screen.
  early.state.show('latest');
  early.state.forgetUnsent('older'); // which is deleted
  await vi.waitFor(() => expect(storedFiles.get('/project')).toEqual([]));

  second.state.beginOn('lid', 'Decide');
  const third = begin();
  third.know();
  expect(third.state.draft.value).toBe('Decide');
  await vi.waitFor(() => expect(third.state.branch.value).toBe('lid'));
  // It isn't enough that the state names the branch: the chat must also have been put on it after
  // the restart.
  expect(placed.get(third.state.chat.value!.id)).toBe('lid');

  // The earlier promise is already resolved, so a refusal needs a new one.
  answer = Promise.withResolvers();
  const refused = third.state.send();
  answer.resolve('The disk is full.');
  await refused;
  const fourth = begin();
  fourth.know();
  expect(fourth.state.draft.value).toBe('Decide');
  // With the draft emptied nothing is unsent any more, so the next start opens the latest chat
  // again.
  fourth.state.draft.value = '';
  const fifth = begin();
  fifth.know();
  expect(fifth.state.chat.value).toMatchObject({ id: 'latest' });
});

test('each chat goes on with the agent that the person talked to in it, also right after a restart', async () => {
  const stored = new Map<string, string>();
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
    removeItem: (key: string) => stored.delete(key),
  });
  const grok = { id: 'grok', displayName: 'Grok', models: [] };
  // The list of agents, which stays unknown until the test resolves it. A new promise before a
  // restart makes the search slow again.
  let found = Promise.withResolvers<object[]>();
  vi.stubGlobal('qivPage', { listOutsideAgents: () => found.promise });
  // Shared by all chats of all states, so the last call can be checked whichever of them sent.
  const say = vi.fn(async () => undefined);
  const begin = () => {
    const scope = new Scope();
    onTestFinished(() => scope.close());
    const chats = {
      all: signal(['grok’s', 'own', 'foreign'].map((id) => ({ id, title: id }))),
      open: (_scope: Scope, id = 'new') => {
        const run = signal({ name: 'over' });
        return { id, activity: signal(), run, isOutside: signal(false), say } as unknown as Chat;
      },
      prepareAgent: async () => undefined,
      askPermissions: async () => 'ask',
      branchOf: async () => undefined,
    };
    const state = new ChatState(chats as unknown as ProjectChats, scope);
    // Not awaited, so a state can be used while its agents are still being looked for.
    void state.agents.read();
    state.models.list.value = { models: [{ modelId: 'm', providerKind: 'openai' }] } as never;
    return state;
  };
  const first = begin();
  found.resolve([grok]);
  await found.promise;
  // Sending in each chat is what ties it to its agent, or to none. Nothing is sent in "foreign",
  // so it has no agent later.
  for (const [chatId, agentId] of [
    ['grok’s', 'grok'],
    ['own', undefined],
  ] as const) {
    first.show(chatId);
    first.agents.choose(agentId);
    first.draft.value = 'Make it thicker';
    await first.send();
  }
  found = Promise.withResolvers();
  const second = begin();
  second.show('grok’s');
  second.draft.value = 'And round';
  // The agent of this chat isn't found yet, so sending has to wait for the list instead of going
  // to the person's own provider.
  const sending = second.send();
  found.resolve([grok]);
  await sending;
  expect(say).toHaveBeenLastCalledWith('And round', { agentId: 'grok', configuration: {} }, [], {});
  // Returning to a chat must bring its agent back, both in the state that sent and in the one that
  // only read the choice from storage. A new chat begins without one.
  for (const state of [first, second]) {
    const answering = ['grok’s', 'own', 'grok’s', 'foreign', undefined].map((chatId) => {
      state.show(chatId);
      return state.agents.chosen.value?.id;
    });
    expect(answering).toEqual(['grok', undefined, 'grok', undefined, undefined]);
  }

  found = Promise.withResolvers();
  const impatient = begin();
  impatient.show('grok’s');
  impatient.draft.value = 'Drill a hole';
  const waiting = impatient.send();
  // Choosing no agent lets the second send go ahead while the first still waits for the list.
  impatient.agents.choose(undefined);
  await impatient.send();
  impatient.draft.value = 'Then rou';
  found.resolve([grok]);
  // The first send goes on only after other words were typed. It must neither send nor clear them.
  await waiting;
  expect(say).toHaveBeenLastCalledWith('Drill a hole', expect.anything(), [], {});
  expect(impatient.draft.value).toBe('Then rou');
});

test('wishes that the agent was stopped before it read come back in their order', async () => {
  vi.stubGlobal('localStorage', { getItem: () => null });
  const scope = new Scope();
  onTestFinished(() => scope.close());
  // Keeps for each wish the function that ends its say, so that the test decides when and in which
  // order they fail.
  const stopped = new Map<string, (problem: string) => void>();
  const chats = {
    all: signal(['first', 'second'].map((id) => ({ id, title: id }))),
    prepareAgent: async () => undefined,
    open: (_scope: Scope, id: string) =>
      ({
        id,
        activity: signal(),
        run: signal({ name: 'working' }),
        isOutside: signal(false),
        say: (wish: string) => new Promise<string>((resolve) => stopped.set(wish, resolve)),
      }) as unknown as Chat,
    askPermissions: async () => 'ask',
    branchOf: async () => undefined,
  };
  const state = new ChatState(chats as unknown as ProjectChats, scope);
  Object.assign(state, { answerer: signal({}) });
  const sent = ['Drill a hole', 'Make it wider'];
  // The wishes always go out from "first". The rounds differ in which chat is shown when they come
  // back, and in which order they do.
  for (const [shown, comingBack] of [
    ['first', sent],
    ['second', sent],
    ['first', sent.toReversed()], // the agent takes no files while it works, and says so at once
  ] as const) {
    // Both are sent without a pause, so send must take the draft and files at once; otherwise the
    // second wish would overwrite the first.
    const sending = sent.map((wish) => {
      state.draft.value = wish;
      state.files.value = [{ name: wish } as GivenFile];
      return state.send();
    });
    state.draft.value = 'Then rou';
    state.files.value = [{ name: 'Then rou' } as GivenFile];
    state.show(shown);
    await vi.waitFor(() => expect(stopped.size).toBe(2));
    for (const wish of comingBack) {
      stopped.get(wish)!('The agent was stopped.');
      // Awaited one by one, so that each wish is back in the draft before the next one fails.
      await sending[sent.indexOf(wish)];
    }
    // Otherwise the next round would find two entries at once and not wait for its own.
    stopped.clear();
    state.show('first');
    // The order of sending counts, not that of coming back, and what was being typed meanwhile
    // stays last. In the third round "Make it wider" returns first and still ends up second.
    const wishes = [...sent, 'Then rou'];
    expect(state.draft.value).toBe(wishes.join('\n\n'));
    expect(state.files.value.map(({ name }) => name)).toEqual(wishes);
  }
});

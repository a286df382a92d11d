/*
 * Drives a Chat against a real agent host in the same process, with a played engine in place of a
 * model. What a test says goes from the chat over a message channel to the launcher, which hands
 * turns to the engine; the test then answers, interrupts or holds them, and checks what comes back
 * through the log and the live events. Both ways are asynchronous, so the tests wait for a state
 * before they act on it. The last test puts a hand-made channel in the host's place, to refuse a
 * start as often as it needs.
 */
import { openAsBlob } from 'node:fs';
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import {
  AgentLauncher,
  chatAnswers,
  createNodeChatStore,
  type AgentLauncherOptions,
} from '@zorlen/agent-host';
import type { CommandAnswer } from '@zorlen/agent-host/contract';
import { createPlayedEngine, type PlayedTurn } from '@zorlen/agent-host/testing';
import { readQuestions, type QuestionsStore } from '@zorlen/chat/questions';
import { eventually } from '@zorlen/core/testing';
import { agentProtocol } from '@zorlen/desktop-services-host/agent-channel';
import { createChannelClient, wrapMessagePort } from '@zorlen/rpc';
import { recordAsk } from '../../../libs/chat/src/questions/record.ts';
import type { TurnKey } from '@zorlen/types';
import { expect, onTestFinished, test, vi } from 'vitest';
import { serveAgentChannel } from '../../../libs/desktop-services-host/src/project-host/channel.ts';
import { Scope } from '../scope.ts';
import { Chat } from './chat.ts';

const model = { modelId: 'm', providerKind: 'anthropic' };

/** A chat on the channel of a real host, whose agent answers as the test says. */
async function openChat({
  isNew = false,
  answerFirst,
}: {
  readonly isNew?: boolean;
  /** Answers a command in the place of the host, or holds it up. */
  readonly answerFirst?: (type: string) => Promise<object | undefined>;
} = {}) {
  const root = await mkdtemp(join(tmpdir(), 'qiv-chat-'));
  const engine = createPlayedEngine();
  // Every launcher shares the folder and the engine. One that is launched later finds the log of
  // the one before, and the indexes in engine.turns count on across a restart.
  const launch = (options: Partial<AgentLauncherOptions> = {}) => {
    const store = createNodeChatStore({ workspaceRoot: root });
    const launcher = new AgentLauncher({ store, engines: { qiv: engine }, ...options });
    onTestFinished(() => launcher.close());
    return launcher;
  };
  let launcher = launch();
  let served: { readonly port: MessagePort; readonly page: Promise<any> } | undefined;
  // Hands out the same page while the channel stands, as the chat asks for one with each command
  // and each time it follows. Once the channel closes, served is cleared and the next call builds
  // a new one on whatever launcher is there by then.
  const connect = () => {
    if (served) return served.page;
    const { port1, port2 } = new MessageChannel();
    serveAgentChannel(wrapMessagePort(port1), {
      build: 'test',
      parameters: { request: () => undefined, events: async function* () {} },
      parametersSaved: async () => undefined,
      installPackages: () => undefined,
      allowCode: () => undefined,
      chats: chatAnswers(launcher, async (command) => {
        // Without an answer of the test's own, the command goes on to the host.
        const answer = await answerFirst?.(command.type);
        return (answer as CommandAnswer | undefined) ?? launcher.execute(command);
      }),
    });
    const port = wrapMessagePort(port2);
    const page = createChannelClient({ port, protocolSchemas: agentProtocol });
    page.onClose(() => (served = undefined));
    served = { port: port1, page: Promise.resolve(page) };
    return served.page;
  };
  const scope = new Scope();
  const questions: QuestionsStore = {
    // A file that isn't there yet reads as null and doesn't fail.
    read: (path) => readFile(join(root, path)).catch(() => null),
    async write({ path, data }) {
      await writeFile(join(root, path), data);
      return { status: 'applied', content: data };
    },
  };
  const chat = new Chat('c1', connect, scope, { isNew, questions });
  // The scope closes before the port, so that the chat has stopped following when its channel goes
  // away.
  onTestFinished(async () => {
    scope.close();
    served?.port.close();
    await launcher.close();
    await rm(root, { recursive: true, force: true });
  });
  // For a chat that isn't new, this waits until its log was read to the end. A new one has an
  // empty list from its constructor and passes at once.
  await eventually(() => expect(chat.entries.value).toEqual([]));
  return {
    chat,
    engine,
    questions,
    isConnected: () => served !== undefined,
    // Waits until the engine was given the turn with this index, counted from 0. unreachable()
    // throws while it is missing, which makes eventually() try again.
    turn: (index: number) => eventually(() => engine.turns[index] ?? expect.unreachable()),
    is: (name: string) => eventually(() => expect(chat.run.value.name).toBe(name)),
    // Puts each entry into one string: the state for an end, the paths for saved files, the text
    // for plain words, and otherwise the types of the blocks. Words with a PDF become
    // "text,file-ref".
    said: () =>
      (chat.entries.value ?? []).map((entry) => {
        if (entry.kind === 'end') return entry.state;
        if (entry.kind === 'saved') return entry.paths.join();
        const { content } = entry.message;
        return typeof content === 'string' ? content : content.map((block) => block.type).join();
      }),
    // The new launcher must be in place before the port closes, because the closing makes the chat
    // connect again. The port is taken out first, since served is cleared by then.
    async restartServices() {
      const { port } = served!;
      await launcher.close();
      launcher = launch();
      port.close();
    },
  };
}

test('an answer is seen while it comes, and once when it is whole', async () => {
  const { chat, turn, is, said } = await openChat();
  // Not awaited yet: the words must show before the host has answered.
  const sending = chat.say('Thicker.', model);
  expect(chat.waitingWords.value).toMatchObject([{ text: 'Thicker.' }]);
  expect(await sending).toBeUndefined();
  const { key, publishLive, answer } = await turn(0);
  await is('working');
  expect(said()).toEqual(['Thicker.']);
  // The waiting words have the id of their message, so they go away in the same step in which the
  // log brings it.
  expect(chat.waitingWords.value).toEqual([]);
  const delta = {
    type: 'text-delta',
    chatId: 'c1',
    runId: key.runId,
    messageId: `answer of ${key.runId}:${key.attempt}`,
    contentIndex: 0,
    delta: 'Done',
  } as const;
  await eventually(() => {
    publishLive(delta); // heard once the page listens
    // The delta may have been published several times by now, so the text itself can't be foretold
    // and only the type is checked.
    expect(chat.live.value?.blocks[0]).toMatchObject({ type: 'text' });
  });
  await answer('Done.');
  await is('over');
  expect(said()).toEqual(['Thicker.', 'text']);
  expect(chat.live.value).toBeUndefined();
});

test('what comes late of an answer neither brings it back nor hides it', async () => {
  const { chat, turn, is } = await openChat();
  const write = (key: TurnKey, delta: string) => ({
    type: 'text-delta' as const,
    chatId: 'c1',
    runId: key.runId,
    messageId: `answer of ${key.runId}:${key.attempt}`,
    contentIndex: 0,
    delta,
  });
  const isHeard = ({ key, publishLive }: PlayedTurn) =>
    eventually(() => {
      // Sent again with each try, since live events from before the page listens are lost to it.
      publishLive(write(key, 'More'));
      expect(chat.live.value?.messageId).toBe(write(key, '').messageId);
    });
  await chat.say('Thicker.', model);
  const first = await turn(0);
  await first.commit();
  await isHeard(first);
  await chat.stop();
  await is('over');
  const wait = { until: 1, cause: 'busy', reason: 'late' } as const;
  const late = async () => {
    // The wait that follows the late delta is a marker: once the chat shows it, the delta before
    // it has been handled too, and a check that nothing changed means something.
    first.publishLive(write(first.key, 'late'));
    // Events come in their order.
    first.publishLive({ type: 'model-wait', chatId: 'c1', runId: first.key.runId, wait });
    await eventually(() => expect(chat.wait.value).toEqual(wait));
    // Cleared, or the next call would find the old wait and return before its own events have
    // come.
    chat.wait.value = undefined;
  };
  await late();
  expect(chat.live.value).toBeUndefined();

  await chat.say('And wider.', model);
  const second = await turn(1);
  await second.commit();
  // From here the current run is the second one, so the late delta is judged by how the first run
  // ended in the ledger, and no longer by the state of the current run.
  await is('working');
  await late();
  expect(chat.live.value).toBeUndefined();
  await isHeard(second);
  await late();
  // The late delta belongs to another message, and must not push out the answer that is being
  // written.
  expect(chat.live.value?.messageId).toBe(write(second.key, '').messageId);
  await second.answer('Done.');
  await is('over');
  expect(chat.live.value).toBeUndefined();
});

test('a new chat connects once something is said in it', async () => {
  const { chat, turn, is, said, isConnected } = await openChat({ isNew: true });
  // Opening a new chat follows nothing. Its first start does, before the command is sent.
  expect(isConnected()).toBe(false);
  expect(await chat.say('Thicker.', model)).toBeUndefined();
  await (await turn(0)).answer('Done.');
  await is('over');
  expect(said()).toEqual(['Thicker.', 'text']);
});

test('words for a running agent reach it, begin the next run, or come back', async () => {
  const { chat, engine, turn, is, said } = await openChat();
  await chat.say('Thicker.', model);
  const first = await turn(0);
  await first.commit();
  await is('working');
  // The agent is at work, so these words steer its run and begin none.
  expect(await chat.say('And wider.', model)).toBeUndefined();
  await eventually(() => expect(said()).toEqual(['Thicker.', 'And wider.']));
  await first.answer('Done.');
  await is('over');
  await chat.say('Now the holes.', model);
  await turn(1);
  await is('working');
  expect(await chat.stop()).toBeUndefined();
  await eventually(() => expect(said().at(-1)).toBe('cancelled'));
  expect(chat.run.value).toMatchObject({ name: 'over', canResume: true });
  expect(await chat.resume()).toBeUndefined();
  await (await turn(2)).answer('Done.');
  // The "cancelled" of the stopped run is gone from the entries once the run goes on.
  await eventually(() =>
    expect(said()).toEqual(['Thicker.', 'And wider.', 'text', 'Now the holes.', 'text']),
  );
  // One turn for each of the two runs and one for the resumed run. The steering words took none of
  // their own.
  expect(engine.turns).toHaveLength(3);
});

test('services that start again end the run, which can be resumed', async () => {
  const { chat, turn, is, said, restartServices } = await openChat();
  await chat.say('Thicker.', model);
  await (await turn(0)).commit();
  await is('working');
  await restartServices();
  await is('over');
  // The launcher ends its runs when it closes, so the log tells of a failed run and not of one
  // that was left.
  expect(said()).toEqual(['Thicker.', 'failed']);
  expect(await chat.resume()).toBeUndefined();
  await (await turn(1)).answer('Done.');
  await eventually(() => expect(said()).toEqual(['Thicker.', 'text']));
});

test('a run waits until the person allows what it asks for, or says something else', async () => {
  const { chat, engine, turn, is } = await openChat();
  const ask = async (index: number, interruptId: string) => {
    const { interrupt, commit } = await turn(index);
    await commit();
    const question = { kind: 'approval', prompt: 'Delete it?', payload: { path: 'a.ts' } };
    // Not awaited here; the approval and the paused run in the chat tell that it has arrived.
    void interrupt({ interruptId, ...question });
    const asked = [{ interruptId, payload: { path: 'a.ts' } }];
    await eventually(() => expect(chat.approvals.value).toMatchObject(asked));
    await is('paused');
  };
  await chat.say('Thicker.', model);
  await ask(0, 'first');
  // It is the only open approval of a paused run, so the decision also resumes the run, which
  // gives the engine turn 1.
  expect(await chat.decide('first', 'approved')).toBeUndefined();
  await ask(1, 'second');
  expect(await chat.decide('first', 'approved')).toBeUndefined(); // answered in another window
  // Words to a paused run stop it and begin another, whose turn has index 2. The open approval
  // goes with the old run.
  expect(await chat.say('No, leave it.', model)).toBeUndefined();
  expect((await turn(2)).message.content).toBe('No, leave it.');
  await eventually(() => expect(chat.approvals.value).toEqual([]));
  // The second decision on "first" resumed nothing, or there would be a fourth turn.
  expect(engine.turns).toHaveLength(3);
});

test('a run goes on with a “no”, and never looks as if the person had stopped it', async () => {
  const { chat, turn, is, said } = await openChat();
  await chat.say('Thicker.', model);
  const { interrupt, commit } = await turn(0);
  await commit();
  void interrupt({ interruptId: 'first', kind: 'approval', prompt: 'Delete it?' });
  await is('paused');
  const names = new Set<string>();
  // subscribe() calls back at once with the current value, hence "paused" is the first name. A Set
  // keeps the order in which names first came, so an "over" between the "no" and the resumed work
  // would stand before "working".
  onTestFinished(chat.run.subscribe(({ name }) => void names.add(name)));
  expect(await chat.decide('first', 'denied')).toBeUndefined();
  await (await turn(1)).answer('Then not.');
  await is('over');
  expect([...names]).toEqual(['paused', 'working', 'over']);
  expect(said()).toEqual(['Thicker.', 'text']);
});

test.each([
  ['waits for room on the disk', true],
  ['is about to begin', false],
])('a run that goes on after a “no” can be stopped while it %s', async (_, isFull) => {
  // Holds the resume back until the person has stopped the run.
  const stopped = Promise.withResolvers<void>();
  const reason = 'The disk is full.';
  const settling = { code: 'CHAT_RUN_LIVE', details: { state: 'settling', reason } };
  const full = { status: 'refused', effect: 'not-applied', generation: 1, ...settling };
  const { chat, engine, turn, is, said } = await openChat({
    async answerFirst(type) {
      // Only the resume is held or refused. The decision and the stop reach the host as usual.
      if (type !== 'resume') return undefined;
      if (isFull) return { commandId: 'c', ...full };
      // Once let go, it gives undefined, so the real host carries the resume out after all.
      return stopped.promise.then(() => undefined);
    },
  });
  await chat.say('Thicker.', model);
  const { interrupt, commit } = await turn(0);
  await commit();
  void interrupt({ interruptId: 'first', kind: 'approval', prompt: 'Delete it?' });
  await is('paused');
  // Can't be awaited here, since it settles only after the resume has its answer.
  const deciding = chat.decide('first', 'denied');
  await is('working');
  // Each case waits for a sign that the "no" has been taken and the resume is what hangs: the
  // words about the delay, or the empty list of approvals.
  if (isFull) await eventually(() => expect(chat.delay.value).toContain('once there is room'));
  else await eventually(() => expect(chat.approvals.value).toEqual([]));
  expect(await chat.stop()).toBeUndefined();
  // The "no" has ended the attempt in the log, yet the chat shows the run as going on until the
  // resume is answered, so a stop shows as "stopping" first.
  expect(chat.run.value.name).toBe('stopping');
  stopped.resolve();
  expect(await deciding).toBeUndefined();
  await is('over');
  expect(chat.delay.value).toBeUndefined();
  expect(said()).toEqual(['Thicker.', 'cancelled']);
  // Checked only here: in the other case the resume does reach the host, and a second turn may
  // begin before it is stopped.
  if (isFull) expect(engine.turns).toHaveLength(1);
});

const skipped = { skipped: true };

// Each row has what is filled in beforehand, the answers that must be recorded, and the words that
// must follow in the log. A sole question takes the words as its answer and no message follows.
// With two questions, or with a chosen answer, the words go to the agent as a message and whatever
// was left open is recorded as skipped.
test.each([
  ['the answer to one question', [], [{ text: 'As before' }], []],
  ['beside more than one', [], [skipped, skipped], ['As before']],
  ['beside a chosen answer', [{ choice: 'Red' }], [{ choice: 'Red' }], ['As before']],
  ['beside one of two answers', [{ choice: 'Red' }], [{ choice: 'Red' }, skipped], ['As before']],
])('words are heard while the agent asks: %s', async (_, filledIn, given, after) => {
  const { chat, questions, turn, is, said } = await openChat();
  await chat.say('Thicker.', model);
  const { commit, chat: log } = await turn(0);
  await commit();
  const call = { type: 'toolCall', id: 'ask', name: 'ask_questions', arguments: {} } as const;
  const message = { id: 'a', role: 'assistant', content: [call] } as const;
  // A call without a result is what makes the chat take the agent as asking.
  await log.append([{ type: 'message.appended', message }]);
  await is('working');
  await eventually(() => expect(chat.activity.value).toBe('waits'));
  const options = [{ label: 'Red' }];
  // The expected answers also set the number of questions: two of them make q0 and q1.
  const asked = given.map((_, index) => ({ id: `q${index}`, question: 'Which?', options }));
  await recordAsk(questions, 'c1', { id: 'ask', questions: asked });
  for (const [index, answer] of filledIn.entries()) chat.fillIn('ask', `q${index}`, answer);

  const photo = { id: 'a', name: 'a.png', file: new File([], 'a.png') };
  // Files are turned down before any question is answered, so this try leaves the record and the
  // form as they were.
  expect(await chat.say('As here', model, [photo])).toContain('stop it first');
  expect(await chat.say('As before', model)).toBeUndefined();
  const { asks } = await readQuestions(questions, 'c1');
  const answers = Object.fromEntries(given.map((answer, index) => [`q${index}`, answer]));
  expect(asks).toMatchObject([{ id: 'ask', answers: { questions: answers } }]);
  await eventually(() => expect(said()).toEqual(['Thicker.', 'toolCall', ...after]));

  const of = { toolCallId: 'ask', toolName: 'ask_questions' };
  const result = { id: 'r', role: 'tool-output', ...of, content: {} } as const;
  // No tool runs here, so the test writes the result itself. With it the call is closed, and the
  // chat drops what was filled in for it.
  await log.append([{ type: 'message.appended', message: result }]);
  await eventually(() => expect(chat.results.value.has('ask')).toBe(true));
  expect(chat.filledIn.value.size).toBe(0);
});

test('tells why a run doesn’t start', async () => {
  const { chat } = await openChat();
  const problem = await chat.say('Thicker.', { modelId: '' } as never);
  expect(problem).toMatch(/\.$/);
  // Refused words are taken back, so that they don't wait for a message that won't come.
  expect(chat.waitingWords.value).toEqual([]);
  expect(chat.run.value).toEqual({ name: 'none' });
});

test('files go with the words, and one that can’t be taken gives both back', async () => {
  const { chat, turn, said } = await openChat();
  const file = (name: string, content: string) => ({
    id: name,
    name,
    file: new File([content], name),
  });
  const refused = await chat.say('Look', model, [file('notes.txt', 'Hello')]);
  // The host's reason ends with the sentence about images and PDFs, and the chat adds the way out
  // by “Import …”.
  expect(refused).toBe(
    'The agent can’t take notes.txt. The file is not an image or a PDF. Bring it into the project by “Import …”.',
  );
  expect(chat.waitingWords.value).toEqual([]);

  expect(await chat.say('Look', model, [file('a.pdf', '%PDF-1.7')])).toBeUndefined();
  // Index 0 shows that the refused words before it gave the engine no turn.
  const { message } = await turn(0);
  expect(message.content).toMatchObject([
    { text: 'Look' },
    { type: 'file-ref', filename: 'a.pdf' },
  ]);
  // Entries and run change in one step, so once the message is seen the run counts as working.
  // Without this wait the next words might begin a run instead of being turned down.
  await eventually(() => expect(said()).toEqual(['text,file-ref']));
  expect(await chat.say('And this', model, [file('b.pdf', '%PDF-1.7')])).toContain(
    'between its turns',
  );
});

test('words come back when a file with them was changed since it was attached', async () => {
  const { chat } = await openChat();
  const folder = await mkdtemp(join(tmpdir(), 'qiv-files-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  const path = join(folder, 'a.pdf');
  await writeFile(path, '%PDF-1.7');
  // The blob reads its bytes from the disk only when asked, and fails if the file has changed
  // since it was opened.
  const file = (await openAsBlob(path)) as File;
  await writeFile(path, 'Another file');
  const problem = await chat.say('Look', model, [{ id: 'a', name: 'a.pdf', file }]);
  expect(problem).toContain('a.pdf was changed');
  expect(chat.waitingWords.value).toEqual([]);
});

test('words that are said while the last turn can’t be saved wait for room on the disk', async () => {
  // The chat sleeps a second between two tries, which the test skips by moving the clock.
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const reason = "Saving this turn's checkout failed: The disk is full.";
  const full = { status: 'refused', code: 'CHAT_RUN_LIVE', details: { state: 'settling', reason } };
  const answers = [full, full, { status: 'applied' }];
  const sent: string[] = [];
  const channel = {
    async call(type: string, { commandId }: { readonly commandId: string }) {
      // Other commands stay unanswered, and listen() yields nothing, so only the start decides
      // what happens.
      if (type !== 'start') return new Promise(() => {});
      sent.push(commandId);
      return answers.shift();
    },
    async *listen() {
      yield await new Promise(() => {});
    },
  };
  const scope = new Scope();
  onTestFinished(() => scope.close());
  const chat = new Chat('c1', async () => channel as never, scope, { isNew: true });
  const saying = chat.say('Go on', model);
  await vi.waitFor(() =>
    expect(chat.delay.value).toMatch(/^The disk is full. .* once there is room/),
  );
  // Two refusals mean two sleeps of 1000 ms, well within these 5000.
  await vi.advanceTimersByTimeAsync(5000);
  expect(await saying).toBe(undefined);
  expect(chat.delay.value).toBe(undefined);
  expect(sent).toHaveLength(3);
  expect(new Set(sent).size).toBe(1); // so that none of them counts twice
});

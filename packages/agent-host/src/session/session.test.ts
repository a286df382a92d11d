/*
 * Runs the agent against a model server that answers by the rules of each test, and checks what
 * was sent, stored and shown. A test opens an agent, says something under a run id and waits for
 * that run's end before it reads the requests, the history or the live events. Where a run has to
 * be stopped midway, the test first waits for a sign that it has got there. Two tests hand the log
 * text of one agent to a second one, as after a restart, so that the log is all that the second
 * knows.
 */
import { thickerPlate, wishOf, type Answer, type Rule } from '@zorlen/model-server';
import type { ToolRegistry } from '@zorlen/chat/contract';
import { untilAborted } from '@zorlen/core';
import { eventually } from '@zorlen/core/testing';
import { expect, test } from 'vitest';
import type { AssistantMessage, ToolOutputMessage } from '../contract/messages.ts';
import { readPrefixStamp } from '../contract/prefix-stamp.ts';
import { providerKinds } from '../gateway/fixtures/ask.ts';
import { createMemoryLogStorage } from '../testing/memory-log-storage.ts';
import { fileTools } from './fixtures/file-tools.ts';
import { openAgent } from './fixtures/open-agent.ts';

/**
 * Hands out its answers one after the other and uses them up: with two in the list, the first
 * request gets the first, the second the other, and a third gets undefined. A rule made here
 * therefore belongs to one agent, and its list has to follow the order of the requests over all
 * turns of the test.
 */
const answers =
  (...list: readonly Answer[]): Rule =>
  () =>
    (list as Answer[]).shift();

/**
 * The inner promise stays pending for good, so a call of this kind ends through its signal alone.
 */
const untilStopped: ToolRegistry['invoke'] = ({ signal }) =>
  untilAborted(new Promise(() => undefined), signal);

/** What a provider compares with the request before: its marks of what to remember move. */
const sentMessages = (body: Readonly<Record<string, any>>): unknown[] =>
  JSON.parse(
    JSON.stringify(body['messages'] ?? body['input'], (key, value) => {
      // Undefined from the replacer drops the property, so a mark that has moved to a later
      // message doesn't count as a difference.
      if (key === 'cache_control') return undefined;
      // The same words may be sent as a plain string or as a text block. Both become a list with
      // one block: "Hi" turns into [{ type: 'text', text: 'Hi' }].
      return key === 'content' && typeof value === 'string'
        ? [{ type: 'text', text: value }]
        : value;
    }),
  );

test.each(providerKinds)('a plate gets thicker over the wire form of %s', async (providerKind) => {
  const agent = await openAgent({
    rules: [thickerPlate, () => ({ text: 'You are welcome.' })],
    files: { 'plate.scad': 'thickness = 5;' },
    providerKind,
  });
  await agent.say('first', 'make the plate 5 mm thicker');
  expect(await agent.ended('first')).toMatchObject({ state: 'completed', stopReason: 'stop' });
  // 5 mm and another 5 mm make 10.
  expect(agent.files['plate.scad']).toBe('thickness = 10;');

  // The next turn reads the chat from its log, and sends what the model has seen as it was.
  await agent.say('second', 'Thanks!');
  await agent.ended('second');
  // These are the last request of the first turn and the one of the second, which has to begin
  // with the very same messages.
  const [before, after] = agent.server.requests.slice(-2).map(({ body }) => sentMessages(body));
  expect(after!.slice(0, before!.length)).toEqual(before);
  const history = await agent.history();
  // A set drops duplicates, so the sizes differ as soon as two messages share an id.
  expect(new Set(history.map(({ id }) => id)).size).toBe(history.length);
  const said = history.filter(({ role }) => role === 'assistant') as AssistantMessage[];
  expect(said.map(({ metadata }) => readPrefixStamp(metadata?.['prefix'])!.break)).toEqual(
    said.map(() => undefined),
  );
  // The live event has to name the id under which the answer is stored, or a view couldn't match
  // the two.
  const shown = agent.live.findLast(({ type }) => type === 'text-end');
  expect(shown).toMatchObject({ messageId: said.at(-1)!.id, content: 'You are welcome.' });
});

// The server's error type comes out as the code of the failure. The list holds the refusal for the
// first request and the answer for the one after resuming.
test('a failed call ends the run with its code, and the run can be taken up again', async () => {
  const refusal = {
    status: 402,
    body: { error: { type: 'INSUFFICIENT_CREDIT', message: 'Add credit.' } },
  };
  const agent = await openAgent({ rules: [answers(refusal, { text: 'Done.' })] });
  await agent.say('run', 'Hello');
  expect(await agent.ended('run')).toMatchObject({
    state: 'failed',
    detail: { code: 'INSUFFICIENT_CREDIT', message: 'Add credit.' },
  });

  await agent.send('resume', { runId: 'run' });
  // Asked again and again, since the run already has an end from its failure, and a single look
  // could still find that one.
  await eventually(async () => expect((await agent.ended('run')).state).toBe('completed'));
  // The wish is sent once, and neither the refused attempt nor a reminder stands beside it.
  expect(agent.server.requests.at(-1)!.messages).toEqual([
    { role: 'user', text: 'Hello', files: 0 },
  ]);
});

test('each turn tells what the person has before them, and the skills once', async () => {
  const skill = { name: 'plates', description: 'How to write plates.', enabled: true };
  const agent = await openAgent({
    rules: [() => ({ text: 'Done.' })],
    skillsFor: async () => [skill as never],
  });
  // The first turn has a selection and values, the second a model with a problem, so both forms of
  // the snapshot text are covered.
  const shownModel = { path: 'plate.ts', view: 'Drawing', parameters: { thickness: 4 } };
  const selection = { fromLine: 3, toLine: 3, text: 'thickness = 4' };
  await agent.say('first', 'Make it thicker', {
    snapshot: { openFile: 'plate.ts', selection, shownModel },
  });
  await agent.ended('first');
  const problem = 'The hole is larger than the lid.';
  await agent.say('second', 'This one, too', {
    snapshot: { openFile: 'lid.ts', shownModel: { path: 'lid.ts', problem } },
  });
  await agent.ended('second');
  // The last request holds both turns: the skills stand in front of the first one alone, while
  // each wish has its own snapshot right before it. The first snapshot stays as it was, although
  // another file is open by then.
  expect(agent.server.requests.at(-1)!.messages.map(({ text }) => text)).toEqual([
    expect.stringContaining('- plates: How to write plates.'),
    expect.stringMatching(
      /plate\.ts is open\.[^]*\(line 3\):\nthickness = 4\n[^]*plate\.ts is shown, in its view "Drawing", with the values {"thickness":4}/,
    ),
    'Make it thicker',
    'Done.',
    expect.stringMatching(
      /- The file lid\.ts is open\.\n- The model lid\.ts is open\. It can't be built .* The hole is larger than the lid\.$/m,
    ),
    'This one, too',
  ]);
});

test('words that come while the agent works reach the model before its next answer', async () => {
  const agent = await openAgent({
    rules: [
      (request) => {
        // The answer repeats the wish that the model saw last. That makes the final message of the
        // history tell whether the added words arrived in time.
        const wish = wishOf(request);
        if (wish !== 'Look around') return { text: wish };
        return { calls: [{ name: 'read_file', input: { targetFile: 'a' } }], pause: 10 };
      },
    ],
    files: { a: '' },
  });
  await agent.say('run', 'Look around');
  // Sent while the run is still under way. Had the words missed the next request, the rule would
  // see "Look around" again and call the tool once more.
  const delivered = await agent.send('steer', { runId: 'run', message: 'Look at b as well' });
  expect(delivered).toMatchObject({ status: 'applied', effect: 'durable' });
  expect(await agent.ended('run')).toMatchObject({ state: 'completed' });
  expect((await agent.history()).at(-1)).toMatchObject({
    content: [{ text: 'Look at b as well' }],
  });
});

test('a stopped turn keeps what its calls did, and the model hears of it', async () => {
  const reading = Promise.withResolvers<void>();
  const tools = fileTools({ a: 'text of a' });
  const agent = await openAgent({
    rules: [
      answers(
        {
          calls: [
            { name: 'read_file', input: { targetFile: 'a' }, id: 'quick' },
            { name: 'grep', input: { pattern: 'x' }, id: 'slow' },
          ],
        },
        { text: 'I go on.' },
      ),
    ],
    tools: {
      // Reading a file goes through the ordinary tools and ends, while grep reports that it has
      // begun and then hangs until the stop.
      async invoke(invocation) {
        if (invocation.toolName !== 'grep') return tools.invoke(invocation);
        reading.resolve();
        return untilStopped(invocation);
      },
    },
  });
  await agent.say('run', 'Look around');
  // Without this wait the cancel could come before grep has started, and the test would cover
  // another case.
  await reading.promise;
  await agent.send('cancel', { runId: 'run' });
  expect(await agent.ended('run')).toMatchObject({ state: 'cancelled' });
  const outputs = (await agent.history()).filter(
    ({ role }) => role === 'tool-output',
  ) as ToolOutputMessage[];
  // The finished call keeps its result, and the hanging one gets an error in its place, so no call
  // is left without an output.
  expect(outputs.map(({ toolCallId, content }) => [toolCallId, content])).toEqual([
    ['quick', { success: true, content: 'text of a' }],
    ['slow', { errorCode: 'USER_INTERRUPTED', message: 'Interrupted by user.' }],
  ]);

  await agent.say('next', 'Go on');
  await agent.ended('next');
  const sent = JSON.stringify(agent.server.requests.at(-1)!.messages);
  expect(sent).toContain('text of a');
  expect(sent).toContain('Interrupted by user.');
});

// The sign is the type of the event that shows how far the turn has got. The first case has none,
// as nothing is shown before an answer begins, so there the number of requests has to do.
test.each<[when: string, answer: Answer, sign?: string]>([
  ['before any answer', { text: 'Well', fault: { after: 0, type: 'stall' } }],
  ['in thought', { thinking: 'It is thin.', fault: { after: 4, type: 'stall' } }, 'thinking-delta'],
  [
    'at a busy server',
    { status: 429, headers: { 'retry-after': '300' }, body: { error: { message: 'Slow down' } } },
    'model-wait',
  ],
])('a wish that was stopped %s is told apart from the next one', async (_, answer, sign) => {
  const thicker = 'Make the wall 4 mm thick';
  const wider = 'Make the hole 45 mm wide';
  const read = { calls: [{ name: 'read_file', input: { targetFile: 'a' } }] };
  // Six answers for six requests: the first turn takes one, the second a read and the answer that
  // is stopped, the third one, the fourth one, and its resumption the last.
  const agent = await openAgent({
    rules: [answers(answer, read, answer, { text: 'Done.' }, answer, { text: 'Done.' })],
    files: { a: '' },
  });
  // The number counts all requests since the agent was opened: 1 for the first turn, 3 after the
  // two of the second, and 5 for the fourth, as the third has used one.
  const stopAt = async (runId: string, requests: number) => {
    await eventually(() => {
      expect(agent.server.requests).toHaveLength(requests);
      const signs = [...agent.live, ...agent.waits].map(({ type }) => type);
      if (sign !== undefined) expect(signs).toContain(sign);
    });
    await agent.send('cancel', { runId });
    await eventually(async () => expect((await agent.ended(runId)).state).toBe('cancelled'));
    // Emptied in place, or the sign of this stop would still be there for the next one and let it
    // cancel too early.
    for (const events of [agent.live, agent.waits]) events.splice(0);
  };
  const told = () =>
    agent.server.requests
      .at(-1)!
      .messages.flatMap(({ role, text }) => (role === 'user' ? [text] : []));
  const reminder = expect.stringMatching(/>\nThe previous turn was interrupted by the user\.\n</);

  await agent.say('first', thicker);
  await stopAt('first', 1);
  await agent.say('second', thicker);
  await stopAt('second', 3);
  await agent.say('third', wider);
  await agent.ended('third');
  // A reminder follows each stopped wish and stands before the next, so the same wish said twice
  // isn't taken for one.
  expect(told()).toEqual([thicker, reminder, thicker, reminder, wider]);

  await agent.say('fourth', thicker);
  await stopAt('fourth', 5);
  await agent.send('resume', { runId: 'fourth' });
  await eventually(async () => expect((await agent.ended('fourth')).state).toBe('completed'));
  // Resuming goes on with the same wish, so it isn't said again and no reminder comes after it.
  expect(told()).toEqual([thicker, reminder, thicker, reminder, wider, thicker]);
});

test('calls whose results a kill took are told to the model when the run is taken up again', async () => {
  const call = { name: 'edit_file', input: { targetFile: 'a', oldString: '1', newString: '2' } };
  const killed = await openAgent({
    rules: [answers({ calls: [call] })],
    tools: { invoke: untilStopped },
  });
  await killed.say('run', 'Change a');
  // The call has to stand in the log before its text is copied. The edit itself hangs, so no
  // result can follow it.
  await eventually(() => expect(killed.storage.text).toContain('"tool-input"'));

  const agent = await openAgent({
    rules: [answers({ text: 'I look first.' })],
    storage: createMemoryLogStorage(killed.storage.text),
  });
  await agent.send('resume', { runId: 'run' });
  await eventually(async () => expect((await agent.ended('run')).state).toBe('completed'));
  // The new agent has a server of its own, so its first request is the one after the resumption.
  // The lost call is answered in the place of a result, and a message after it counts what was
  // cancelled.
  expect(agent.server.requests[0]!.messages.slice(-2)).toMatchObject([
    { role: 'tool', text: expect.stringContaining('CLIENT_DISCONNECTED') },
    { role: 'user', text: expect.stringMatching(/1\s+were\s+cancelled/) },
  ]);
});

test('pictures and documents of the person reach the model, and one that is gone is left out', async () => {
  const agent = await openAgent({ rules: [answers({ text: 'I see.' })] });
  const pathOf = (letter: string, extension: string) =>
    `attachments/${letter.repeat(64)}.${extension}`;
  // The extension is the end of the type: "image/png" gives "png" and "application/pdf" gives
  // "pdf".
  const reference = (letter: string, mimeType: string) => {
    return { type: 'file-ref', path: pathOf(letter, mimeType.slice(-3)), mimeType };
  };
  const png = Buffer.from('89504e470d0a1a0a0000000d4948445200000001000000010806000000', 'hex');
  agent.attachments.set(pathOf('a', 'png'), png);
  agent.attachments.set(pathOf('b', 'pdf'), Buffer.from('%PDF-1.7'));
  await agent.say('run', [
    { type: 'text', text: 'What are these?' },
    reference('a', 'image/png'),
    reference('b', 'application/pdf'),
    reference('c', 'image/png'),
  ]);
  expect(await agent.ended('run')).toMatchObject({ state: 'completed' });
  const [{ content }] = agent.server.requests[0]!.body['messages'];
  // Four parts were said, but nothing is stored under the path of "c", so three arrive.
  expect(content.map(({ type }: any) => type)).toEqual(['text', 'image', 'document']);
  // The log keeps the reference to a picture, not its bytes.
  expect(agent.storage.text).not.toContain(png.toString('base64'));
});

test('reads of an outside agent what it has said, and none of its calls', async () => {
  const first = await openAgent({ rules: [answers({ text: 'Fine.' })] });
  await first.say('first', 'Hello');
  await first.ended('first');
  await first.host.close();
  const metadata = { qivInternal: { kind: 'external-tool', origin: 'external', agentId: 'codex' } };
  const call = { toolCallId: 'c', toolName: 'Edit', metadata };
  const outside = [
    { id: 'o1', role: 'assistant', content: [{ type: 'acp-session', agentId: 'codex' }], metadata },
    { id: 'o2', role: 'tool-input', content: {}, ...call },
    { id: 'o3', role: 'tool-output', content: 'Changed', ...call },
    { id: 'o4', role: 'assistant', content: [{ type: 'text', text: 'I drilled it.' }], metadata },
  ];
  // The added rows go on from the last sequence number: after 7 they would get 8 to 11. They take
  // over its epoch, time and run as well.
  const last = first.rows().at(-1)!;
  const rows = outside.map((message, index) => {
    const { leaderEpoch, recordedAt, runId } = last;
    const sequence = last.sequence + 1 + index;
    const envelope = { version: 1, leaderEpoch, sequence, recordedAt, runId };
    return `${JSON.stringify({ ...envelope, type: 'message.appended', message })}\n`;
  });
  const storage = createMemoryLogStorage(first.storage.text + rows.join(''));
  const agent = await openAgent({ rules: [answers({ text: 'I see.' })], storage });
  await agent.say('second', 'What was done?');
  expect(await agent.ended('second')).toMatchObject({ state: 'completed' });
  const sent = JSON.stringify(agent.server.requests.at(-1)!.body['messages']);
  expect(sent).toContain('I drilled it.');
  // The words of the other agent get through, while its session block and the output of its call
  // stay out.
  expect(sent).not.toMatch(/acp-session|Changed/);
});

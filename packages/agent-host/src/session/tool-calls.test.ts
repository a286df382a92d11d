/*
 * Runs a whole agent against a scripted model server and checks what becomes of the tool calls in
 * its answers. Each test gives the answers in order, lets the agent speak once, and waits for the
 * run to end. It then looks at three sides: what the tools were given, what the chat keeps, and
 * what the next request tells the model. The later requests matter most, since a result that isn't
 * in them is lost to the model.
 */
import { agentToolNamed, getProviderFacingToolInputSchemas } from '@zorlen/chat/contract';
import type { Answer, Rule } from '@zorlen/model-server';
import { expect, test } from 'vitest';
import type { ToolOutputMessage } from '../contract/messages.ts';
import { isCheckpoint } from '../messages/conversion.ts';
import { fileTools } from './fixtures/file-tools.ts';
import { hurriedClock } from './fixtures/hurried-clock.ts';
import { openAgent } from './fixtures/open-agent.ts';

/** Answers in order, then ends the turn. */
const answers =
  (...list: readonly Answer[]): Rule =>
  () =>
    (list as Answer[]).shift() ?? { text: 'Done.' };

/**
 * The id is left out, not set to undefined, when a test doesn't care about it.
 */
const read = (targetFile: string, id?: string) => ({
  name: 'read_file',
  input: { targetFile },
  ...(id && { id }),
});

// The server uses call_0 in both answers. If results were kept under that id alone, the text of b
// would take the place of that of a.
test('calls that a server numbers anew in each answer keep their own results', async () => {
  const agent = await openAgent({
    rules: [
      answers(
        { calls: [read('a', 'call_0')] },
        { calls: [read('b', 'call_0'), read('c', 'call_1')] },
      ),
    ],
    files: { a: 'text of a', b: 'text of b', c: 'text of c' },
    providerKind: 'local',
  });
  await agent.say('run', 'Read all');
  expect(await agent.ended('run')).toMatchObject({ state: 'completed' });
  const outputs = (await agent.history()).filter(
    ({ role }) => role === 'tool-output',
  ) as ToolOutputMessage[];
  // Three calls under two ids of the server must end up with three ids in the chat.
  expect(new Set(outputs.map(({ toolCallId }) => toolCallId)).size).toBe(3);
  // The last request carries the whole history, so each of the three texts has to be in it.
  const { messages } = agent.server.requests.at(-1)!;
  for (const letter of ['a', 'b', 'c']) {
    expect(JSON.stringify(messages)).toContain(`text of ${letter}`);
  }
});

// Each row holds a name for the test, the call as the model makes it, and a part of the message
// that it must get back. The input is a string in one row, because broken JSON can't be written as
// an object.
test.each([
  ['a tool that is turned off', { name: 'edit_file', input: {} }, 'edit_file is turned off'],
  ['a tool that there isn’t', { name: 'fly', input: {} }, 'Unknown tool: fly'],
  [
    'arguments that are no JSON',
    { name: 'read_file', input: '{"targetFile": ' },
    'Invalid arguments',
  ],
  ['arguments that don’t fit', { name: 'read_file', input: { path: 'a' } }, 'targetFile'],
  [
    'null in place of a text',
    { name: 'read_file', input: { targetFile: null } },
    'targetFile: missing',
  ],
  [
    'packages under another name, without which it would install others',
    { name: 'install_packages', input: { packages: ['three'] } },
    'packages: unknown field',
  ],
])('the model hears of %s, and no tool runs', async (_, call, told) => {
  // Counts what reaches the tools. It has to stay 0, since a refusal that comes after the tool ran
  // would be too late.
  let calls = 0;
  const agent = await openAgent({
    rules: [answers({ calls: [call] })],
    tools: {
      async invoke() {
        calls += 1;
        return { content: null, isError: false };
      },
    },
  });
  // edit_file exists but isn't in this list, which makes it "turned off", while "fly" is unknown
  // altogether.
  await agent.say('run', 'Go', { allowedTools: ['read_file', 'grep', 'install_packages'] });
  expect(await agent.ended('run')).toMatchObject({ state: 'completed' });
  // The second request is the first one that can answer the call. Its last message must be the
  // result, so the run goes on with the refusal instead of failing.
  expect(agent.server.requests[1]!.messages.at(-1)).toMatchObject({
    role: 'tool',
    text: expect.stringContaining(told),
  });
  expect(calls).toBe(0);
  // The model is offered just the allowed tools, in the order of the list.
  expect(agent.server.requests[0]!.tools.map(({ name }) => name)).toEqual([
    'read_file',
    'grep',
    'install_packages',
  ]);
});

// The model writes paths in several ways, and each is brought to one form relative to the project:
// "/a" becomes "a", "./lid//a" becomes "lid/a", and "/home/me/vice/b" loses the workspace root and
// becomes "b".
test('tools work on the paths that the chat tells', async () => {
  const given: unknown[] = [];
  const edit = { targetFile: './lid//a', oldString: '1', newString: '2' };
  const agent = await openAgent({
    rules: [
      answers({
        calls: [
          read('/a'),
          { name: 'edit_file', input: edit },
          read('/home/me/vice/b', 'as its commands tell it'),
          // Without its list of files, the tool would run all tests.
          { name: 'test_model', input: { 'files[0]': '/a.metrova.ts' } },
        ],
      }),
    ],
    workspaceRoot: '/home/me/vice',
    definitions: getProviderFacingToolInputSchemas({ testingEnabled: true }),
    tools: {
      async invoke({ input }) {
        given.push(input);
        return { content: { success: true }, isError: false };
      },
    },
  });
  await agent.say('run', 'Go');
  expect(await agent.ended('run')).toMatchObject({ state: 'completed' });
  // The key "files[0]" has become a real list, and the path in it has lost its slash like the
  // others.
  expect(given).toMatchObject([
    { targetFile: 'a' },
    { targetFile: 'lid/a' },
    { targetFile: 'b' },
    { files: ['a.metrova.ts'] },
  ]);
  // The chat must keep the mended inputs, not those that the model wrote. Otherwise the chat would
  // tell of other paths than the ones that the tools worked on.
  const told = (await agent.history()).filter(({ role }) => role === 'tool-input');
  expect(told.map(({ content }) => content)).toEqual(given);
});

// Reading early saves time, but a read behind an edit must wait for it. Of the three calls, the
// first may start at once, and the last has to see the "2" that the edit writes.
test('a call that only looks starts while the answer comes, unless a change stands before it', async () => {
  const files = { a: '1' };
  const tools = fileTools(files);
  const startedEarly: string[] = [];
  const edit = { targetFile: 'a', oldString: '1', newString: '2' };
  const agent = await openAgent({
    rules: [
      answers({
        calls: [read('a', 'early'), { name: 'edit_file', input: edit }, read('a', 'late')],
      }),
    ],
    tools: {
      async invoke(invocation) {
        // Looks at the answer as it is stored at the moment when the tool starts. While it is a
        // checkpoint, the answer hasn't come to its end, so the call counts as early.
        const answer = (await agent.history()).findLast(({ role }) => role === 'assistant')!;
        if (isCheckpoint(answer)) startedEarly.push(invocation.toolCallId);
        return tools.invoke(invocation);
      },
    },
  });
  await agent.say('run', 'Change a');
  expect(await agent.ended('run')).toMatchObject({ state: 'completed' });
  expect(startedEarly).toEqual(['early']);
  const results = agent.server.requests[1]!.messages.flatMap((message) =>
    message.role === 'tool' ? [JSON.parse(message.text).content] : [],
  );
  // The edit's result has no content field, hence undefined. A last read that began too soon would
  // give "1" here instead of "2".
  expect(results).toEqual(['1', undefined, '2']);
});

// The answer breaks off when the first call is whole and the second isn't. The first has run
// already, so its result is kept and not asked for again.
test('the result of a call that started early outlives an answer that broke off', async () => {
  const agent = await openAgent({
    rules: [
      answers({ calls: [read('a', 'early'), read('a', 'cut')], fault: { after: 5, type: 'cut' } }),
    ],
    files: { a: 'text of a' },
    clock: hurriedClock().clock,
  });
  await agent.say('run', 'Read a');
  expect(await agent.ended('run')).toMatchObject({ state: 'completed' }); // the agent goes on by itself
  const { messages } = agent.server.requests[1]!;
  // A list must match in length too, so this also proves that the call "cut" has left no trace in
  // the request.
  expect(messages).toMatchObject([
    { role: 'user' },
    { role: 'assistant', calls: [{ id: 'early' }] },
    { role: 'tool', callId: 'early', text: expect.stringContaining('text of a') },
  ]);
});

// One call starts while the answer comes and the other after it, and progress must reach the
// person from both.
test('people see how far a tool is, whether it began early or in its turn', async () => {
  const agent = await openAgent({
    rules: [
      answers({
        text: 'I test it.',
        calls: [read('a', 'early'), { name: 'test_model', input: {}, id: 'later' }],
      }),
    ],
    definitions: getProviderFacingToolInputSchemas({ testingEnabled: true }),
    tools: {
      async invoke({ onUpdate }) {
        // Reports progress before the result, so each call gives one update.
        onUpdate!({ content: { message: '1 of 2' }, isError: false });
        return { content: { success: true }, isError: false };
      },
    },
  });
  await agent.say('run', 'Test it');
  await agent.ended('run');
  const { id: messageId } = (await agent.history()).find(({ role }) => role === 'assistant')!;
  const output = { message: '1 of 2' };
  // The text of the answer stands at index 0, so the calls are at 1 and 2. Both updates name the
  // same message, by which they can be put in their place.
  expect(agent.live.filter(({ type }) => type === 'tool-output-update')).toMatchObject([
    { messageId, contentIndex: 1, toolCallId: 'early', output },
    { messageId, contentIndex: 2, toolCallId: 'later', output },
  ]);
});

// The inputs below fill optional fields with empty texts, zeros and false. Such fillers have to be
// gone or harmless when the tool gets its input.
test('a model of OpenAI needn’t fill in every field, and works if it does so all the same', async () => {
  const digests = { expectedDigest: '' };
  const calls = [
    { name: 'read_file', input: { targetFile: 'a', offset: 0, limit: 0 } },
    {
      name: 'edit_file',
      input: { targetFile: 'a', oldString: '1', newString: '2', replaceAll: false, ...digests },
    },
    {
      name: 'grep',
      input: { pattern: '2', path: '', glob: '', caseSensitive: true, contextLines: 0 },
    },
    {
      name: 'history',
      input: { action: 'log', branch: '', limit: 0, revision: '', path: '', from: '', to: '' },
    },
  ];
  const taken: string[] = [];
  const agent = await openAgent({
    rules: [answers({ calls })],
    providerKind: 'openai',
    tools: {
      async invoke({ toolName, input }) {
        // Counts a call only if the tool's own schema takes the input. A call that came through
        // with a filler that the schema refuses would be missing from the list.
        if (agentToolNamed(toolName)!.input.safeParse(input).success) taken.push(toolName);
        return { content: { success: true }, isError: false };
      },
    },
  });
  await agent.say('run', 'Change a');
  expect(await agent.ended('run')).toMatchObject({ state: 'completed' });
  // Both sides are sorted, as calls that only look may start before the edit and the order says
  // nothing here.
  expect(taken.toSorted()).toEqual(calls.map(({ name }) => name).toSorted());
  const { tools } = agent.server.requests[0]!.body;
  // The set shows that every tool says strict: false. One that left the field out would add
  // undefined and fail the test.
  expect(new Set(tools.map(({ strict }: { strict?: boolean }) => strict))).toEqual(
    new Set([false]),
  );
});

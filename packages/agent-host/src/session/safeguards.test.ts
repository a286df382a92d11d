/*
 * Lets scripted models repeat themselves and checks when the agent steps in and when it leaves
 * them alone. Most scripts count the answers already in the request to choose the next one, so the
 * chat itself tells them where they are. What the agent did is read from its rows of type
 * safeguard.recorded, from the state of the run and from the number of requests. The last test
 * calls the functions that read calls and results directly.
 */
import { randomUUID } from 'node:crypto';
import { eventually } from '@zorlen/core/testing';
import type { Answer, Rule } from '@zorlen/model-server';
import { expect, test } from 'vitest';
import { openAgent } from './fixtures/open-agent.ts';
import { emptyResult, extractTargetFile, verification } from './safeguard-signals.ts';

/** Makes the same calls again and again. */
const circling =
  (...calls: readonly { readonly name: string; readonly input: object }[]): Rule =>
  ({ messages }): Answer => {
    // With two calls, 0 answers give the first, 1 the second and 2 the first again, so the circle
    // is two calls long.
    const answers = messages.filter(({ role }) => role === 'assistant').length;
    return { calls: [calls[answers % calls.length]!] };
  };

test('an agent that runs in circles is told so, then stopped', async () => {
  const agent = await openAgent({
    rules: [
      circling(
        { name: 'grep', input: { pattern: 'x' } },
        { name: 'read_file', input: { targetFile: 'a' } },
      ),
    ],
    files: { a: 'text' },
  });
  await agent.say('run', 'Find x');
  expect(await agent.ended('run')).toMatchObject({
    state: 'failed',
    detail: { code: 'AGENT_CIRCLING', message: expect.stringContaining('(grep)') },
  });
  const safeguards = agent.rows().filter((row) => row.type === 'safeguard.recorded');
  const nudges = safeguards.filter(({ action }) => action === 'nudge');
  expect(safeguards.at(-1)).toMatchObject({ action: 'terminate' });
  expect(agent.server.requests.length).toBeLessThan(16);
  // The model has read each of them.
  const texts = agent.server.requests.at(-1)!.messages.map(({ text }) => text);
  // Messages pile up from request to request, so the last one holds the nudges that came before
  // it.
  for (const { reason } of nudges) expect(texts.join('\n')).toContain(reason);
});

test.each([
  ['edit_file', { targetFile: 'a', oldString: 'b' }, 'newString'],
  ['shell', { reason: 'To widen it.' }, 'command'],
])('calls whose results change, and calls after %s, are no circles', async (name, input, field) => {
  // Grows with each call of get_parameters, so that call stays the same while its result does not.
  let seconds = 0;
  const agent = await openAgent({
    rules: [
      ({ messages }) => {
        const answers = messages.filter(({ role }) => role === 'assistant').length;
        if (answers === 30) return { text: 'Done.' };
        // The number differs from round to round, so no two changes are alike. The build between
        // them is the same call with the same result ten times over, and passes because a change
        // came before it.
        const change = { name, input: { ...input, [field]: `sed -i s/b/${answers}/ a` } };
        const build = { name: 'evaluate_model', input: { targetFile: 'a' } };
        const wait = { name: 'get_parameters', input: { targetFile: 'a' } };
        return { calls: [[change, build, wait][answers % 3]!] };
      },
    ],
    tools: {
      invoke: async ({ toolName }) => {
        const content = toolName === 'get_parameters' ? { seconds: (seconds += 1) } : { ok: true };
        return { content, isError: false };
      },
    },
  });
  await agent.say('run', 'Work');
  expect(await agent.ended('run')).toMatchObject({ state: 'completed' });
  expect(agent.rows().some(({ type }) => type === 'safeguard.recorded')).toBe(false);
});

test('an agent that looks at one file in ever new ways is told so, then stopped', async () => {
  const answersOf = ({ messages }: Parameters<Rule>[0]) =>
    messages.filter(({ role }) => role === 'assistant').length;
  const looksOn: Rule = (request) => {
    // The offset is new in every read, and the tool returns a random text, so neither calls nor
    // results repeat. The file is the one thing that stays the same.
    const input = { targetFile: 'a', offset: answersOf(request) };
    return { calls: [{ name: 'read_file', input }] };
  };
  const edit = { name: 'edit_file', input: { targetFile: 'a', oldString: 'b', newString: 'b' } };
  const agent = await openAgent({
    rules: [(request) => (answersOf(request) === 30 ? { calls: [edit] } : undefined), looksOn],
    tools: { invoke: async () => ({ content: { text: randomUUID() }, isError: false }) },
  });
  await agent.say('run', 'Look');
  expect(await agent.ended('run')).toMatchObject({
    state: 'failed',
    detail: { code: 'AGENT_CIRCLING', message: expect.stringContaining('80 answers') },
  });
  const safeguards = agent.rows().filter((row) => row.type === 'safeguard.recorded');
  expect(safeguards.map(({ action }) => action)).toEqual(['nudge', 'terminate']);
  // 30 reads and the edit make 31 answers. The count starts again behind the edit and reaches its
  // limit 80 answers later, which gives 111 requests.
  expect(agent.server.requests).toHaveLength(31 + 80); // a change of the file counts anew
});

test.each([
  ['waits for a machine', 'get_machine', { machineId: 'm' }],
  ['works with commands', 'shell', { command: 'python widen.py', reason: 'To widen it.' }],
])('nobody is stopped who %s', async (_, name, input) => {
  // Counts the calls that the tool has run. It ends the script after 100, more than the 80 answers
  // that one file is allowed above, and makes each result a new one.
  let looks = 0;
  const agent = await openAgent({
    rules: [() => (looks < 100 ? { calls: [{ name, input }] } : { text: 'Done.' })],
    tools: { invoke: async () => ({ content: { seconds: (looks += 1) }, isError: false }) },
  });
  await agent.say('run', 'Work until it is done');
  expect(await agent.ended('run')).toMatchObject({ state: 'completed' });
  expect(agent.rows().some(({ type }) => type === 'safeguard.recorded')).toBe(false);
});

test('of a model that writes its calls as text the person is told, and another one goes on', async () => {
  const call = { name: 'create_file', input: { targetFile: 'a.scad', content: 'cube(5);' } };
  let canUseTools = false;
  const agent = await openAgent({
    rules: [
      ({ messages }) => {
        if (!canUseTools) return { text: JSON.stringify(call) };
        return messages.at(-1)!.role === 'tool' ? { text: 'Done.' } : { calls: [call] };
      },
    ],
  });
  await agent.say('run', 'Make a cube');
  expect(await agent.ended('run')).toMatchObject({
    state: 'failed',
    detail: { message: expect.stringMatching(/such as create_file as text.*Choose a model/) },
  });
  // The first answer with a call as text gets a second try. The same again ends the run.
  expect(agent.server.requests).toHaveLength(2);

  canUseTools = true;
  await agent.send('resume', { runId: 'run' });
  // The run has already ended once, as failed, so its state is asked for until the resumed part
  // has completed.
  await eventually(async () => expect((await agent.ended('run')).state).toBe('completed'));
  // The resumed run adds two: the real call and the closing text.
  expect(agent.server.requests).toHaveLength(4);
});

test.each([
  { name: 'edit_file', reminders: 12, state: 'completed' },
  { name: 'read_file', reminders: 5, state: 'failed' }, // it would go on for hours, and cost money
])('a model that makes every second call has $state by $name', async ({ name, ...expected }) => {
  const input = { targetFile: 'a', oldString: 'b', newString: 'c' };
  const written = { text: `<function=${name}>${JSON.stringify(input)}</function>` };
  const agent = await openAgent({
    rules: [
      ({ messages }) => {
        const answers = messages.filter(({ role }) => role === 'assistant').length;
        if (answers === 24) return { text: 'Done.' };
        // Even counts write the call as text and odd ones make it, so 24 answers hold 12 of each
        // kind.
        return answers % 2 === 0 ? written : { calls: [{ name, input }] };
      },
    ],
    tools: { invoke: async () => ({ content: { text: randomUUID() }, isError: false }) },
  });
  await agent.say('run', 'Work');
  const { state } = await agent.ended('run');
  // Rows without a message are not counted. With edit_file each of the 12 written calls brings a
  // reminder and the work still reaches its end; with read_file the run fails with 5 on record.
  const reminders = agent.rows().filter((row) => row.type === 'safeguard.recorded' && row.message);
  expect({ state, reminders: reminders.length }).toEqual(expected);
});

test('a file that is read again unchanged is told by its first read', async () => {
  const read = (input: object): Answer => ({ calls: [{ name: 'read_file', input }] });
  const answers = [
    read({ targetFile: 'a' }),
    read({ targetFile: 'a', offset: 1 }),
    read({ targetFile: 'a', offset: 2 }),
    { text: 'Done.' },
  ];
  const agent = await openAgent({ rules: [() => answers.shift()], files: { a: 'text' } });
  await agent.say('run', 'Read a');
  await agent.ended('run');
  const results = agent.server.requests.at(-1)!.messages.filter(({ role }) => role === 'tool');
  const [first, second, third] = results as { readonly callId: string; readonly text: string }[];
  // The first and third reads carry the text in full. The second points to the first by its call
  // id instead of repeating it.
  expect([first!.text, third!.text]).toEqual(Array(2).fill('{"success":true,"content":"text"}'));
  expect(second!.text).toContain(`[File unchanged from what your call ${first!.callId} returned`);
});

test('calls and results are read with care', () => {
  // The path is the first field that is set but no string, so the search goes on with the list of
  // files. A null, as in the next line, counts as not set.
  expect(extractTargetFile({ path: 3, files: ['a.scad'] })).toBe('a.scad');
  expect(extractTargetFile({ path: null, file: 'b.scad' })).toBe('b.scad');
  expect(emptyResult('grep', { totalMatches: 0 })).toBe(true);
  // No match so far is no empty result while files are still to be searched.
  expect(emptyResult('grep', { totalMatches: 0, pendingFiles: ['a'] })).toBe(false);
  const outcomeOf = (value: object) =>
    verification({ toolName: 'test_model', args: {}, value, isError: false })?.outcome;
  // Equal counts are not enough without a list of failures; the empty list in the next line
  // settles it.
  expect(outcomeOf({ passed: 3, total: 3 })).toBeUndefined();
  expect(outcomeOf({ passed: 3, total: 3, failures: [] })).toBe('passed');
  // Failures are looked at before success, so one of them outweighs a success that is claimed.
  expect(outcomeOf({ success: true, failures: ['x'] })).toBe('failed');
});

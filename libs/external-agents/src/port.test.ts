/*
 * Runs turns of outside agents in a chat and checks what its messages, its files and the process
 * table show afterwards. A test opens a chat, starts turns under run ids such as r1, waits for
 * them to end and reads what was said. The words of a message, such as crash or flood, and
 * variables of the environment choose what the played agent does. Turns of one chat follow one
 * another, because a chat refuses a second turn while one is live. The last test uses the real
 * adapter for Claude, with a small script in place of Claude itself.
 */
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { answerAsk } from '@zorlen/chat/questions';
import { readProcessTable } from '@zorlen/contained-processes';
import { eventually } from '@zorlen/core/testing';
import { expect, onTestFinished, test } from 'vitest';
import { resolveAcpAdapters } from './agents/adapters.ts';
import { openChat, playedAgent } from './fixtures/open-chat.ts';

test('an agent changes a file once the person has agreed, and its steps stand in the chat', async () => {
  const chat = await openChat();
  expect(await chat.start('r1', 'Make it thicker')).toMatchObject({ status: 'applied' });
  const asked = await chat.asked('r1');
  expect(asked.payload).toMatchObject({
    kind: 'approval',
    agentId: 'codex',
    prompt: expect.stringContaining('Allow Edit plate.jscad.js'),
    context: { options: [{ optionId: 'always' }, { optionId: 'yes' }, { optionId: 'no' }] },
  });
  // The answer must name the interrupt as well as the run, and `optionId` has to be one of those
  // offered above.
  const { interruptId } = asked;
  const decision = { runId: 'r1', interruptId, outcome: 'approved', optionId: 'yes' };
  await eventually(async () => {
    const answer = await chat.send('resolve-interrupt', decision);
    expect(answer).toMatchObject({ status: 'applied' }); // the host may still be writing the question
  });
  expect(await chat.ended('r1')).toMatchObject({ state: 'completed', stopReason: 'end_turn' });
  // Read from the disk, so the edit has really been made and not just told in the chat.
  expect(await readFile(join(chat.root, 'plate.jscad.js'), 'utf8')).toContain('thickness = 10');
  const messages = await chat.messages();
  expect(messages.map(({ role }) => role)).toEqual([
    'user',
    'assistant', // the session
    'assistant',
    'tool-input',
    'tool-output',
    'assistant',
  ]);
  // Index 4 is the `tool-output` in the list of roles above.
  expect(messages[4]).toMatchObject({
    content: { revision: { path: 'plate.jscad.js' }, diffStats: { linesAdded: 1 } },
  });
  expect(await chat.said()).toBe('I make it thicker. \nIt is thicker now.');
});

test('the next turn goes on in the same process, with other settings', async () => {
  const plates = { name: 'plates', description: 'How to write plates.' };
  // The cast lets a skill pass with just the two fields that matter here.
  const chat = await openChat({ skillsIn: async () => [plates as never] });
  await chat.start('r1', 'Hello');
  await chat.ended('r1');
  const snapshot = { openFile: 'plate.jscad.js' };
  const configuration = { mode: 'free' };
  await chat.start('r2', 'Again', { model: 'large', configuration, snapshot });
  await chat.ended('r2');
  // Each of the two turns says one line, so the lines can be taken apart by turn.
  const [first, second] = (await chat.said()).split('\n');
  // The number after "of" tells one process from another. Finding the same number in the second
  // line shows that the process was kept.
  const process = /of (\d+)/.exec(first!)![1];
  const told = 'qiv://agent-guidance, qiv://skills';
  expect(first).toBe(`Turn 1 of ${process} with small in ask: Hello, ${told}`);
  // The guidance isn't told again, because instructions go only with the prompt that opens a
  // session. The snapshot is new, as only the second turn brings one.
  expect(second).toBe(
    `Turn 2 of ${process} with large in free: Again, qiv://skills, qiv://snapshot`,
  );
});

/**
 * The environment given to the port replaces that of this process, so the latter is copied in.
 * Otherwise the agent would start without things such as its search path.
 */
const played = (variable: string) => ({ environment: { ...process.env, [variable]: '1' } });

test('Grok plans first when the person wants it, and only then', async () => {
  // The port finds an agent by its id, so the played one has to bear the id that the turns ask
  // for.
  const agents = () => [{ ...playedAgent, id: 'grok' }];
  const chat = await openChat({ ...played('PLAYED_GROK'), agents });
  // Both turns run in one chat, with planning wanted first. The second would still say "in plan"
  // if the mode of the first stuck to the session.
  for (const [run, isWanted] of Object.entries({ r1: true, r2: false })) {
    const configuration = { 'qiv.grok.planning': isWanted };
    await chat.start(run, 'Hello', { agentId: 'grok', configuration });
    await chat.ended(run);
  }
  const [first, second] = (await chat.said()).split('\n');
  expect(first).toContain('in plan: Hello');
  expect(second).toContain('in default: Hello');
});

test.each(['grok', 'claude'])(
  'goes on in a new session once a chat is too long: %s',
  async (id) => {
    const agents = () => [{ ...playedAgent, id }];
    const chat = await openChat({ ...played(`PLAYED_${id.toUpperCase()}`), agents });
    await chat.start('r1', 'Hello', { agentId: id });
    await chat.ended('r1');
    // This failure makes the port give up the recorded session, so the next turn can't go back to
    // the chat that is too long.
    await chat.start('r2', 'this is too long', { agentId: id });
    expect(await chat.ended('r2')).toMatchObject({
      detail: { message: expect.stringContaining('too long') },
    });
    await chat.start('r3', 'Again', { agentId: id });
    expect(await chat.ended('r3')).toMatchObject({ state: 'completed' });
    // The failed turn leaves no line of its own, so the second line belongs to r3.
    const [first, last] = (await chat.said()).split('\n');
    const session = /of (\d+)/.exec(first!)![1]!;
    // Counting starts again at 1, and the handoff tells the new session what was said before. The
    // guidance comes again too, as this prompt opens a session.
    expect(last).toMatch(/^Turn 1 of .*: Again, qiv:\/\/chat-handoff, qiv:\/\/agent-guidance$/);
    expect(last).not.toContain(session);
  },
);

test('a usage limit is forgotten once a turn ends well without it', async () => {
  const chat = await openChat();
  // Searches the messages as text and takes the last limit noted, since earlier ones stay in the
  // chat. The pattern takes `null` or an object without inner braces.
  const known = async () =>
    [...JSON.stringify(await chat.messages()).matchAll(/"limit":(null|\{[^}]*\})/g)].at(-1)?.[1];
  await chat.start('r1', 'until the limit');
  await chat.ended('r1');
  expect(await known()).toBe('{"resetsAt":1900000000}');
  await chat.start('r2', 'Again');
  await chat.ended('r2');
  // This is the word found in the text: a limit was noted as `null`. Had none been noted, the
  // result would be `undefined` and the test would fail.
  expect(await known()).toBe('null');
});

test('what an agent tells wrongly is left out, and its turn goes on', async () => {
  const chat = await openChat();
  await chat.start('r1', 'nonsense');
  expect(await chat.ended('r1')).toMatchObject({ state: 'completed' });
  // The agent's usual line still arrives, so the turn wasn't merely ended quietly.
  expect(await chat.said()).toMatch(/^Turn 1 of .*nonsense/);
});

test('an agent that is stopped, crashes or was signed out ends its turn, and the next one works', async () => {
  const chat = await openChat();
  await chat.start('r1', 'wait for me');
  // Waits until the agent is at work, so that the cancel meets a running turn and not one that is
  // still opening.
  await eventually(async () => expect(await chat.said()).toContain('Waiting.'));
  expect(await chat.send('cancel', { runId: 'r1' })).toMatchObject({ status: 'applied' });
  expect(await chat.ended('r1')).toMatchObject({ state: 'cancelled' });

  // A crash takes the session with it, so the turns after this one also show that the chat can
  // open a new one.
  await chat.start('r2', 'crash');
  const crashed = await chat.ended('r2');
  expect(crashed).toMatchObject({
    state: 'failed',
    detail: {
      code: 'EXTERNAL_AGENT_FAILED',
      message: 'Played stopped unexpectedly: its program has ended (out of ideas)',
    },
  });
  await chat.start('r3', 'throw');
  expect(await chat.ended('r3')).toMatchObject({
    detail: { message: expect.stringContaining('has ended (TypeError: out of luck)') },
  });
  await chat.start('r4', 'Hello');
  expect(await chat.ended('r4')).toMatchObject({ state: 'completed' });
  // The texts of the turns stand in their order, and r4 is "Turn 1" again because it runs in a new
  // process.
  expect(await chat.said()).toMatch(/Waiting\.\nOh\nTurn 1 of/);

  // Needs a chat of its own, since the environment is fixed when the port is made.
  const signedOut = await openChat(played('PLAYED_SIGNED_OUT'));
  await signedOut.start('r1', 'Hello');
  expect(await signedOut.ended('r1')).toMatchObject({
    state: 'failed',
    detail: {
      code: 'EXTERNAL_AGENT_LOGIN_REQUIRED',
      details: { login: { kind: 'external-agent-login', authMethods: [{ id: 'key' }] } },
    },
  });
});

test('a turn whose agent dies while the person is asked ends, and nothing is asked any more', async () => {
  const chat = await openChat();
  await chat.start('r1', 'Make it thicker');
  const { interruptId } = await chat.asked('r1');
  // The id of the session, as the chat records it, carries the number of the agent's process:
  // "session-123" gives 123.
  const [, pid] = /"session-(\d+)"/.exec(JSON.stringify(await chat.rows()))!;
  // A program can't catch this signal, so the agent has no chance to withdraw its question or to
  // end the turn itself.
  process.kill(Number(pid), 'SIGKILL');
  expect(await chat.ended('r1')).toMatchObject({ state: 'failed' });
  // The last record counts. Were it not `resolved`, the person would still see a question that
  // nobody waits to have answered.
  const rows = (await chat.rows()).filter((row) => row.type === 'interrupt.recorded');
  expect(rows.at(-1)).toMatchObject({ interruptId, phase: 'resolved' });
});

test('after a restart the agent resumes its session, or is told what it has missed', async () => {
  const chat = await openChat();
  await chat.start('r1', 'The first words');
  await chat.ended('r1');
  // Ends the session as a restart would, while the chat and its record stay.
  await chat.port.closeChat('chat');
  await chat.start('r2', 'Again');
  await chat.ended('r2');
  // The end of the pattern matters: nothing follows the message, so neither a handoff nor guidance
  // was told to the resumed session.
  expect((await chat.said()).split('\n').at(-1)).toMatch(/small in ask: Again$/);

  // The same steps with an agent that can't restore its session. It must get the handoff, and the
  // chat says that the restoring failed.
  const forgetful = await openChat(played('PLAYED_FORGETFUL'));
  await forgetful.start('r1', 'The first words');
  await forgetful.ended('r1');
  await forgetful.port.closeChat('chat');
  await forgetful.start('r2', 'Again');
  await forgetful.ended('r2');
  const said = await forgetful.said();
  expect(said).toContain('codex could not restore this chat');
  expect(said).toMatch(/Again, qiv:\/\/chat-handoff, qiv:\/\/agent-guidance$/);
});

test('an agent that takes up a turn without knowing it is told that a part may be done', async () => {
  const chat = await openChat(played('PLAYED_FORGETFUL'));
  await chat.start('r1', 'crash');
  await chat.ended('r1');
  // Takes up the same run again and not a new one. The agent doesn't know the session, so it gets
  // the message anew, with a warning before it, and not just the request to go on.
  expect(await chat.send('resume', { runId: 'r1' })).toMatchObject({ status: 'applied' });
  await eventually(async () => expect(await chat.said()).toContain('may be done in part already'));
});

test('takes thousands of updates, and answers what the agent asks of the person', async () => {
  const chat = await openChat();
  await chat.start('r1', 'flood');
  await chat.ended('r1');
  const words = (await chat.said()).split(' ');
  // The words are the numbers from 0 to 9999, so a lost, doubled or misplaced update would show.
  expect(words.slice(0, 10_000)).toEqual(Array.from({ length: 10_000 }, (_, word) => `${word}`));
  // Ten thousand updates must be gathered into few records, or the chat's log would grow with
  // every word.
  expect((await chat.rows()).length).toBeLessThan(50);

  await chat.start('r2', 'question');
  const record = join(chat.root, '.qiv/chats/chat/questions.yaml');
  // Until the question is written, either the file is missing or the pattern finds nothing. Both
  // throw, and `eventually` tries again.
  const id = await eventually(async () => /- id: (\S+)/.exec(await readFile(record, 'utf8'))![1]!);
  const answers = { questions: { colour: { choice: 'blue' } } };
  await answerAsk(chat.questions, { chatId: 'chat', askId: id, answers });
  await chat.ended('r2');
  expect(await chat.said()).toContain('You said {"action":"accept","content":{"colour":"blue"}}.');
});

test('ends an agent with all that it has started', async () => {
  const chat = await openChat();
  await chat.start('r1', 'leave something running');
  await chat.ended('r1');
  const pid = Number(/Started (\d+)/.exec(await chat.said())![1]);
  // A process that has ended stays in the table as a zombie until its parent collects it, so
  // zombies count as gone.
  const isRunning = async () =>
    (await readProcessTable()).some((row) => row.pid === pid && !row.zombie);
  // The turn is over and the process still runs, which shows that closing the port is what ends it
  // below.
  expect(await isRunning()).toBe(true);
  await chat.port.close();
  expect(await isRunning()).toBe(false);
});

// The second entry becomes part of the message and makes the turn go wrong; the third is the state
// it should end in.
test.each([
  ['is stopped', 'wait', 'cancelled'],
  ['fails', 'say something too long', 'failed'],
])('what Codex has left running ends with a turn that %s', async (_, then, state) => {
  const chat = await openChat();
  await chat.start('r1', `leave something running, and ${then}`);
  // The full stop in the pattern matters while the text still arrives: without it, "Started 12"
  // could be taken for the beginning of "Started 1234."
  const pid = await eventually(async () => Number(/Started (\d+)\./.exec(await chat.said())![1]));
  if (state === 'cancelled') {
    await eventually(async () => expect(await chat.said()).toContain('Waiting.'));
    await chat.send('cancel', { runId: 'r1' });
  }
  expect(await chat.ended('r1')).toMatchObject({ state });
  // Looked up once and without waiting, since the process must be gone by the time the turn is
  // told to have ended.
  expect((await readProcessTable()).some((row) => row.pid === pid && !row.zombie)).toBe(false);
  await chat.start('r2', 'Hello');
  expect(await chat.ended('r2')).toMatchObject({ state: 'completed' });
});

test('Claude gets the token for the tools, but not where others on the computer read it', async () => {
  const home = await mkdtemp(join(tmpdir(), 'qiv-claude-'));
  // Tries again because a program may still be writing to the folder when the test ends.
  onTestFinished(() => rm(home, { recursive: true, force: true, maxRetries: 5 }));
  const program = join(home, 'claude.mjs');
  const told = join(home, 'told.json');
  // The adapter is the real one. Of Claude, it takes no more than this to see how it is started.
  const script = `#!/usr/bin/env node
import { renameSync, writeFileSync } from 'node:fs';
const { argv, env } = process;
const draft = ${JSON.stringify(told)} + process.pid;
writeFileSync(draft, JSON.stringify({ argv, env }));
renameSync(draft, ${JSON.stringify(told)});
`;
  // The script is started as a program, so it needs the right to be executed.
  await writeFile(program, script, { mode: 0o700 });
  const environment = { PATH: process.env['PATH'], HOME: home, CLAUDE_CONFIG_DIR: home };
  const { agents } = resolveAcpAdapters({
    environment,
    resolveFrom: join(import.meta.dirname, '../adapters/package.json'),
  });
  // Everything else is kept as the adapter was resolved, so the arguments and the environment are
  // put together as for the real program.
  const claude = { ...agents.find(({ id }) => id === 'claude')!, executablePath: program };
  const token = 'a-token-of-one-session';
  const chat = await openChat({
    agents: () => [claude],
    environment,
    mcp: {
      url: 'http://127.0.0.1:1/mcp',
      // Expires in 1e9 milliseconds, about eleven and a half days, well beyond the two hours that
      // a session needs to be lent again.
      mint: async () => ({ token, expiresAt: new Date(Date.now() + 1e9).toISOString() }),
      activate: () => async () => undefined,
    },
  });
  await chat.start('r1', 'Hello', { agentId: 'claude' });
  // The outcome isn't checked, because the script ends without answering. What it wrote down is
  // all that counts here.
  await chat.ended('r1');
  const { argv, env } = JSON.parse(await readFile(told, 'utf8')) as {
    readonly argv: readonly string[];
    readonly env: Readonly<Record<string, string>>;
  };
  // Other users of a computer can often read the arguments of a process in the process table, so
  // the token must not stand there.
  expect(argv.join(' ')).not.toContain(token);
  const servers = argv[argv.indexOf('--mcp-config') + 1]!;
  // Claude itself puts the values of variables in their places.
  const seen = servers.replaceAll(/\$\{(\w+)\}/g, (_, name: string) => env[name]!);
  expect(JSON.parse(seen)).toMatchObject({
    mcpServers: { qiv: { headers: { Authorization: `Bearer ${token}` } } },
  });
});

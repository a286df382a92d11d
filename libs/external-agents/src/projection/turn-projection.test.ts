/*
 * Runs whole turns through the projection and checks the chat that comes out, the questions put to
 * the person and the edits that were noted. Each test opens a turn with in-memory collectors,
 * feeds it updates as an agent would send them, and waits for flush or approve before it looks.
 * Updates return before their rows are written, so that wait is needed. Messages are read by
 * folding the written rows, which is how a row rewritten under the same id shows up as one
 * message.
 */
import type { SessionUpdate } from '@agentclientprotocol/sdk';
import { HistoryFold, type ChatLogRow, type RowBody } from '@zorlen/agent-host/contract';
import { agentTools, fileChangesOf } from '@zorlen/chat/contract';
import type { ToldEdit } from '@zorlen/types';
import { expect, test } from 'vitest';
import type { Dialect } from '../dialects/dialect.ts';
import { openDialect } from '../dialects/open-dialect.ts';
import { createTurnProjection } from './turn-projection.ts';

/**
 * Opens a turn in the folder /project with Qiv's server known as "qiv". The default dialect is
 * empty, so no metadata key is set and commands are not left running.
 */
function openTurn(dialect: Dialect = {}) {
  const bodies: RowBody[] = [];
  const asked: unknown[] = [];
  const noted: ToldEdit[] = [];
  let ids = 0;
  const projection = createTurnProjection(
    {
      append: async (more) => void bodies.push(...more),
      // Approves whatever it is asked, so a test that wants to know whether the person was asked
      // must look at the asked list.
      async approve({ payload }) {
        asked.push(payload);
        return { interruptId: 'i', outcome: 'approved' };
      },
      signal: new AbortController().signal,
      noteChanges: (_paths, edits) => void noted.push(...edits),
    },
    {
      agentId: 'x',
      dialect,
      qivMcpServerName: 'qiv',
      // Counts up, so ids differ within a turn and are the same on each run.
      createId: () => `${(ids += 1)}`,
      cwd: '/project',
      publishSessionState: async () => undefined,
    },
  );
  return {
    projection,
    bodies,
    asked,
    noted,
    say: (text: string, sessionUpdate: 'agent_message_chunk' | 'agent_thought_chunk') =>
      projection.update({ sessionUpdate, content: { type: 'text', text } }),
    /** What the chat shows in the end. */
    messages: () => {
      // A fresh fold for each reading, so messages can be read repeatedly while rows are still
      // being added.
      const fold = new HistoryFold();
      for (const body of bodies) fold.apply(body as ChatLogRow);
      return fold.messages;
    },
  };
}

test('keeps text, thoughts, calls and activity in their order, and ends what still runs', async () => {
  const { projection, say, messages } = openTurn();
  say('Hm.', 'agent_thought_chunk');
  say('I ', 'agent_message_chunk');
  say('look.', 'agent_message_chunk');
  const call = { toolCallId: 't', title: 'Read' };
  projection.update({ sessionUpdate: 'tool_call', ...call } as SessionUpdate);
  say('', 'agent_thought_chunk'); // some services send empty thoughts
  say('Done.', 'agent_message_chunk');
  const [shown, ended] = [{ activity: 'Retrying' }, {}];
  projection.activity({ shown, ended, model: 'large' });
  // The result comes after the text and the activity, so its row stands behind them and not beside
  // its input.
  projection.update({ sessionUpdate: 'tool_call_update', toolCallId: 't', status: 'completed' });
  projection.report({ usage: { inputTokens: 3, outputTokens: 4, totalTokens: 7 }, model: 'small' });
  await projection.flush();

  expect(messages().map(({ role, content }) => [role, content])).toEqual([
    ['assistant', [{ type: 'thinking', thinking: 'Hm.' }]],
    ['assistant', [{ type: 'text', text: 'I look.' }]],
    ['tool-input', { title: 'Read' }],
    ['assistant', [{ type: 'text', text: 'Done.' }]],
    ['assistant', [{ type: 'acp-activity', agentId: 'x' }]],
    ['tool-output', ''],
    ['assistant', []], // no text was left to carry the totals
  ]);
  // The model told with the activity wins over the "small" one of the report.
  expect(messages().at(-1)!.metadata).toMatchObject({
    model: 'large',
    usage: { input: 3, output: 4, totalTokens: 7 },
  });
});

test('has the last text carry the totals, and writes nothing where nothing was told', async () => {
  const { projection, say, bodies } = openTurn();
  await projection.flush();
  expect(bodies).toEqual([]);

  const next = openTurn();
  next.say('Done.', 'agent_message_chunk');
  next.projection.report({ model: 'small' });
  await next.projection.flush();
  // The first turn is already flushed, so it ignores this text and its rows stay empty.
  say('Too late.', 'agent_message_chunk');
  await projection.flush();
  expect(bodies).toEqual([]);
  expect(next.messages()).toMatchObject([
    { content: [{ type: 'text', text: 'Done.' }], metadata: { model: 'small' } },
  ]);
});

test('names Qiv’s own tools when it asks about them, whatever the agent calls them', async () => {
  const { projection, asked } = openTurn(openDialect({ id: 'claude', displayName: 'Claude' }));
  const title = 'mcp__qiv__export_model';
  const rawInput = { targetFile: 'plate.ts', to: 'stl' };
  const call = { toolCallId: 't', title, rawInput };
  const _meta = { claudeCode: { toolName: title } };
  projection.update({ sessionUpdate: 'tool_call', ...call, _meta } as SessionUpdate);
  await projection.approve({ prompt: '', payload: { toolCall: call, options: [] } });
  // Without a toolCallId the open call can't be found, so the request passes through as it came,
  // although its title names the same tool.
  await projection.approve({ prompt: '', payload: { toolCall: { title }, options: [] } });
  expect(asked).toMatchObject([{ ownTool: 'export_model', input: rawInput }, { options: [] }]);
  // Needed besides the match above, because toMatchObject accepts extra properties.
  expect(asked[1]).not.toHaveProperty('ownTool');
});

test('asks about all of Qiv’s own tools but those that only read the project’s models', async () => {
  const { projection, asked } = openTurn(openDialect({ id: 'claude', displayName: 'Claude' }));
  const names = agentTools.flatMap((tool) => (tool.isForOutsideAgents ? tool.name : []));
  const allowed: string[] = [];
  for (const name of names) {
    const call = { toolCallId: name, title: `mcp__qiv__${name}`, rawInput: {} };
    const _meta = { claudeCode: { toolName: call.title } };
    projection.update({ sessionUpdate: 'tool_call', ...call, _meta } as SessionUpdate);
    // The outcome is 'approved' either way. A tool that needs no yes is recognised by the list of
    // questions not having grown.
    const before = asked.length;
    const payload = { toolCall: call, options: [] };
    expect((await projection.approve({ prompt: '', payload })).outcome).toBe('approved');
    if (asked.length === before) allowed.push(name);
  }
  // An exact list, so a tool that stops or starts needing the person's yes makes this fail.
  expect(allowed.toSorted()).toEqual([
    'ask_questions',
    'evaluate_model',
    'get_parameters',
    'history',
    'screenshot',
    'test_model',
  ]);
  // Shows that this tool was among those tried. As it is missing from the list above, the person
  // was asked about it.
  expect(names).toContain('capture_machine_still');
});

test('names the files of an edit in its row, and above each change that it asks for', async () => {
  const { projection, asked, messages } = openTurn();
  const content = ['/project/plate.ts', '/home/me/notes.txt'].map((path) => {
    return { type: 'diff', path, oldText: 'a', newText: 'b' };
  });
  const call = { toolCallId: 't', title: 'Editing files', kind: 'edit', content };
  projection.update({ sessionUpdate: 'tool_call', ...call } as SessionUpdate);
  // The request carries just the id and title, so the content in the question must come from the
  // open call.
  const { toolCallId, title } = call;
  await projection.approve({ prompt: '', payload: { toolCall: { toolCallId, title } } });
  // No flush is needed here: approve has waited for the rows queued before it.
  expect(messages()).toMatchObject([
    { call: { title: 'Editing files: plate.ts, /home/me/notes.txt' } },
  ]);
  expect(asked).toMatchObject([
    { toolCall: { content: [{ path: 'plate.ts' }, { path: '/home/me/notes.txt' }] } },
  ]);
});

// Covers a file inside the folder, one outside, the folder itself, and a command, whose path stays
// whole although it lies inside.
test.each([
  ['read', "Read file '/project/parts/plate.ts'", "Read file 'parts/plate.ts'"],
  ['read', "Read file '/home/me/notes.txt'", "Read file '/home/me/notes.txt'"],
  ['read', "List files in '/project'", "List files in '/project'"],
  ['execute', "sed 's/4/5/' '/project/plate.ts'", "sed 's/4/5/' '/project/plate.ts'"],
])('names a file as the project does, but not in a command: %s %s', async (kind, title, shown) => {
  const { projection, messages } = openTurn();
  // Takes the last quoted part of the title. The sed title splits into "sed ", "s/4/5/", " ",
  // "/project/plate.ts" and "", of which the second from the end is the path.
  const locations = [{ path: title.split("'").at(-2) }];
  const call = { toolCallId: 't', kind, title, locations };
  projection.update({ sessionUpdate: 'tool_call', ...call } as SessionUpdate);
  await projection.flush();
  expect(messages()).toMatchObject([{ call: { title: shown } }]);
});

test('shows all that an edit of several files has changed', async () => {
  const { projection, messages } = openTurn();
  const content = [
    { type: 'diff', path: '/project/front.ts', oldText: 'knob = 8;\n', newText: 'knob = 9;\n' },
    { type: 'diff', path: '/project/labels.json', oldText: null, newText: '["POWER"]\n' },
  ];
  const call = { toolCallId: 't', title: 'Editing files', kind: 'edit', content };
  // A first update that is already completed writes input and result at once, so the result is the
  // second message.
  projection.update({ sessionUpdate: 'tool_call', ...call, status: 'completed' } as SessionUpdate);
  await projection.flush();
  expect(fileChangesOf(messages()[1]?.content)).toMatchObject([
    { path: 'front.ts', lines: { before: 'knob = 8;\n', after: 'knob = 9;\n' } },
    { path: 'labels.json', lines: { before: '', after: '["POWER"]\n' } },
  ]);
});

test('notes the files of the folder that an edit has changed, unless it failed', async () => {
  const { projection, noted } = openTurn();
  // Sends the diffs first and the status alone afterwards, so the paths are noted only if the
  // merge of updates keeps the earlier content.
  const edit = (toolCallId: string, status: 'completed' | 'failed', paths: readonly string[]) => {
    const content = paths.map((path) => ({ type: 'diff', path, oldText: 'a', newText: 'b' }));
    projection.update({ sessionUpdate: 'tool_call', toolCallId, content } as never);
    projection.update({ sessionUpdate: 'tool_call_update', toolCallId, status });
  };
  edit('1', 'failed', ['/project/other.ts']);
  edit('2', 'completed', [
    '/project/parts/plate.ts',
    '/project/lid.ts',
    './box.ts',
    '/project',
    '/home/me/a.txt',
  ]);
  await projection.flush();
  const told = { before: 'a', after: 'b' };
  // Of the five paths, "./box.ts" is resolved to box.ts, while the folder itself and the file
  // outside it are dropped. The exact comparison also shows that the failed edit left nothing.
  const paths = ['parts/plate.ts', 'lid.ts', 'box.ts'];
  expect(noted).toEqual(paths.map((path) => ({ path, ...told })));
});

test('tells of a command that goes on after the turn, unless the turn was stopped', async () => {
  const call = { toolCallId: 't', title: 'npm start', kind: 'execute', status: 'in_progress' };
  for (const isStopped of [false, true]) {
    const { projection, messages } = openTurn(openDialect({ id: 'codex', displayName: 'Codex' }));
    projection.update({ sessionUpdate: 'tool_call', ...call } as SessionUpdate);
    // Has to come before flush, which drops the open calls and with them the chance to tell of the
    // command.
    projection.ended({ isStopped });
    await projection.flush();
    const [input, output] = messages();
    expect(input).toMatchObject({
      call: { title: expect.stringMatching(isStopped ? /^npm start$/ : /^npm start \(still ran/) },
    });
    expect(output === undefined).toBe(isStopped); // without a result, the chat says "interrupted"
  }
});

test('tells why a turn failed once, and keeps what was said before', async () => {
  const { projection, say, messages } = openTurn();
  say('I look.', 'agent_message_chunk');
  projection.update({
    sessionUpdate: 'tool_call',
    toolCallId: 't',
    title: 'Read',
  } as SessionUpdate);
  // Differs from the failure message in its capital, full stop and line break, and is still taken
  // back as the same text.
  say('prompt is too long\n', 'agent_message_chunk');
  projection.ended({ failure: { message: 'Prompt is too long.' } });
  await projection.flush();
  const texts = messages().flatMap(({ role, content }) => (role === 'assistant' ? content : []));
  expect(texts).toEqual([{ type: 'text', text: 'I look.' }]);
});

// The chat with the real Codex, whose model is played. It is too large to be installed for every run of the tests: try
// it when the adapter is renewed, as the README tells.

import { mkdir, mkdtemp, readFile, realpath, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { answerAsk } from '@zorlen/chat/questions';
import { readProcessTable } from '@zorlen/contained-processes';
import { eventually } from '@zorlen/core/testing';
import { describe, expect, onTestFinished, test } from 'vitest';
import { startModelServer, type Answer, type ModelRequest } from '../../model-server/src/index.ts';
import { resolveAcpAdapters } from './agents/adapters.ts';
import { openChat } from './fixtures/open-chat.ts';

/**
 * The path of the Codex program. Without it the suite is skipped, which is why `openCodex` may
 * take it as given.
 */
const program = process.env['QIV_CODEX'];

/** An answer of one item, in the provider's words: Codex has calls that are no JSON. */
function answerOf(item: object): Answer {
  const done = { id: 'item', status: 'completed', ...item };
  const usage = { input_tokens: 1, output_tokens: 1, total_tokens: 2 };
  const events = [
    { type: 'response.created', response: { id: 'r' } },
    { type: 'response.output_item.added', output_index: 0, item: done },
    { type: 'response.output_item.done', output_index: 0, item: done },
    { type: 'response.completed', response: { id: 'r', output: [done], usage } },
  ];
  // Server-sent events: the blank line ends each of them, so Codex would not see an event without
  // it.
  const lines = events.map((event) => `event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`);
  return { stream: lines.join('') };
}

const say = (text: string) =>
  answerOf({ type: 'message', role: 'assistant', content: [{ type: 'output_text', text }] });

/**
 * Shared by all tests of the file, so that no two calls get the same id.
 */
let calls = 0;
const call = (namespace: string, name: string, input: object) =>
  answerOf({
    type: 'function_call',
    call_id: `call_${(calls += 1)}`,
    namespace,
    name,
    arguments: JSON.stringify(input),
  });

/** Codex runs a script that calls its tools. */
const runTool = (tool: string, input: unknown) =>
  answerOf({
    type: 'custom_tool_call',
    call_id: `call_${(calls += 1)}`,
    namespace: 'functions',
    name: 'exec',
    input: `text(await tools.${tool}(${JSON.stringify(input)}))`,
  });

/**
 * The newest item tells what the model has to react to: the person's message or the output of a
 * tool. The played models choose their answer by looking for words in it.
 */
const lastItemOf = ({ body }: ModelRequest) => JSON.stringify(body.input.at(-1));

/** A chat with the real Codex, in a home folder of its own. */
async function openCodex(model: (request: ModelRequest, home: string) => Answer) {
  // The folder for temporary files can lie behind a link, as on macOS. Resolving it first keeps
  // the paths in commands and expectations the same as the real ones.
  const home = await realpath(await mkdtemp(join(tmpdir(), 'qiv-codex-')));
  // Retries because a process that is just ending may still hold or write files in the folder.
  onTestFinished(() => rm(home, { recursive: true, force: true, maxRetries: 5 }));
  // Requests for a chat title are answered here, before the test's own model sees them. Otherwise
  // they would get an answer that was meant for the turn.
  const server = await startModelServer([
    (request) =>
      lastItemOf(request).includes('very short title')
        ? say('{"title":"A plate"}')
        : model(request, home),
  ]);
  onTestFinished(() => server.close());
  await mkdir(join(home, '.codex'));
  // Leads Codex to the played server. `env_key` names the variable from which it takes its key,
  // and the environment below sets it.
  const settings = `model = "gpt-6.3-astra"
model_provider = "played"
[model_providers.played]
name = "Played"
base_url = "${server.url}/v1"
wire_api = "responses"
env_key = "PLAYED_KEY"
`;
  await writeFile(join(home, '.codex/config.toml'), settings);
  // Built anew rather than copied from the test's own process: just `PATH` is taken over, and
  // `HOME` leads Codex to the settings written above.
  const environment = { PATH: process.env['PATH'], HOME: home, PLAYED_KEY: 'invented' };
  const { agents } = resolveAcpAdapters({
    environment,
    resolveFrom: join(import.meta.dirname, '../adapters/package.json'),
  });
  const codex = { ...agents.find(({ id }) => id === 'codex')!, executablePath: program! };
  const chat = await openChat({
    agents: () => [codex],
    environment: { ...environment, CODEX_PATH: program },
  });
  return { ...chat, home, plate: () => readFile(join(chat.root, 'plate.jscad.js'), 'utf8') };
}

describe.skipIf(program === undefined)('the real Codex', () => {
  test('edits the project without a question, and names the file', async () => {
    const patch = `*** Begin Patch
*** Update File: plate.jscad.js
@@
-const thickness = 5;
+const thickness = 10;
*** End Patch`;
    // Two steps: the first request is answered with the patch, and the request that brings back
    // the tool's output ends the turn.
    const chat = await openCodex((request) =>
      lastItemOf(request).includes('_output') ? say('Done.') : runTool('apply_patch', patch),
    );
    await chat.start('r1', 'Make it thicker');
    expect(await chat.ended('r1')).toMatchObject({ state: 'completed' });
    expect(await chat.plate()).toContain('thickness = 10');
    expect(await chat.said()).toBe('Done.');
    const input = (await chat.messages()).find(({ role }) => role === 'tool-input');
    expect(input).toMatchObject({ call: { title: 'Editing files: plate.jscad.js' } });
  });

  test('asks before it works elsewhere, tells why, and is held to the answer', async () => {
    const reason = 'May I write a file in your home folder?';
    const chat = await openCodex((request, home) =>
      lastItemOf(request).includes('_output')
        ? say('Done.')
        : runTool('exec_command', {
            cmd: `touch ${home}/made`,
            sandbox_permissions: 'require_escalated',
            justification: reason,
          }),
    );
    const made = join(chat.home, 'made');
    // The refusal has to come first. Once the command is allowed the file exists, and the check
    // that it is missing while the question is open would fail in the next run.
    for (const [run, option] of [
      ['r1', 'cancel'],
      ['r2', 'allow_once'],
    ] as const) {
      await chat.start(run, 'Note it');
      const { interruptId, payload } = await chat.asked(run);
      expect(payload).toMatchObject({
        context: { explanation: reason, input: { command: `touch ${made}` } },
      });
      // Looked at before the answer is sent, to show that the command waits for it.
      await expect(readFile(made)).rejects.toThrow('ENOENT');
      const outcome = option === 'cancel' ? 'denied' : 'approved';
      // Sent again until the answer counts as applied, since another status fails the expectation
      // inside.
      await eventually(async () => {
        const decision = { runId: run, interruptId, outcome, optionId: option };
        const answer = await chat.send('resolve-interrupt', decision);
        expect(answer).toMatchObject({ status: 'applied' });
      });
      await chat.ended(run);
    }
    // `touch` makes an empty file, so reading an empty text proves that the allowed command has
    // run.
    expect(await readFile(made, 'utf8')).toBe('');
  });

  test('asks while it works, and hears the answer', async () => {
    const questions = [{ title: 'Which colour?', options: ['Red', 'Blue'] }];
    // The order of the conditions matters, from the narrowest to the widest: a tool's output that
    // says "accepted" would also match "_output". First the question is asked, then short sleeps
    // keep the turn alive, and the long one gives the person's answer time to arrive as a user
    // message.
    const chat = await openCodex((request) => {
      const last = lastItemOf(request);
      if (last.includes('Blue') && last.includes('"user"')) return say('Blue it is.');
      if (last.includes('accepted')) return call('clock', 'sleep', { duration_ms: 60_000 });
      if (last.includes('_output')) return call('clock', 'sleep', { duration_ms: 1 });
      return call('functions', 'request_user_input_async', { questions });
    });
    await chat.start('r1', 'Colour it');
    const record = join(chat.root, '.qiv/chats/chat/questions.yaml');
    // Tried again while the record is missing or holds no id yet: reading then rejects, or the
    // failed match throws at the index.
    const askId = await eventually(
      async () => /- id: (\S+)/.exec(await readFile(record, 'utf8'))![1]!,
    );
    const answers = { questions: { question_0: { choice: 'Blue' } } };
    await answerAsk(chat.questions, { chatId: 'chat', askId, answers });
    expect(await chat.ended('r1')).toMatchObject({ state: 'completed' });
    expect(await chat.said()).toContain('Blue it is.');
  });

  test('changes nothing any more once it is stopped, and takes up the next message', async () => {
    // `begun` shows that the command has started. The semicolons let the shell go on to `echo`
    // even if just the `sleep` is killed, so a shell that was left alive would show in the plate.
    const cmd = 'touch begun; sleep 1000; echo "// by codex" >> plate.jscad.js';
    const chat = await openCodex((request) =>
      lastItemOf(request).includes('Again') ? say('Hello.') : runTool('exec_command', { cmd }),
    );
    await chat.start('r1', 'Work');
    // Without this wait the turn could be cancelled before there is a command to stop.
    await eventually(() => readFile(join(chat.root, 'begun')));
    const table = await readProcessTable();
    // Gathers the descendants of this process in one pass, so a child is found when its parent
    // stands before it in the table. The test process itself is taken out again afterwards.
    const own = new Set([process.pid]);
    for (const { pid, ppid } of table) if (own.has(ppid)) own.add(pid);
    own.delete(process.pid);
    expect(own.size).toBeGreaterThan(1); // the adapter, Codex and its command
    await chat.send('cancel', { runId: 'r1' });
    expect(await chat.ended('r1')).toMatchObject({ state: 'cancelled' });
    // A zombie has ended and merely waits for its parent to collect it, so it doesn't count as
    // left over.
    const left = (await readProcessTable()).filter(({ pid, zombie }) => own.has(pid) && !zombie);
    expect(left).toEqual([]);
    await chat.start('r2', 'Again');
    expect(await chat.ended('r2')).toMatchObject({ state: 'completed' });
    expect(await chat.plate()).not.toContain('by codex');
  });

  test('tells of a command that goes on when it is done', async () => {
    // The command outlasts the turn by far, while the call hands back its output after a short
    // wait. The turn can therefore end with the command still running.
    const server = { cmd: 'sleep 1000', yield_time_ms: 250 };
    const chat = await openCodex((request) =>
      request.body.input.some(({ type }: { type: string }) => type.endsWith('_output'))
        ? say('It serves.')
        : runTool('exec_command', server),
    );
    await chat.start('r1', 'Serve it');
    expect(await chat.ended('r1')).toMatchObject({ state: 'completed' });
    const input = (await chat.messages()).find(({ role }) => role === 'tool-input');
    expect(input).toMatchObject({ call: { title: expect.stringContaining('(still ran') } });
  });

  test('tells once that the usage limit is reached', async () => {
    const error = { type: 'usage_limit_reached', message: 'The usage limit has been reached' };
    // Each request that isn't for a title gets this error, so a new attempt by Codex fares no
    // better.
    const chat = await openCodex(() => ({ status: 429, body: { error } }));
    await chat.start('r1', 'Hello');
    expect(await chat.ended('r1')).toMatchObject({
      state: 'failed',
      detail: {
        code: 'EXTERNAL_AGENT_LIMIT_REACHED',
        message: expect.stringContaining('hit your usage limit'),
      },
    });
    // The failure stands in the outcome of the turn and must not appear a second time as words of
    // the agent.
    expect(await chat.said()).toBe('');
  });
});

/*
 * Runs the shell tool end to end, with a scripted model server in place of a real model and a
 * channel client in place of the page. `openChat` builds a host around a fresh data folder and
 * returns helpers that all speak of one chat and one run. A test starts the run, polls the chat's
 * log until the run pauses on a question, answers it and resumes. It then compares the log, the
 * project folder and the recorded shell calls. Runs and commands finish in their own time, so
 * states are awaited with `eventually`.
 */
import { mkdtemp, readdir, readFile, realpath, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import {
  currentRunOf,
  emptyChatLedger,
  foldReadAnswer,
  type ChatLogRow,
} from '@zorlen/agent-host/contract';
import { canRun, eventually } from '@zorlen/core/testing';
import { resultOf, startModelServer, type Rule } from '@zorlen/model-server';
import { createChannelClient, wrapMessagePort } from '@zorlen/rpc';
import { expect, onTestFinished, test } from 'vitest';
import { agentProtocol } from '../agent-channel.ts';
import { openProjectAgent } from '../agent/open-project-agent.ts';
import { ownAgent } from '../agent/own-agent.ts';
import { openHost } from '../fixtures/open-host.ts';
import type { HostServices } from '../parts.ts';
import { createPermissionStore } from '../tools/permissions/permission-store.ts';
import { openShell } from './open-shell.ts';

/**
 * Resolved from this module's own URL, so the tests don't depend on the folder they are started
 * in.
 */
const supervisor = fileURLToPath(
  new URL('../../../../src/utility/shell-supervisor.ts', import.meta.url),
);

/** A model that runs one command, and again until it is told what came of it. */
function running(command: string, access: object = {}): Rule {
  // The message count makes the reason differ from one request to the next: a request with 3
  // messages says "for the 3th time". The tests match only how the reason begins.
  return (request) => {
    const result = resultOf(request, 'shell');
    if (result !== undefined) return { text: 'Done.' };
    const reason = `To see what happens, for the ${request.messages.length}th time.`;
    return { calls: [{ name: 'shell', input: { command, reason, ...access } }] };
  };
}

/**
 * Each cleanup is registered as soon as its resource exists, so a failure further down still
 * closes the server and removes the folder.
 */
async function openChat(...rules: readonly Rule[]) {
  const server = await startModelServer(rules);
  onTestFinished(server.close);
  // The temporary folder can itself be a symbolic link, as on macOS. Resolving it gives paths one
  // spelling, so that comparisons of them hold.
  const dataFolder = await realpath(await mkdtemp(join(tmpdir(), 'qiv-shell-data-')));
  onTestFinished(() => rm(dataFolder, { recursive: true, force: true }));
  const permissions = createPermissionStore(join(dataFolder, 'permissions'));
  // The services exist only inside the `parts` callback, so this is filled there and read later by
  // `decided`.
  let decisionsOf: HostServices['decisionsOf'];
  const { project, host, connect } = await openHost({
    parts: (services) => {
      ({ decisionsOf } = services);
      const shell = openShell({ services, dataFolder, supervisor, permissions });
      return {
        openAgentHost: (project) =>
          openProjectAgent(project, { qiv: ownAgent({ project, services, release: '1', shell }) }),
      };
    },
  });
  // There is no newline at the end, so whatever a command prints after `cat plate.scad` follows on
  // the same line.
  await writeFile(join(project, 'plate.scad'), 'cube(1);');
  const gateway = { gateway: server.url, funding: 'unfunded' } as const;
  host.receive({ type: 'agent-host-configuration', ...gateway }, []);
  const { farEnd } = connect('agentHost', { workspaceRoot: project, projectId: 'p' });
  const page = createChannelClient({
    port: wrapMessagePort(farEnd),
    protocolSchemas: agentProtocol,
  });
  // Each call gets a fresh command id. The payload is spread last and could replace the chat or
  // run id. Because of the cast, the compiler doesn't check that a payload fits its type.
  const send = (type: 'start' | 'resume' | 'cancel' | 'resolve-interrupt', payload: object) =>
    page.call(type, {
      commandId: crypto.randomUUID(),
      payload: { chatId: 'chat', runId: 'r', ...payload },
    } as never);
  // Reads from cursor 0 and folds into an empty ledger, so each call rebuilds the state from the
  // log and nothing is carried over between polls.
  const read = async () => {
    const answer = await page.call('read', { chatId: 'chat', cursor: 0, limit: 1000 });
    const folded = foldReadAnswer(emptyChatLedger, answer);
    if (folded.kind !== 'folded') throw new Error('The chat cannot be read.');
    const rows = 'events' in answer ? (answer.events as readonly ChatLogRow[]) : [];
    return { run: currentRunOf(folded.ledger), rows };
  };
  const start = () =>
    send('start', {
      message: { id: 'm', role: 'user', content: 'Run it.' },
      trigger: 'submit',
      configuration: { model: { modelId: 'm', providerKind: 'anthropic', contextWindow: 100_000 } },
    });
  // Keeps the order of the log, so `at(-1)` is the output of the latest call.
  const outputs = async () =>
    (await read()).rows.flatMap((row) =>
      row.type === 'message.appended' && row.message.role === 'tool-output'
        ? [row.message.content as Record<string, unknown>]
        : [],
    );
  // One JSON object stands on each line. Without the trim, the newline at the end would leave an
  // empty last line, which `JSON.parse` rejects.
  const recorded = async () => {
    const text = await readFile(join(dataFolder, 'permissions/shell-calls.jsonl'), 'utf8');
    return text
      .trim()
      .split('\n')
      .map((line) => JSON.parse(line) as object);
  };
  /** Waits for the agent's question, and returns its id. */
  const asked = (question: RegExp) =>
    eventually(async () => {
      const { run } = await read();
      expect(run).toMatchObject({ lifecycle: 'paused' });
      // Takes the first pending question. The defaults leave `prompt` undefined when there is
      // none, so the match below fails and the wait goes on.
      const [[interruptId, { prompt } = {}] = []] = run!.pendingInterrupts;
      expect(prompt).toMatch(question);
      return interruptId;
    });
  // Answering doesn't set the run going again by itself, so a `resume` follows. `option` can widen
  // the answer, as `allow-in-chat` does below.
  const allow = async (interruptId: string | undefined, option: object = {}) => {
    await send('resolve-interrupt', { interruptId, outcome: 'approved', ...option });
    await send('resume', {});
  };
  const decided = async (kind: string) => [...(await decisionsOf(project).list(kind)).keys()];
  const chat = { read, start, send, outputs, recorded, asked, allow };
  return { project, dataFolder, permissions, decided, ...chat };
}

test('a command runs once the person has agreed, and its output comes back', async (context) => {
  context.skip(!canRun('bwrap', 'socat', 'rg'));
  // The semicolons let each part run whatever became of the one before, and the exit code is that
  // of the last part, `git status`.
  const command = 'cat plate.scad; echo made > made.txt; touch AGENTS.md; git status';
  const chat = await openChat(running(command, { domains: ['example.com'] }));
  expect(await chat.start()).toMatchObject({ status: 'applied' });
  const question =
    /^Run Bash in the project folder:\ncat plate.*\nNetwork: example.com\nThe agent says: To see/;
  const interruptId = await chat.asked(question);
  // The question comes before the launch: while it is open, the command has left no trace.
  expect(await readdir(chat.project)).not.toContain('made.txt');

  await chat.allow(interruptId);
  await eventually(async () =>
    expect((await chat.read()).run).toMatchObject({ lifecycle: 'completed' }),
  );
  expect((await chat.outputs()).at(-1)).toMatchObject({
    status: 'completed',
    exitCode: 128, // the project has no repository
    output: expect.stringMatching(/^cube\(1\);fatal: not a git repository/),
    approval: { approvedBy: 'person', mode: 'ask' },
  });
  expect(await readFile(join(chat.project, 'made.txt'), 'utf8')).toBe('made\n');
  // The command created this file itself, and the host noted its name through `noteInstructions`.
  expect(await chat.decided('instructions-of-commands')).toEqual(['AGENTS.md']);
  expect(await chat.recorded()).toMatchObject([{ chatId: 'chat', status: 'completed' }]);
  // A `.json` file left here would make the next start of the host load the shell service to
  // recover it.
  expect(await readdir(join(chat.dataFolder, 'shell/executions'))).toEqual([]);
});

test('only a command that leaves the project asks, unless the chat was allowed as much', async (context) => {
  context.skip(!canRun('bwrap', 'socat', 'rg'));
  const host = { domains: ['example.com'] };
  // The two `date` calls run unasked. `echo 1` asks because of its domain, and the answer covers
  // `echo 2` as well. `echo 3` also wants to read a folder outside, which that answer doesn't
  // cover, so it asks again.
  const commands = [
    { command: 'date' },
    { command: 'date' },
    { command: 'echo 1', ...host },
    { command: 'echo 2', ...host },
    { command: 'echo 3', ...host, read: ['/var/tmp'] },
  ];
  // Picks the next command by counting completed results in the conversation: after two of them,
  // `commands[2]` is `echo 1`. This relies on each request carrying the earlier results.
  const next: Rule = ({ messages }) => {
    const done = messages.flatMap(({ text }) => text.match(/"status":"completed"/g) ?? []).length;
    const input = { ...commands[done], reason: 'To see.' };
    return done < commands.length ? { calls: [{ name: 'shell', input }] } : { text: 'Done.' };
  };
  const chat = await openChat(next);
  await chat.start();
  await chat.allow(await chat.asked(/echo 1/), { optionId: 'allow-in-chat' });
  await chat.asked(/echo 3\nRead: .*tmp\nNetwork: example.com/);
  const decision = { outcome: 'granted', approvedBy: 'person' };
  expect((await chat.recorded()).slice(0, 2)).toMatchObject([{ mode: 'ask' }, { mode: 'ask' }]);
  // The two decisions belong to `echo 1` and `echo 2`: a call covered by an earlier answer is
  // still recorded as granted by the person. `echo 3` is waiting and has no record yet.
  expect(
    (await chat.recorded()).flatMap((row) => ('decision' in row ? [row.decision] : [])),
  ).toEqual([decision, decision]);
});

test('a chat may run its commands unasked, and stopping the run stops them', async (context) => {
  context.skip(!canRun('bwrap', 'socat', 'rg'));
  // `up.txt` shows that the command has started, and the long sleep keeps it alive, so the cancel
  // meets a running command.
  const chat = await openChat(running('echo up > up.txt; sleep 1000'));
  await chat.permissions.setChatMode(chat.project, 'chat', 'bypass');
  await chat.start();
  await eventually(async () => expect(await readdir(chat.project)).toContain('up.txt'));
  await chat.send('cancel', {});
  await eventually(async () =>
    expect((await chat.read()).run).toMatchObject({ lifecycle: 'cancelled' }),
  );
  // The call is recorded after the shell has returned its output, which may be later than the run
  // shows as cancelled, so this needs a wait of its own.
  await eventually(async () => {
    expect(await chat.recorded()).toMatchObject([{ mode: 'bypass', status: 'stopped' }]);
  });
  expect(await readdir(join(chat.dataFolder, 'shell/executions'))).toEqual([]);
});

test('what other programs obey is written once the person has agreed, and by no command', async (context) => {
  context.skip(!canRun('bwrap', 'socat', 'rg'));
  const skill = '.agents/skills/knobs/SKILL.md';
  const write = { name: 'create_file', input: { targetFile: skill, content: 'Knobs are round.' } };
  // The first rule asks for the file until the conversation says it was created. It then returns
  // undefined, which leaves the request to the second rule.
  const chat = await openChat(
    ({ messages }) =>
      messages.some(({ text }) => text.includes('File created')) ? undefined : { calls: [write] },
    running(`echo Run this. > ${skill}; echo x > .mcp.json`),
  );
  await chat.permissions.setChatMode(chat.project, 'chat', 'bypass'); // it is about commands alone
  await chat.start();
  const interruptId = await chat.asked(/^Write .*SKILL.md\? Agents follow it in later chats\.$/);
  expect(await readdir(chat.project)).not.toContain('.agents');

  await chat.allow(interruptId);
  await eventually(async () =>
    expect((await chat.read()).run).toMatchObject({ lifecycle: 'completed' }),
  );
  // A command that fails is still `completed`. The 1 comes from the last redirection, which was
  // denied.
  expect((await chat.outputs()).at(-1)).toMatchObject({ status: 'completed', exitCode: 1 });
  expect(await readFile(join(chat.project, skill), 'utf8')).toBe('Knobs are round.');
  expect(await readdir(chat.project)).not.toContain('.mcp.json');
});

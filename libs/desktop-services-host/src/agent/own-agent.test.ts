/*
 * Runs the real agent against a model server on this machine, from the page's start to the files
 * in the project. openAgent opens the host and gives helpers that start a run and wait for its
 * end; both use one chat, so later runs see the earlier ones. Each test sends the host a
 * configuration first, because the agent takes the model's address and the way of payment from it.
 * The results are then checked in the files and in the requests the server received.
 */
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { foldReadAnswer, emptyChatLedger } from '@zorlen/agent-host/contract';
import { eventually } from '@zorlen/core/testing';
import { startModelServer, thickerPlate } from '@zorlen/model-server';
import { createChannelClient, wrapMessagePort } from '@zorlen/rpc';
import { expect, onTestFinished, test } from 'vitest';
import { agentProtocol } from '../agent-channel.ts';
import { openHost } from '../fixtures/open-host.ts';
import { openProjectAgent } from './open-project-agent.ts';
import { ownAgent } from './own-agent.ts';

/** A project whose agent works with a played model. */
async function openAgent() {
  const { project, host, connect } = await openHost({
    parts: (services) => ({
      openAgentHost: (opened) =>
        openProjectAgent(opened, { qiv: ownAgent({ project: opened, services, release: '1' }) }),
    }),
  });
  const { farEnd } = connect('agentHost', { workspaceRoot: project, projectId: 'p' });
  const page = createChannelClient({
    port: wrapMessagePort(farEnd),
    protocolSchemas: agentProtocol,
  });
  return {
    project,
    host,
    // The ids come from runId: for the run once, the command is "start once" and the message
    // "words of once". Different runs therefore never share a command.
    start: (runId: string, content: string, contextWindow = 100_000) =>
      page.call('start', {
        commandId: `start ${runId}`,
        payload: {
          chatId: 'chat',
          runId,
          message: { id: `words of ${runId}`, role: 'user', content },
          trigger: 'submit',
          configuration: { model: { modelId: 'm', providerKind: 'anthropic', contextWindow } },
        },
      }),
    // Reads the chat from its beginning at each try and folds the answer into an empty ledger, so
    // no state is carried between tries.
    ended: (runId: string) =>
      eventually(async () => {
        const answer = await page.call('read', { chatId: 'chat', cursor: 0, limit: 1000 });
        const folded = foldReadAnswer(emptyChatLedger, answer);
        const run = folded.kind === 'folded' ? folded.ledger.runs.get(runId) : undefined;
        // A run that isn't there yet or still works fails this expectation, and eventually tries
        // again. A failed run skips it and is returned at once, so the test shows the failure
        // instead of waiting for the time limit.
        if (run?.lifecycle !== 'failed') expect(run).toMatchObject({ lifecycle: 'completed' });
        return run;
      }),
  };
}

test('the agent changes a model of the project when a page asks for it', async () => {
  // The billing token is the same as the credential's value below; the charges are made with it.
  const server = await startModelServer([thickerPlate], { billing: { token: 'mine' } });
  onTestFinished(server.close);
  const { project, host, ended, ...agent } = await openAgent();
  const plate = join(project, 'plate.scad');
  // The lines end in \r\n so that the test also notices an edit that changes the line endings.
  await writeFile(plate, 'thickness = 5;\r\ncube([20, 30, thickness]);\r\n');
  host.receive({ type: 'agent-host-configuration', gateway: '' }, []);
  const start = (runId: string) => agent.start(runId, 'make the plate 5 mm thicker');
  // A start that can't be served is answered with a status and a message; the call itself doesn't
  // reject.
  expect(await start('too soon')).toMatchObject({
    status: 'refused',
    message: expect.stringContaining('No model can be asked'),
  });

  const credential = { type: 'token', value: 'mine', account: 'me' } as const;
  const gateway = { gateway: server.url, funding: 'funded', credential } as const;
  // The agent is already open at this point. It reads the configuration again when it needs a
  // transport, so the new one counts without opening the project again.
  host.receive({ type: 'agent-host-configuration', ...gateway }, []);
  // The second search must not find the first one, which stands in the chat's log.
  for (const [runId, thickness] of Object.entries({ once: 10, again: 15 })) {
    expect(await start(runId)).toMatchObject({ status: 'applied' });
    expect(await ended(runId)).toMatchObject({ lifecycle: 'completed' });
    // Each run adds 5 mm to what the file holds: 5 becomes 10 after once, and 10 becomes 15 after
    // again.
    expect(await readFile(plate, 'utf8')).toBe(
      `thickness = ${thickness};\r\ncube([20, 30, thickness]);\r\n`,
    );
  }
  const offered = server.requests.flatMap(({ tools }) => tools.map(({ name }) => name));
  expect(offered).toContain('edit_file');
  expect(offered).not.toContain('web_search'); // nobody is signed in where it is answered
  // As many charges as requests means that no two requests share a key, and none goes without a
  // charge.
  expect(server.charges.size).toBe(server.requests.length);
  expect([...server.charges.keys()][0]).toBe('once:1:0');
});

test('a model with little room reads long files in short pages', async () => {
  // The same size goes to the server and into the run's configuration, so both reckon with the
  // same room.
  const contextWindow = 32_000;
  const names = ['a', 'b', 'c', 'd'].map((name) => `${name}.scad`);
  const read = (targetFile: string) => ({ name: 'read_file', input: { targetFile } });
  // The model asks for all four files in one answer while the conversation has fewer than three
  // messages. Once the results are in it, the model ends the run with a text.
  const server = await startModelServer(
    [({ messages }) => (messages.length < 3 ? { calls: names.map(read) } : { text: 'Done.' })],
    { contextWindow },
  );
  onTestFinished(server.close);
  const { project, host, start, ended } = await openAgent();
  const line = 'translate([10, 20, 30]) cube([20, 30, 5]);\n';
  // The line has 43 characters, so each file has 86,000 and the four together 344,000, against a
  // context window of 32,000 tokens.
  for (const name of names) await writeFile(join(project, name), line.repeat(2000));
  // Unfunded calls need no credential: transportOf returns the plain transport before it looks for
  // one.
  const gateway = { gateway: server.url, funding: 'unfunded' } as const;
  host.receive({ type: 'agent-host-configuration', ...gateway }, []);
  expect(await start('run', 'Read all files', contextWindow)).toMatchObject({ status: 'applied' });
  expect(await ended('run')).toMatchObject({ lifecycle: 'completed' });
  // The last request carries the conversation so far, so the results of all four reads stand in
  // it.
  const results = server.requests.at(-1)!.messages.filter(({ role }) => role === 'tool');
  // The results come in the order of the calls. The message with an offset shows that each file
  // was cut and can be read further.
  expect(results.map(({ text }) => JSON.parse(text))).toEqual(
    names.map((path) =>
      expect.objectContaining({
        path,
        content: expect.stringContaining(line),
        message: expect.stringMatching(/^Go on with offset \d+\.$/),
      }),
    ),
  );
});

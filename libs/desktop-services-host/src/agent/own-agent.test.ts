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

test('the agent changes a model of the project when a page asks for it', async () => {
  const server = await startModelServer([thickerPlate], { billing: { token: 'mine' } });
  onTestFinished(server.close);
  const { project, host, connect } = await openHost({
    parts: (services) => ({
      openAgentHost: (opened) =>
        openProjectAgent(opened, { qiv: ownAgent({ project: opened, services, release: '1' }) }),
    }),
  });
  const plate = join(project, 'plate.scad');
  await writeFile(plate, 'thickness = 5;\r\ncube([20, 30, thickness]);\r\n');
  host.receive({ type: 'agent-host-configuration', gateway: '' }, []);
  const { farEnd } = connect('agentHost', { workspaceRoot: project, projectId: 'p' });
  const page = createChannelClient({
    port: wrapMessagePort(farEnd),
    protocolSchemas: agentProtocol,
  });
  const start = (runId: string) =>
    page.call('start', {
      commandId: `start ${runId}`,
      payload: {
        chatId: 'chat',
        runId,
        message: { id: `words of ${runId}`, role: 'user', content: 'make the plate 5 mm thicker' },
        trigger: 'submit',
        configuration: {
          model: { modelId: 'm', providerKind: 'anthropic', contextWindow: 100_000 },
        },
      },
    });
  expect(await start('too soon')).toMatchObject({
    status: 'refused',
    message: expect.stringContaining('No model can be asked'),
  });

  const credential = { type: 'token', value: 'mine', account: 'me' } as const;
  const gateway = { gateway: server.url, funding: 'funded', credential } as const;
  host.receive({ type: 'agent-host-configuration', ...gateway }, []);
  // The second search must not find the first one, which stands in the chat's log.
  for (const [runId, thickness] of Object.entries({ once: 10, again: 15 })) {
    expect(await start(runId)).toMatchObject({ status: 'applied' });
    await eventually(async () => {
      const answer = await page.call('read', { chatId: 'chat', cursor: 0, limit: 1000 });
      const folded = foldReadAnswer(emptyChatLedger, answer);
      const run = folded.kind === 'folded' ? folded.ledger.runs.get(runId) : undefined;
      expect(run).toMatchObject({ lifecycle: 'completed' });
    });
    expect(await readFile(plate, 'utf8')).toBe(
      `thickness = ${thickness};\r\ncube([20, 30, thickness]);\r\n`,
    );
  }
  const offered = server.requests.flatMap(({ tools }) => tools.map(({ name }) => name));
  expect(offered).toContain('edit_file');
  expect(offered).not.toContain('web_search'); // nobody is signed in where it is answered
  expect(server.charges.size).toBe(server.requests.length);
  expect([...server.charges.keys()][0]).toBe('once:1:0');
});

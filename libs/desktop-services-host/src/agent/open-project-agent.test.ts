import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { createPlayedEngine } from '@zorlen/agent-host/testing';
import { eventually } from '@zorlen/core/testing';
import { createChannelClient, wrapMessagePort } from '@zorlen/rpc';
import { expect, test } from 'vitest';
import { agentProtocol } from '../agent-channel.ts';
import { openHost } from '../fixtures/open-host.ts';
import { openProjectAgent } from './open-project-agent.ts';

test('a page starts a run in its project, and a project that closes ends it', async () => {
  const engine = createPlayedEngine();
  const { project, host, connect, configure } = await openHost({
    parts: () => ({ openAgentHost: (opened) => openProjectAgent(opened, { qiv: engine }) }),
  });
  configure();
  const { farEnd } = connect('agentHost', { workspaceRoot: project, projectId: 'p' });
  const page = createChannelClient({
    port: wrapMessagePort(farEnd),
    protocolSchemas: agentProtocol,
  });
  const configuration = { model: { modelId: 'm', providerKind: 'anthropic' } };
  const message = { id: 'm1', role: 'user', content: 'Make the plate thicker.' } as const;
  const run = { chatId: 'c1', runId: 'r1' };
  const answer = await page.call('start', {
    commandId: 's1',
    payload: { ...run, message, trigger: 'submit', configuration },
  });
  expect(answer).toMatchObject({ status: 'applied', effect: 'durable' });
  await eventually(() => expect(engine.turns).toHaveLength(1));
  await page.call('request', { entry: 'plate.ts' }); // parameters are served beside the chats

  await host.dispose();
  const log = await readFile(join(project, '.qiv/chats/c1/events.jsonl'), 'utf8');
  expect(log.trim().split('\n').at(-1)).toContain('HOST_CLOSED');
});

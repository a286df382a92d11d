/*
 * Drives a project's chats from the page's side of a message port, with a played engine in place
 * of a model. The shared openPage sends a start and returns once the engine holds the turn, so a
 * test can speak as the agent through turn and listen as the page through page. The tests cover
 * how a run ends with its host, live and stored events, and a project without revisions.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { LiveEvent } from '@zorlen/agent-host/contract';
import { createPlayedEngine } from '@zorlen/agent-host/testing';
import { eventually } from '@zorlen/core/testing';
import { createChannelClient, wrapMessagePort } from '@zorlen/rpc';
import { expect, test } from 'vitest';
import { agentProtocol } from '../agent-channel.ts';
import { openHost } from '../fixtures/open-host.ts';
import { openProjectAgent } from './open-project-agent.ts';

async function openPage(engine = createPlayedEngine()) {
  const { project, host, connect, configure } = await openHost({
    parts: () => ({ openAgentHost: (opened) => openProjectAgent(opened, { qiv: engine }) }),
  });
  // AgentHosts holds a page back until it has a configuration, and closes the port if none comes
  // in time.
  configure();
  const { farEnd } = connect('agentHost', { workspaceRoot: project, projectId: 'p' });
  const port = wrapMessagePort(farEnd);
  const page = createChannelClient({ port, protocolSchemas: agentProtocol });
  const configuration = { model: { modelId: 'm', providerKind: 'anthropic' } };
  const message = { id: 'm1', role: 'user', content: 'Make the plate thicker.' } as const;
  const run = { chatId: 'c1', runId: 'r1' };
  const answer = await page.call('start', {
    commandId: 's1',
    payload: { ...run, message, trigger: 'submit', configuration },
  });
  expect(answer).toMatchObject({ status: 'applied', effect: 'durable' });
  // The answer to start may come before the engine has its turn. Until then expect.unreachable
  // throws, which makes eventually try again.
  const turn = await eventually(() => engine.turns[0] ?? expect.unreachable());
  return { project, host, page, run, turn };
}

test('a page starts a run in its project, and a project that closes ends it', async () => {
  const { project, host, page } = await openPage();
  await page.call('request', { entry: 'plate.ts' }); // parameters are served beside the chats

  await host.dispose();
  // Without trim, the line break at the end of the log would make the last element an empty
  // string.
  const log = await readFile(join(project, '.qiv/chats/c1/events.jsonl'), 'utf8');
  expect(log.trim().split('\n').at(-1)).toContain('HOST_CLOSED');
});

test('a page hears what the agent says, and reads it later', async () => {
  const { page, run, turn } = await openPage();
  const heard: LiveEvent[] = [];
  // This loop isn't awaited here, because it runs until the page closes and the events it waits
  // for are published further down.
  const listening = (async () => {
    for await (const event of page.listen('liveEvents', { chatId: 'c1' })) heard.push(event);
  })();
  const event = {
    type: 'text-delta',
    ...run,
    messageId: 'a',
    contentIndex: 0,
    delta: 'D',
  } as const;
  // An event published before the subscription stands may reach nobody, so each try publishes it
  // again. Several copies in heard do no harm, since one match is enough.
  await eventually(() => {
    turn.publishLive(event); // heard once the page listens
    expect(heard).toContainEqual(event);
  });
  // With cursor 0 and limit 1 only the first stored event comes back, which belongs to the run's
  // lifecycle and not to the text.
  expect(await page.call('read', { chatId: 'c1', cursor: 0, limit: 1 })).toMatchObject({
    events: [{ type: 'run.lifecycle', storageDurability: 'exclusive-append' }],
  });
  page.close();
  // Closing the page makes the pending loop reject, so the rejection is caught here as the
  // expected end.
  await expect(listening).rejects.toThrow('closed');
});

test('a page of a project without a history is told so, and hears no news of it', async () => {
  const { page } = await openPage();
  await expect(page.call('revision', { request: { type: 'save' } })).rejects.toMatchObject({
    code: 'REVISIONS_UNAVAILABLE',
  });
  // The stream has to end by itself without a single frame: a frame fails the test, and a stream
  // left open would run into the time limit.
  for await (const frame of page.listen('revisions', undefined)) expect.unreachable(String(frame));
});

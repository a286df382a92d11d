import { existsSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { isEqual } from '@zorlen/core';
import { agentProtocol } from '@zorlen/desktop-services-host/agent-channel';
import type { Utility } from '@zorlen/desktop-shell';
import { createChannelClient, wrapMessagePortMain } from '@zorlen/rpc';
import { expect, test } from 'vitest';
import { openProjectHosts } from './fixtures/project-hosts.ts';

const canCount = existsSync('/proc/self/fd');
const openAtStart = canCount && (await openFiles(process.pid));

const { project, shell, hosts, connect, close } = openProjectHosts({
  'size.js': 'module.exports = [1, 2, 3];',
  'box.js': `
    const { cuboid } = require('@jscad/modeling').primitives;
    const size = require('./size.js');
    module.exports = { main: () => cuboid({ size }) };`,
});

const PATIENCE_MILLISECONDS = 120_000; // on a busy machine

const kernelHosts: Utility[] = [];
let servicesHost: Utility;
const { forkUtility } = shell;
shell.forkUtility = (entry, options) => {
  const utility = forkUtility(entry, options);
  if (options.serviceName === 'qiv-runtime-host') kernelHosts.push(utility);
  else servicesHost = utility;
  return utility;
};

/** Has a kernel host of its own build the project's model, and ends the host in some way. */
async function buildBox(end: 'crash' | 'leave' | 'release'): Promise<void> {
  const waiting = kernelHosts.at(-1); // it is taken, and another one starts to wait
  const { client, port, closed, dispose } = connect();
  const document = client.open({ source: { path: 'box.js' } });
  expect(await document.evaluation()).toMatchObject({ evaluation: { success: true } });
  if (end === 'crash') waiting!.kill();
  else if (end === 'leave') port.close();
  else dispose();
  await closed;
  await client.terminate();
}

/** How many descriptors each of the processes holds. */
async function openFiles(...pids: number[]): Promise<number[]> {
  return Promise.all(pids.map(async (pid) => (await readdir(`/proc/${pid}/fd`)).length));
}

/** Those of the processes that live as long as the application. */
const longLived = () => openFiles(process.pid, servicesHost.pid);

async function openFilesAtRest(): Promise<number[]> {
  for (let before = await longLived(); ;) {
    await wait(500);
    const now = await longLived();
    if (isEqual(now, before)) return now;
    before = now;
  }
}

test.runIf(canCount)(
  'kernel hosts work in a project and leave nothing open, however they end',
  async () => {
    await buildBox('release');
    const before = await openFilesAtRest();
    for (const end of ['crash', 'leave', 'release'] as const) {
      await buildBox(end);
      expect(() => connect({ projectRoot: dirname(project) })).toThrow(/untrusted/);
    }
    await expect.poll(longLived).toEqual(before);
  },
);

test('a kernel host ends with the services host, as after a cancelled quit, and the next one has its files', async () => {
  const { client, closed } = connect();
  await client.open({ source: { path: 'box.js' } }).evaluation();
  await hosts.services.askStreaming(PATIENCE_MILLISECONDS, 'attempt');
  expect(await hosts.services.quiesce(PATIENCE_MILLISECONDS, 'attempt')).toEqual({
    status: 'quiesced',
  });
  await hosts.services.recover('attempt', PATIENCE_MILLISECONDS);
  expect(await closed).toMatchObject({ released: false });
  await buildBox('release');
});

test('the services host gets a kernel host for a project that a page opened, and comes to rest', async () => {
  const context = { workspaceRoot: project, projectId: 'one', computeMode: 'memory' };
  const client = createChannelClient({
    port: wrapMessagePortMain(hosts.services.connect('agentHost', context)),
    protocolSchemas: agentProtocol,
  });
  const events = client.listen('events', undefined);
  const startedBefore = kernelHosts.length;
  await client.call('request', { entry: 'box.js' });
  for await (const { event } of events) if (event.type === 'loaded') break;
  expect(kernelHosts.length).toBe(startedBefore + 1);
  expect(await hosts.services.quiesce(PATIENCE_MILLISECONDS)).toEqual({ status: 'quiesced' });
});

test('the end of the application leaves nothing open', async () => {
  await hosts.end();
  await close();
  if (canCount) await expect.poll(() => openFiles(process.pid)).toEqual(openAtStart);
});

import { existsSync } from 'node:fs';
import { mkdir, mkdtemp, readdir, realpath, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { isEqual } from '@zorlen/core';
import { agentProtocol } from '@zorlen/desktop-services-host/agent-channel';
import { openShell } from '@zorlen/desktop-shell';
import type { Utility } from '@zorlen/desktop-shell';
import { createDiagnosticsLog } from '@zorlen/diagnostics-log';
import { createChannelClient, wrapMessagePortMain } from '@zorlen/rpc';
import { createRuntimeClient, utilityMainTransport } from '@zorlen/runtime/client';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { createProjectRootRegistry } from '../admission/roots.ts';
import { startHosts } from './start-hosts.ts';
import type { Hosts } from './start-hosts.ts';

const folder = await realpath(await mkdtemp(join(tmpdir(), 'qiv-hosts-')));
const userData = join(folder, 'data');
const project = join(folder, 'project');
const shell = openShell({ dataFolder: userData, headless: true });
const canCount = existsSync('/proc/self/fd');
let hosts: Hosts;
let openAtStart: number[];

beforeAll(async () => {
  await mkdir(project);
  await writeFile(join(project, 'size.js'), 'module.exports = [1, 2, 3];');
  await writeFile(
    join(project, 'box.js'),
    `const { cuboid } = require('@jscad/modeling').primitives;
    const size = require('./size.js');
    module.exports = { main: () => cuboid({ size }) };`,
  );
  const registry = createProjectRootRegistry();
  registry.admit(project);
  const app = {
    settings: { userData, headless: true },
    log: createDiagnosticsLog({ directory: join(userData, 'logs'), producer: 'main' }),
    shell,
    report: () => {},
  };
  openAtStart = canCount ? await openFiles(process.pid) : [];
  hosts = startHosts(app, { registry, homeRoot: project });
  hosts.services.post({ type: 'trusted-roots', roots: registry.roots() });
  hosts.services.post({ type: 'agent-host-configuration', gateway: '' });
});
afterAll(async () => {
  await shell.close();
  await rm(folder, { recursive: true, maxRetries: 5 });
});

const kernelHosts: Utility[] = [];
let servicesHost: Utility;
const { forkUtility } = shell;
shell.forkUtility = (entry, options) => {
  const utility = forkUtility(entry, options);
  if (options.serviceName === 'qiv-runtime-host') kernelHosts.push(utility);
  else servicesHost = utility;
  return utility;
};

type End = 'crash' | 'leave' | 'release';

/** Has a kernel host of its own build the project's model, and ends the host in some way. */
async function buildBox(end: End): Promise<void> {
  const { port, closed, dispose } = hosts.runtime.connect({
    purpose: 'main-process-client',
    context: { projectRoot: project, computeMode: 'durable' },
  });
  const transport = utilityMainTransport({ port, release: dispose });
  const client = createRuntimeClient({ transport });
  const document = client.open({ source: { path: 'box.js' } });
  expect(await document.evaluation()).toMatchObject({ evaluation: { success: true } });
  if (end === 'crash') kernelHosts.at(-1)!.kill();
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
    for (const end of ['crash', 'leave', 'release'] satisfies End[]) {
      await buildBox(end);
      const refused = { projectRoot: folder, computeMode: 'durable' };
      expect(() =>
        hosts.runtime.connect({ purpose: 'main-process-client', context: refused }),
      ).toThrow(/untrusted/);
    }
    await expect.poll(longLived).toEqual(before);
  },
  60_000,
);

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
  expect(await hosts.services.quiesce(10_000)).toEqual({ status: 'quiesced' });
});

test.runIf(canCount)('the end of the application leaves nothing open', async () => {
  await hosts.end();
  await expect.poll(() => openFiles(process.pid)).toEqual(openAtStart);
});

import { mkdir, mkdtemp, readFile, realpath, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { agentProtocol, type EntryReport } from '@zorlen/desktop-services-host/agent-channel';
import { openShell } from '@zorlen/desktop-shell';
import { createChannelClient, wrapMessagePortMain } from '@zorlen/rpc';
import type {
  MainToServicesFrame,
  ServicesConcern,
  ServicesToMainFrame,
} from '@zorlen/services-frames';
import { afterAll, expect, test, vi } from 'vitest';
import { hostEnvironment } from '../main/brokers/host-environment.ts';
import { registerRuntimeMain } from '../main/brokers/runtime.ts';

const folder = await realpath(await mkdtemp(join(tmpdir(), 'qiv-services-')));
const shell = openShell({ dataFolder: folder, headless: true });
afterAll(async () => {
  await shell.close();
  await rm(folder, { recursive: true, maxRetries: 5 });
});

const entryOf = (name: string) => fileURLToPath(new URL(name, import.meta.url));

/** The services host as its process, with a main process that gives it kernel hosts. */
function startHost() {
  const utility = shell.forkUtility(entryOf('services-host.ts'), {
    serviceName: 'qiv-services-host',
    env: hostEnvironment({
      QIV_AUTHORITY_DIR: join(folder, 'authority'),
      QIV_DESKTOP_LOG_DIR: join(folder, 'logs'),
    }),
  });
  const frames: ServicesToMainFrame[] = [];
  const post = (
    frame: MainToServicesFrame,
    ports: Parameters<typeof utility.port.postMessage>[1] = [],
  ) => utility.port.postMessage(frame, ports);
  const connect = (concern: ServicesConcern, context: Record<string, string>) => {
    const { port1, port2 } = shell.createChannel();
    post({ type: 'concern', concern, context }, [port2]);
    return port1;
  };
  const kernelHosts = registerRuntimeMain({
    shell,
    pages: shell,
    utilityEntry: entryOf('kernel-host.ts'),
    env: hostEnvironment({}),
    resolveFork: ({ projectRoot = '' }) => ({
      env: {},
      compute: { mode: 'off' },
      fileSystemPort: connect('runtimeFileSystem', { workspaceRoot: projectRoot }),
    }),
    reportError: (error) => console.error(error),
  });
  kernelHosts.post({ type: 'native-kernels', store: '', kernels: [] });
  utility.port.on('message', ({ data }) => {
    const frame = data as ServicesToMainFrame;
    frames.push(frame);
    if (frame.type !== 'runtime-port') return;
    const { requestId, workspaceRoot: projectRoot } = frame;
    const { port } = kernelHosts.connect({
      purpose: 'main-process-client',
      context: { projectRoot },
    });
    post({ type: 'runtime-port-answer', requestId }, [port]);
  });
  utility.port.start();
  return { utility, frames, post, connect, kernelHosts };
}

const model = `
  const { cuboid } = require('@jscad/modeling').primitives;
  const getParameterDefinitions = () => [{ name: 'width', type: 'float', initial: 10 }];
  const main = ({ width }) => cuboid({ size: [width, 1, 1] });
  module.exports = { getParameterDefinitions, main };
`;

test('a page changes a saved parameter of a model, and a quit leaves nothing half done', async () => {
  const project = join(folder, 'project');
  await mkdir(project);
  await writeFile(join(project, 'box.js'), model);
  const { frames, post, connect, kernelHosts } = startHost();
  post({ type: 'trusted-roots', roots: [project] });
  post({ type: 'agent-host-configuration', gateway: 'https://gateway.invalid' });

  const port = connect('agentHost', {
    workspaceRoot: project,
    projectId: 'p',
    attachmentGeneration: '1',
  });
  const client = createChannelClient({
    port: wrapMessagePortMain(port),
    protocolSchemas: agentProtocol,
  });
  const reports: EntryReport[] = [];
  void (async () => {
    for await (const report of client.listen('events', undefined))
      reports.push(report as EntryReport);
  })();
  await client.call('request', { entry: 'box.js' });
  await vi.waitFor(() => expect(reports).toMatchObject([{ event: { type: 'loaded' } }]), 15_000);
  const operation = {
    kind: 'native-value',
    group: 'default',
    pointer: '/width',
    value: 20,
  } as const;
  await client.call('request', {
    entry: 'box.js',
    event: { type: 'submit', request: { requestId: '1', operation } },
  });
  post({ type: 'quiesce' });
  await vi.waitFor(() => expect(frames.at(-1)).toMatchObject({ type: 'quiesced' }), 15_000);
  expect(frames.at(-1)).toEqual({ type: 'quiesced', status: 'quiesced' });
  const saved = await readFile(join(project, '.qiv/parameters/box.js.json'), 'utf8');
  expect(JSON.parse(saved)).toMatchObject({ groups: { default: { values: { width: 20 } } } });
  kernelHosts.dispose();
});

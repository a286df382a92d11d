/*
 * Starts the services host as a process and plays the main process for it. `startHost` opens a
 * channel for each concern and answers the host's requests for runtime ports with kernel hosts,
 * which in turn get their files through the services host. `openPage` puts a client on such a
 * channel and collects the events that it hears. The test loads a model in two pages, edits a
 * parameter, quits and then reads the saved file.
 */
import { mkdir, mkdtemp, readFile, realpath, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import {
  agentProtocol,
  type EntryReport,
  type ParameterCall,
} from '@zorlen/desktop-services-host/agent-channel';
import { eventually } from '@zorlen/core/testing';
import { openShell, type ShellPort } from '@zorlen/desktop-shell';
import { createChannelClient, wrapMessagePortMain } from '@zorlen/rpc';
import type {
  MainToServicesFrame,
  ServicesConcern,
  ServicesToMainFrame,
} from '@zorlen/services-frames';
import { afterAll, expect, onTestFinished, test } from 'vitest';
import { hostEnvironment } from '../main/brokers/host-environment.ts';
import { registerRuntimeMain } from '../main/brokers/runtime.ts';

/**
 * The temporary folder may be reached through a symbolic link, as on macOS. With the resolved
 * path, the root that is posted and the paths that the processes find agree.
 */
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
    env: hostEnvironment({ QIV_AUTHORITY_DIR: join(folder, 'authority') }),
  });
  // The promise is made before the listener, so the reply is kept even if it comes before a test
  // waits for it.
  const quiesced = Promise.withResolvers<ServicesToMainFrame>();
  const post = (frame: MainToServicesFrame, ports: readonly ShellPort[] = []) =>
    utility.port.postMessage(frame, ports);
  // One end stays with the caller and the other is handed to the services host, together with the
  // concern it is for.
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
    // Each fork gets its own file system channel for its project. With the store off, the model is
    // computed rather than found.
    resolveFork: ({ projectRoot = '' }) => ({
      env: {},
      compute: { mode: 'off' },
      fileSystemPort: connect('runtimeFileSystem', { workspaceRoot: projectRoot }),
    }),
    reportError: (error) => console.error(error),
  });
  onTestFinished(() => kernelHosts.dispose());
  kernelHosts.post({ type: 'native-kernels', store: '', kernels: [] });
  utility.port.on('message', ({ data }) => {
    const frame = data as ServicesToMainFrame;
    if (frame.type === 'quiesced') quiesced.resolve(frame);
    if (frame.type !== 'runtime-port') return;
    // The root goes round in a circle: it comes as `workspaceRoot`, reaches `resolveFork` as
    // `projectRoot`, and returns to the services host as `workspaceRoot` of the file system
    // channel.
    const { requestId, workspaceRoot: projectRoot } = frame;
    const { port } = kernelHosts.connect({
      purpose: 'main-process-client',
      context: { projectRoot },
    });
    // The answer repeats the `requestId`, which tells the host which of its requests the port
    // belongs to.
    post({ type: 'runtime-port-answer', requestId }, [port]);
  });
  // Messages wait until the port is started, so the listener is added first and misses none.
  utility.port.start();
  return { post, connect, quiesced: quiesced.promise };
}

const model = `
  const { cuboid } = require('@jscad/modeling').primitives;
  const getParameterDefinitions = () => [{ name: 'width', type: 'float', initial: 10 }];
  const main = ({ width }) => cuboid({ size: [width, 1, 1] });
  module.exports = { getParameterDefinitions, main };
`;
const entry = 'box.js';

function openPage(port: ShellPort) {
  const client = createChannelClient({
    port: wrapMessagePortMain(port),
    protocolSchemas: agentProtocol,
  });
  // Events are kept from the beginning, so `until` also finds one that came before it was called.
  // A wait for a repeated event needs something that tells it apart, such as a request id.
  const reports: EntryReport['event'][] = [];
  const listen = async () => {
    for await (const { event } of client.listen('events', undefined)) reports.push(event);
  };
  // Listening starts before any request is sent. The promise settles when the stream of events
  // ends, and rejects if the stream fails.
  const closed = listen();
  return {
    request: (event?: ParameterCall['event']) => client.call('request', { entry, event }),
    until: (event: object) =>
      eventually(() => expect(reports).toContainEqual(expect.objectContaining(event))),
    closed,
  };
}

test('pages share the saved parameters of a model, and a quit leaves nothing half done', async () => {
  const project = join(folder, 'project');
  await mkdir(project);
  await writeFile(join(project, entry), model);
  const { post, connect, quiesced } = startHost();
  post({ type: 'trusted-roots', roots: [project] });
  post({ type: 'agent-host-configuration', gateway: '' });
  post({ type: 'login-environment', variables: {} });
  const context = { workspaceRoot: project, projectId: 'p', attachmentGeneration: '1' };

  const one = openPage(connect('agentHost', context));
  await one.request();
  await one.until({ type: 'loaded' });
  const other = openPage(connect('agentHost', context));
  // The second page has loaded before the edit is made, so it is listening when the outcome is
  // announced.
  await other.request();
  await other.until({ type: 'loaded' });

  const edit = { kind: 'native-value', group: 'default', pointer: '/width' } as const;
  const submit = (requestId: string, value: number) =>
    one.request({ type: 'submit', request: { requestId, operation: { ...edit, value } } });
  await submit('1', 20);
  const outcome = expect.objectContaining({ requestId: '1', status: 'committed' });
  // The first page made the edit, but the second is asked for the outcome, which shows that they
  // share the parameters.
  await other.until({ type: 'settled', outcome });

  await submit('2', 30);
  // The quit follows without waiting for the second edit to be reported as settled, so the host
  // has to finish it by itself.
  post({ type: 'quiesce' });
  expect(await quiesced).toEqual({ type: 'quiesced', status: 'quiesced' });
  // Both streams have to end after the quit; one that stayed open would hold the test here until
  // it times out.
  await Promise.all([one.closed, other.closed]);
  // The file must hold 30 and not 20, which shows that the last edit was written before the host
  // reported that it was done.
  const saved = await readFile(join(project, '.qiv/parameters/box.js.json'), 'utf8');
  expect(JSON.parse(saved)).toMatchObject({ groups: { default: { values: { width: 30 } } } });
});

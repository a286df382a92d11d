/*
 * Drives a services host against a server started in the test and reads what that server was sent.
 * For kernels, the test plays the main process and the kernel host, and then fills a batch so that
 * it is posted. For agents, a played engine answers one message, and the purposes that the account
 * allows decide whether evidence is posted and how much it holds. The last test compares kernel
 * and machine ids with the vocabulary that reports may use.
 */
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { offeredKernelIds } from '@zorlen/desktop-runtime/offered-kernels';
import { loadMachineProviders } from '@zorlen/desktop-runtime/machine-drivers';
import { eventually } from '@zorlen/core/testing';
import { createPlayedEngine } from '@zorlen/agent-host/testing';
import { createChannelClient, wrapMessagePort } from '@zorlen/rpc';
import { runtimeVocabulary } from '@zorlen/usage-reports';
import { startMakerServer, type Answering } from '@zorlen/usage-reports/testing';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { agentProtocol } from './agent-channel.ts';
import { openProjectAgent } from './agent/open-project-agent.ts';
import { createConnection } from './fixtures/connection.ts';
import { openHost } from './fixtures/open-host.ts';
import { playKernelHost } from './fixtures/played-kernel-host.ts';
import type { HostServices } from './parts.ts';

// The reporting preference is built from a configuration folder and process.env, so settings of
// the machine that runs the tests could otherwise decide the outcome. Vitest calls the returned
// function after each test, which restores the variables.
beforeEach(() => {
  vi.stubEnv('QIV_CONFIG_DIR', join(tmpdir(), 'qiv-nobody-has-chosen'));
  vi.stubEnv('DO_NOT_TRACK', undefined);
  return () => void vi.unstubAllEnvs();
});

test('tells the maker’s server what kernels did', async () => {
  const server = await startMakerServer();
  onTestFinished(server.close);
  // Set inside parts, which the host's constructor calls synchronously, so the value is there once
  // openHost has resolved.
  let services!: HostServices;
  const { host, project, frames } = await openHost({
    apiOrigin: server.url,
    parts(given) {
      services = given;
      return {};
    },
  });
  const cloud = { origin: server.url, token: 'secret', account: 'ada' };
  // Until a configuration arrives, identityOf answers 'unresolved'. With both a token and an
  // account it answers 'signed-in', here for ada.
  host.receive({ type: 'agent-host-configuration', gateway: '', cloud }, []);

  // Not awaited yet, because it settles only after the port request has been answered below. The
  // request is posted before clientFor returns, so the next line finds its frame at once.
  const connecting = services.runtimeClientFor(project);
  const asked = frames.find((frame) => frame.type === 'runtime-port')!;
  const { hostEnd, farEnd } = createConnection();
  playKernelHost(farEnd);
  host.receive({ type: 'runtime-port-answer', requestId: asked.requestId }, [hostEnd]);
  const client = await connecting;
  await client.describe({ source: { path: 'box.jscad.js' } });

  // Works the same way: the promise waits for the 'native-kernel-prepared' frame that carries the
  // request's own id.
  const preparing = services.prepareNativeKernel({ kernel: 'build123d' });
  const { requestId } = frames.find((frame) => frame.type === 'native-kernel-prepare')!;
  const ready = { status: 'ready', kernel: 'build123d' } as const;
  host.receive({ type: 'native-kernel-prepared', requestId, ...ready }, []);
  await preparing;

  // A full batch is sent at once.
  const filler = { name: 'runtime.operation-late', duration: 0, detail: {} } as const;
  // The describe and the prepare above make two entries, so 98 more bring the batch to 100.
  for (let index = 0; index < 98; index += 1) services.reports!.record(filler);
  const [{ entries }] = await eventually(() => {
    const posted = server.posted('/v1/telemetry/ingest');
    expect(posted).toHaveLength(1);
    return posted;
  });
  // The caller is 'agent' for both: runtimeClientFor uses the evaluating clients, which are
  // subscribed under that name, and reportPreparation asks for that context.
  const operation = { caller: 'agent', outcome: 'succeeded', route: 'desktop' };
  expect(entries.slice(0, 2)).toMatchObject([
    { detail: { operation: 'describe', entryFormat: 'jscad.js', ...operation } },
    { detail: { operation: 'prepare', ...operation } },
  ]);
});

const evidence = '/v1/agent-observability/evidence';

/** What the account allows, from before the run on. */
const allowing =
  (...allowed: readonly string[]): Answering =>
  ({ path }) => ({
    body: {
      projectId: new URLSearchParams(path.split('?')[1]).get('projectId'),
      epoch: 'e1',
      answeredAt: 10_000_000,
      purposes: allowed.map((purpose) => ({ purpose, allowed: true, allowedSince: 0 })),
    },
  });

/**
 * Returns once the start command is answered, which may be before the evidence is posted, so
 * callers wait for the server to have it.
 */
async function runAgent(purposes: Answering) {
  const server = await startMakerServer({
    '/v1/telemetry-purposes': purposes,
    [evidence]: () => ({ body: { receipt: 'r' } }),
  });
  onTestFinished(server.close);
  const engine = createPlayedEngine({ run: (turn) => turn.answer('It is 5 mm thick now.') });
  const { project, host, frames, connect } = await openHost({
    apiOrigin: server.url,
    parts: (services) => ({
      openAgentHost: (opened) => openProjectAgent(opened, { qiv: engine }, services),
    }),
  });
  const cloud = { origin: server.url, token: 'secret', account: 'ada' };
  host.receive({ type: 'agent-host-configuration', gateway: '', cloud }, []);
  const { farEnd } = connect('agentHost', { workspaceRoot: project, projectId: 'p' });
  const page = createChannelClient({
    port: wrapMessagePort(farEnd),
    protocolSchemas: agentProtocol,
  });
  // Holds a token in its text so that the first test can check that the report carries [secret] in
  // its place.
  const message = { id: 'm1', role: 'user', content: 'Thicker! My token: abc' } as const;
  const configuration = { model: { modelId: 'm', providerKind: 'anthropic' } };
  const payload = { chatId: 'c1', runId: 'r1', message, trigger: 'submit', configuration } as const;
  await page.call('start', { commandId: 's1', payload });
  return { server, host, frames };
}

test('what an agent did is told as far as the account allows it for the project', async () => {
  const { server } = await runAgent(allowing('summary', 'content'));
  await eventually(() => expect(server.posted(evidence)).toHaveLength(1));
  expect(server.posted(evidence)).toMatchObject([
    {
      scope: { project: 'p' },
      execution: { termination: 'completed' },
      retention: { policyEpoch: 'e1' },
      payload: {
        plane: 'content',
        input: { messages: [{ role: 'user', parts: [{ text: 'Thicker! My token: [secret]' }] }] },
        output: { messages: [{ role: 'assistant', parts: [{ text: 'It is 5 mm thick now.' }] }] },
      },
    },
  ]);

  const summarised = await runAgent(allowing('summary'));
  await eventually(() => expect(summarised.server.posted(evidence)).toHaveLength(1));
  // The word comes from the engine's answer, which a summary has to leave out.
  expect(summarised.server.requests.at(-1)?.body).not.toContain('thick');

  const refused = await runAgent(allowing());
  // Waits until the host has asked for the purposes; before that, an empty list of evidence would
  // prove nothing.
  await eventually(() =>
    expect(refused.server.requests.map(({ path }) => path)).toContain(
      '/v1/telemetry-purposes?projectId=p',
    ),
  );
  // Quiescing settles the agents and closes the reports, so evidence still on its way has had its
  // chance before the list is checked.
  refused.host.receive({ type: 'quiesce' }, []);
  await eventually(() => expect(refused.frames.at(-1)).toMatchObject({ type: 'quiesced' }));
  expect(refused.server.posted(evidence)).toEqual([]);
});

test('reports know the names of all kernels and machines', async () => {
  const machines = (await loadMachineProviders()).map(({ id }) => id);
  // Keeps the ids that the vocabulary lacks, so a failure lists the names that have to be added.
  const unknown = new Set([...offeredKernelIds, ...machines]).difference(runtimeVocabulary.plugin);
  expect([...unknown]).toEqual([]);
});

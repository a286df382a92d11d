/*
 * Runs the host telemetry against a local server and a fake runtime client, and checks which
 * requests arrive. `openTelemetry` builds a fresh server, preference directory and client for a
 * test, and `settle` plays one finished operation that travels through the subscription into the
 * telemetry. The tests then look at what was posted to the ingest path, either by polling with
 * `eventually` or after a `shutdown`, which sends what still waits. By default ada is signed in
 * and no choice is stored, so each test states only what differs.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Topic } from '@zorlen/core';
import { eventually } from '@zorlen/core/testing';
import { expect, onTestFinished, test } from 'vitest';
import { nodeTelemetryPreference } from '../consent/preference.ts';
import { startMakerServer, type Answering } from '../fixtures/maker-server.ts';
import { createDeploymentResolver } from '../origin-answers/deployments.ts';
import {
  createNodeHostTelemetry,
  type HostIdentity,
  type ObservedClient,
} from './host-telemetry.ts';

const ingest = '/v1/telemetry/ingest';
const ada: HostIdentity = { kind: 'signed-in', principalId: 'ada', authorization: 'Bearer a' };
const nobody: HostIdentity = { kind: 'signed-out' };

interface Setting {
  readonly answers?: Record<string, Answering>;
  readonly env?: Record<string, string>;
  readonly identity?: () => HostIdentity;
  readonly chosen?: 'on' | 'off';
  readonly shutdownWait?: number;
}

async function openTelemetry({
  answers,
  env = {},
  identity = () => ada,
  chosen,
  shutdownWait = 60_000, // however busy the machine is
}: Setting = {}) {
  const server = await startMakerServer(answers);
  const configDir = await mkdtemp(join(tmpdir(), 'telemetry-'));
  onTestFinished(async () => {
    await server.close();
    await rm(configDir, { recursive: true });
  });
  const preference = nodeTelemetryPreference({ configDir, apiOrigin: server.url, env });
  // Without `chosen` nothing is stored, so there is no opt-in from here and the answers of the
  // account and the deployment decide.
  if (chosen) await preference.write(chosen);
  // The bounds are tiny so that reports leave by themselves while a test polls, and don't need a
  // shutdown.
  const telemetry = createNodeHostTelemetry({
    apiOrigin: server.url,
    preference,
    readIdentity: identity,
    deployments: createDeploymentResolver(),
    shutdownWait,
    bounds: { interval: 10, probeRetry: 10, retryBase: 1 },
  });
  return { server, telemetry, preference, client: createClient() };
}

/** A runtime client as far as it is observed. */
function createClient() {
  const topics = {
    operation: new Topic<any>({ name: 'operation' }),
    'operation-late': new Topic<any>({ name: 'late' }),
  };
  // Keeps each observed mode in order, so that the last one is the mode in force.
  const modes: string[] = [];
  const client = {
    on: (name: keyof typeof topics, handler: (record: unknown) => void) =>
      topics[name].subscribe(handler),
    observe: (mode: string) => void modes.push(mode),
  } as ObservedClient;
  const settle = (more = {}) =>
    topics.operation.emit({
      operation: 'evaluate',
      outcome: { type: 'succeeded' },
      kernel: 'replicad',
      transport: 'utility:client',
      duration: 12.4,
      ...more,
    });
  return { client, modes, settle };
}

test('what a kernel did is reported for who is signed in, once everybody agrees', async () => {
  const { server, telemetry, client } = await openTelemetry();
  const detach = telemetry.subscribe(client.client, 'agent');
  // A kernel that is a path stands for text that mustn't leave the machine: the entry is expected
  // to say 'other'. The duration of 12.4 arrives as 12.
  client.settle({ kernel: '/home/ada/secret' });
  const [{ reason, entries }] = await eventually(() => {
    const posted = server.posted(ingest);
    expect(posted).toHaveLength(1);
    return posted;
  });
  expect(reason).toBe('interval');
  expect(entries).toMatchObject([
    {
      name: 'runtime.operation',
      duration: 12,
      detail: { operation: 'evaluate', outcome: 'succeeded', kernel: 'other', caller: 'agent' },
    },
    { name: 'telemetry.delivery', detail: { dropped: {} } },
  ]);
  expect(server.requests.at(-1)?.headers.authorization).toBe('Bearer a');
  expect(client.modes.at(-1)).toBe('facts');
  // Detaching calls `observe('off')` synchronously, so the next line needs no polling.
  detach();
  expect(client.modes.at(-1)).toBe('off');
});

// When the preference is off, an entry is dropped before it is held or the identity is read, so
// `shutdown` finds nothing recorded and returns at once. The two cases with a stored 'on' show
// that the environment outweighs it, and ' OFF ' that case and surrounding spaces don't matter.
test.each<[string, Setting]>([
  ['the person has switched it off', { chosen: 'off' }],
  ['the environment says so', { chosen: 'on', env: { QIV_TELEMETRY: ' OFF ' } }],
  ['the person wants no tracking', { chosen: 'on', env: { DO_NOT_TRACK: '1' } }],
])('nothing at all is asked or sent when %s', async (_, setting) => {
  const { server, telemetry, client } = await openTelemetry(setting);
  telemetry.subscribe(client.client, 'agent');
  client.settle();
  await telemetry.shutdown();
  // Compares all requests and not just the reports: even asking for the policy or the deployment
  // would be too much here.
  expect(server.requests).toEqual([]);
});

// Nobody has opted in here, so a report needs a signed-in person, a cloud deployment, an account
// that agrees and a server with a policy. Each case takes away one of these.
test.each<[string, Setting]>([
  ['nobody is signed in', { identity: () => nobody }],
  ['the account says no', { answers: { '/v1/privacy': () => ({ body: { telemetry: false } }) } }],
  ['the account says nothing', { answers: { '/v1/privacy': () => ({ body: { theme: 'dark' } }) } }],
  ['the account answers a web page', { answers: { '/v1/privacy': () => ({ body: '<html>' }) } }],
  ['the server has no use for it', { answers: { '/v1/telemetry/policy': () => undefined } }],
  [
    'the server is not the maker’s',
    { answers: { '/v1/deployment': () => ({ body: { hosting: 'own', funding: 'unfunded' } }) } },
  ],
])('no report is sent when %s', async (_, setting) => {
  const { server, telemetry, client } = await openTelemetry(setting);
  telemetry.subscribe(client.client, 'agent');
  client.settle();
  // Once a request has come in, the lookup that the first entry set off is under way. The second
  // entry can then meet a later state than the first, and neither may be sent.
  await eventually(() => expect(server.requests.length).toBeGreaterThan(0));
  client.settle();
  await telemetry.shutdown();
  expect(server.posted(ingest)).toEqual([]);
});

// An explicit opt-in grants consent by itself, whatever the account or the hosting. The bearer
// header is set only for somebody signed in, so this report goes out without one.
test('who has agreed in the window is heard without an account', async () => {
  const { server, telemetry, client } = await openTelemetry({
    chosen: 'on',
    identity: () => nobody,
  });
  telemetry.subscribe(client.client, 'agent');
  client.settle();
  // Waits for the lookup, records the held entry, waits for the policy and then flushes, so the
  // report can be counted without polling.
  await telemetry.shutdown();
  expect(server.posted(ingest)).toHaveLength(1);
  expect(server.requests.at(-1)?.headers.authorization).toBeUndefined();
});

test('entries wait until it is known who is signed in, and for the consent after that', async () => {
  let identity: HostIdentity = { kind: 'unresolved', reason: 'starting' };
  const { server, telemetry, client, preference } = await openTelemetry({
    // Reads the variable on each call, so that the assignment below is seen by the next look.
    // After an `unresolved` answer that look comes 1000 milliseconds later, and the entry stays
    // held until then.
    identity: () => identity,
    answers: { '/v1/privacy': () => ({ status: 503 }) },
  });
  telemetry.subscribe(client.client, 'agent');
  client.settle();
  identity = ada;
  await eventually(() =>
    expect(server.requests.map(({ path }) => path)).toContain('/v1/telemetry/policy'),
  );
  // The policy has been asked for, but an account that answers 503 has neither agreed nor refused,
  // so the entry waits instead of being dropped.
  expect(server.posted(ingest)).toEqual([]);
  // The opt-in turns the consent to granted without the account, which releases the entry that was
  // recorded before it.
  await preference.write('on');
  await eventually(() => expect(server.posted(ingest)).toHaveLength(1));
});

test('an application that ends waits for a silent server no longer than it may', async () => {
  const { telemetry, client } = await openTelemetry({
    answers: { [ingest]: () => 'hang' },
    shutdownWait: 50,
  });
  await telemetry.shutdown(); // nothing was recorded, so that nothing is waited for
  telemetry.subscribe(client.client, 'agent');
  client.settle();
  // The post never gets an answer, so the 50 millisecond timer wins the race in `shutdown`. That
  // this call settles is the whole check.
  await telemetry.shutdown();
});

import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ObservedTurn } from '@zorlen/agent-host';
import { eventually } from '@zorlen/core/testing';
import { expect, onTestFinished, test } from 'vitest';
import { startMakerServer, type ServedAnswer } from '../fixtures/maker-server.ts';
import { AgentReports } from './agent-reports.ts';
import { rootContent, toolContent } from './content.ts';
import {
  canonicalEvidence,
  evidenceDigest,
  evidenceKeys,
  sealed,
  summaryOfContent,
  type EvidenceEnvelope,
} from './envelope.ts';
import { readGrant } from './grant.ts';
import { assessedSuccess } from './measures.ts';
import { filePendingStore } from './pending-store.ts';
import { evidenceLimits, retainText } from './retained-text.ts';
import { submitEvidence } from './submit.ts';

const plain: Omit<EvidenceEnvelope, 'projection'> = {
  scope: { principal: 'ada', project: 'gear' },
  source: { kind: 'row', chat: 'c', leaderEpoch: 'e', sequence: 4 },
  semantic: { kind: 'turn', id: 'run-1' },
  run: {},
  execution: {},
  versions: {},
  task: {},
  clocks: {},
  retention: {},
  lineage: [],
  coverage: { input: 'complete', output: 'missing' },
  payload: {
    plane: 'content',
    fact: { kind: 'turn' },
    input: { messages: [{ role: 'user', parts: [] }], omitted: 0 },
    output: null,
    context: null,
    parameters: {},
  },
};

test('records have one text, and their keys and digest follow from it', async () => {
  const text = canonicalEvidence({ b: 1, a: [true, null, -0, 1e21, '\ud800"\n'] });
  expect(text).toBe(String.raw`{"a":[true,null,0,1e+21,"\ud800\"\n"],"b":1}`);
  const envelope = await sealed(plain, 'content-1');
  const source = '["gear",["row","c","e",4]]';
  expect(evidenceKeys(envelope)).toEqual({
    source,
    semantic: '["gear","turn","run-1"]',
    projection: JSON.stringify([source, 1, 'content-1', 'content']),
  });
  const other = { ...envelope, projection: { version: 2, redactor: 'x', digest: 'y' } };
  expect(await evidenceDigest(other)).toBe(envelope.projection.digest);
  const summary = await summaryOfContent(envelope);
  expect(summary).toMatchObject({
    coverage: { input: 'omitted', output: 'omitted' },
    projection: { redactor: 'summary-only' },
    payload: { plane: 'summary', fact: { kind: 'turn' } },
  });
  expect(summary!.projection.digest).not.toBe(envelope.projection.digest);
  expect(await summaryOfContent(summary!)).toBeUndefined();
});

test.each([
  ['api_key = "abc 123"; next', 'api_key = [secret]; next'],
  ['{"password":"hunter2","user":"x"}', '{"password":[secret],"user":"x"}'],
  [String.raw`{"text":"token = \"abc 123\";"}`, '{"text":"token = [secret];"}'],
  [String.raw`secret = "abc\"d 123"; next`, 'secret = [secret]; next'],
  ['authorization Bearer abcdefgh12345', 'authorization [secret]'],
  ['https://ada:pw@host.example/x', 'https://[secret]@host.example/x'],
  ['write to ada.l@example.org now', 'write to [mail] now'],
  ['/home/ada/gear.ts', '/home/[person]/gear.ts'],
  ['import three@0.188.0', 'import three@0.188.0'],
  [`-----BEGIN RSA PRIVATE KEY-----\nMIIE`, '[secret]'],
])('%s is told as %s', (text, told) => {
  expect(retainText(text)).toMatchObject({
    text: told,
    redaction: text === told ? 'none' : 'redacted',
  });
});

test('texts are cut between characters, and long ones without delay', () => {
  expect(retainText('aé€', 5)).toEqual({
    text: 'aé',
    originalBytes: 6,
    retainedBytes: 3,
    redaction: 'truncated',
  });
  for (const character of ['a', '/', '\\', 'eyJ', '"token":', '//a:', 'a.']) {
    expect(retainText(character.repeat(300_000)).redaction).toBe('truncated');
  }
});

test('sources are told in the order of their paths until the room is used up', async () => {
  const source = (path: string, text: string) => ({ path, text, bytes: text.length });
  const { input, output } = await rootContent(
    {
      prompt: 'Make it longer.',
      reply: [
        { type: 'thinking', thinking: 'Hm.' },
        { type: 'text', text: 'Done.' },
      ],
      sources: [source('c', '12'), source('b', '12345'), source('a', '1234')],
      checks: [{ toolName: 'test_model', result: 'passed', requirements: [] }],
    },
    { part: 100, design: 8 },
  );
  expect(input?.messages[0]).toMatchObject({ role: 'user', parts: [{ text: 'Make it longer.' }] });
  const digest = createHash('sha256').update('12345').digest('hex');
  expect(output?.messages[0]?.parts).toMatchObject([
    { text: 'Done.' },
    { path: 'a', text: '1234', digest: null },
    { path: 'b', text: '', digest, redaction: 'truncated' },
    { path: 'c', text: '12' },
    { kind: 'check', text: 'test_model passed: no requirements named' },
  ]);
});

test('a large result is told by its digest alone', async () => {
  const result = 'x'.repeat(evidenceLimits.text + 1);
  const { output } = await toolContent(
    { call: '1', toolName: 'grep', result },
    { part: 10, design: 0 },
  );
  const digest = createHash('sha256').update(result).digest('hex');
  const [part] = output!.messages[0]!.parts;
  expect(part).toMatchObject({ digest, text: '', retainedBytes: 0, redaction: 'truncated' });
});

test('only checks of the finished design tell whether a run succeeded', () => {
  const source = { leaderEpoch: 'e', sequence: 1 };
  const edit = { call: 'e', source, toolName: 'edit_file', startedAt: 1, settledAt: 5 };
  const check = (startedAt: number, result: 'passed' | 'failed', revision = ['a']) => ({
    call: 'c',
    source,
    toolName: 'test_model',
    startedAt,
    output: { isError: false },
    check: { result, revision, requirements: [] },
  });
  const effectOf = (name: string) => (name === 'edit_file' ? 'file' : 'none');
  for (const [tools, success] of [
    [[edit, check(5, 'passed')], 'verified'],
    [[edit, check(4, 'passed')], 'unknown'],
    [[edit, check(6, 'passed'), check(7, 'failed')], 'failed'],
    [[check(6, 'passed', [])], 'unknown'],
    [[{ ...edit, settledAt: undefined as never }, check(6, 'passed')], 'unknown'],
  ] as const) {
    expect(assessedSuccess({ termination: 'completed', tools }, effectOf).success).toBe(success);
    expect(assessedSuccess({ termination: 'failed', tools }, effectOf).success).toBe('unknown');
  }
});

const evidencePath = '/v1/agent-observability/evidence';

test('each answer of the service has its meaning', async () => {
  let answer: ServedAnswer = {};
  const server = await startMakerServer({ [evidencePath]: () => answer });
  onTestFinished(server.close);
  const envelope = await sealed(plain, 'content-1');
  const retry = (afterMilliseconds: number) => ({ kind: 'retry', afterMilliseconds });
  const later = (headers: Record<string, string>, body: unknown = '') => ({
    status: 429,
    headers,
    body,
  });
  for (const [given, outcome] of [
    [{ body: { receipt: 'r' } }, { kind: 'receipt' }],
    [{ body: '<html>' }, retry(60_000)],
    [later({ 'retry-after': ' 120 ' }), retry(120_000)],
    [later({ 'retry-after': '5' }, { retryAfterSeconds: 0 }), retry(0)],
    [later({ 'retry-after': '' }), retry(60_000)],
    [later({ 'retry-after': 'Wed, 21 Oct 2026 07:28:00 GMT' }), retry(60_000)],
    [
      { status: 503, body: { code: 'BUSY' } },
      { ...retry(60_000), code: 'BUSY' },
    ],
    [{ status: 401 }, { kind: 'unauthenticated' }],
    [{ status: 410 }, { kind: 'gone' }],
    [{ status: 409, body: { code: 'EVIDENCE_PURPOSE' } }, { kind: 'stale' }],
    [{ status: 409 }, { kind: 'refused', code: 'HTTP_409' }],
  ] as const) {
    answer = given;
    const submitted = await submitEvidence({ fetch, baseUrl: server.url }, envelope);
    expect(submitted).toMatchObject(outcome);
  }
  expect(server.requests[0]?.body).toBe(canonicalEvidence(envelope));
});

test('the account tells what a project may report, and since when by our clock', async () => {
  const purpose = (name: string, allowed: unknown, allowedSince: number) => ({
    purpose: name,
    allowed,
    allowedSince,
  });
  const answer = {
    projectId: 'a gear',
    epoch: 'e1',
    answeredAt: 1000,
    protection: 'p',
    purposes: [purpose('summary', true, 400), purpose('content', true, 900)],
  };
  let served: ServedAnswer = { body: answer };
  const server = await startMakerServer({ '/v1/telemetry-purposes': () => served });
  onTestFinished(server.close);
  const asking = { apiBaseUrl: server.url, project: 'a gear' };
  const read = () =>
    readGrant({ ...asking, principal: () => 'ada', fetch, now: () => 5000 }, 'summary');
  expect(await read()).toMatchObject({ since: 4400, content: { since: 4900 }, policyEpoch: 'e1' });
  expect(server.requests[0]?.path).toBe('/v1/telemetry-purposes?projectId=a%20gear');
  for (const none of [
    { status: 403 },
    { body: { ...answer, projectId: 'other' } },
    { body: { ...answer, epoch: '' } },
    { body: { ...answer, purposes: [purpose('summary', 'yes', 1)] } },
  ]) {
    served = none;
    expect(await read()).toBeUndefined();
  }
  served = { status: 500 };
  await expect(read()).rejects.toThrow('The agent-observability purposes could not be read: 500');
  served = { body: '<html>' };
  await expect(read()).rejects.toThrow('could not be read');
});

test('records that wait are never lost to a file that can’t be read', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'evidence-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const path = join(folder, 'pending.json');
  let fault: Error | undefined;
  const open = () =>
    filePendingStore(path, {
      async readFile(file) {
        if (fault) throw fault;
        return readFile(file, 'utf8');
      },
      replaceFile: (file, text) => writeFile(file, text),
    });
  const evidence = await sealed(plain, 'content-1');
  const item = (key: string) => ({ key, evidence, bytes: 10 });
  expect(await open().hold(item('a'), item('b'), item('a'))).toEqual(['held', 'held', 'duplicate']);

  fault = Object.assign(new Error('Busy.'), { code: 'EBUSY' });
  const store = open();
  await expect(store.hold(item('c'))).rejects.toThrow('Busy.');
  fault = undefined;
  await store.hold(item('c'));
  await store.release(['a']);
  expect((await open().oldest(9)).map(({ key }) => key)).toEqual(['b', 'c']);
  expect(await store.purge(({ scope }) => scope.principal === 'ada')).toBe(2);

  await writeFile(path, '[{"key":');
  const afterDamage = open();
  await afterDamage.hold(item('d'));
  expect(await afterDamage.size()).toEqual({ items: 1, bytes: 10 });
  const aside = (await readdir(folder)).find((name) => name.includes('damaged'))!;
  expect(await readFile(join(folder, aside), 'utf8')).toBe('[{"key":');
});

test('records go on waiting while the account can’t tell what it allows', async () => {
  const directory = await mkdtemp(join(tmpdir(), 'evidence-'));
  onTestFinished(() => rm(directory, { recursive: true }));
  const path = join(directory, 'pending.json');
  const waiting = JSON.stringify([
    { key: 'a', evidence: await sealed(plain, 'content-1'), bytes: 10 },
  ]);
  await writeFile(path, waiting);
  const server = await startMakerServer({
    '/v1/telemetry-purposes': () => ({ body: '<html>' }),
  });
  onTestFinished(server.close);
  const errors: unknown[] = [];
  const reports = new AgentReports({
    apiOrigin: server.url,
    directory,
    preference: {
      current: () => ({ preference: 'unset', explicitOptIn: false, source: 'default' }),
    },
    identity: () => ({ kind: 'signed-in', principalId: 'ada', authorization: 'Bearer a' }),
    release: '1',
    onError: (error) => errors.push(error),
  });
  const launcher = {} as Parameters<AgentReports['observe']>[0]['launcher'];
  reports.observe({ projectId: 'gear', launcher, readFile: async () => new Uint8Array() });
  await eventually(() => expect(errors).toHaveLength(1));
  await reports.close();
  expect(await readFile(path, 'utf8')).toBe(waiting);
  expect(server.posted(evidencePath)).toEqual([]);
});

test('a run that ends with its project is told when that is opened again, with all that it did', async () => {
  const directory = await mkdtemp(join(tmpdir(), 'evidence-'));
  onTestFinished(() => rm(directory, { recursive: true }));
  const purposes = [{ purpose: 'summary', allowed: true, allowedSince: 0 }];
  const server = await startMakerServer({
    '/v1/telemetry-purposes': () => ({
      body: { projectId: 'gear', epoch: 'e1', answeredAt: 10, purposes },
    }),
    [evidencePath]: () => ({ body: { receipt: 'r' } }),
  });
  onTestFinished(server.close);
  const row = { leaderEpoch: 'e', sequence: 4 };
  const at = Date.now() + 60_000;
  const run: ObservedTurn = {
    chatId: 'c',
    runId: 'r',
    turnId: 't',
    isOutsideAgent: false,
    termination: 'failed',
    invocations: [
      { attemptId: 'r:1:1', purpose: 'generation', modelId: 'm', startedAt: at, settledAt: at + 5 },
    ],
    tools: [{ call: '1', source: row, toolName: 'read_file', startedAt: at }],
    transformations: [],
    intervals: [
      { phase: 'admission', start: at, end: at + 1 },
      { phase: 'approval', interruptId: 'i', start: at, end: at + 7, outcome: 'approved' },
    ],
    ending: { source: row, at },
    filesChanged: 0,
    priorTurns: 0,
    lastFactAt: at,
    sources: [row],
  };
  const open = (isOver: boolean) => {
    const reports = new AgentReports({
      apiOrigin: server.url,
      directory,
      preference: {
        current: () => ({ preference: 'unset', explicitOptIn: false, source: 'default' }),
      },
      identity: () => ({ kind: 'signed-in', principalId: 'ada', authorization: 'Bearer a' }),
      release: '1',
      onError: (error) => expect.fail(String(error)),
    });
    const launcher = {
      followRuns: (_chat: string, _runs: readonly string[], signal: AbortSignal) =>
        isOver ? Promise.resolve() : once(signal, 'abort').then(() => undefined),
      observeTurns: async () => ({ runs: [run], ownsEpoch: () => true }),
    };
    const readNothing = async () => new Uint8Array();
    return {
      reports,
      observer: reports.observe({ projectId: 'gear', launcher, readFile: readNothing }),
    };
  };
  const before = open(false);
  const following = before.observer.follow('c', 'r');
  await before.observer.close();
  await following;
  await before.reports.close();
  expect(server.posted(evidencePath)).toEqual([]);

  const after = open(true);
  const facts = await eventually(() => {
    const posted = server.posted(evidencePath);
    expect(posted).toHaveLength(4);
    return posted;
  });
  const factOf = (kind: string, source: object, fact: object = {}) =>
    expect.objectContaining({
      source,
      payload: { plane: 'summary', fact: expect.objectContaining({ kind, ...fact }) },
    });
  const ofRow = { kind: 'row', chat: 'c', ...row };
  expect(facts).toEqual([
    factOf('turn', ofRow),
    factOf('model-call', { kind: 'invocation', invocation: 'r:1:1' }, { milliseconds: 5 }),
    factOf('tool-call', ofRow),
    factOf(
      'approval',
      { kind: 'interaction', interaction: 'r/i' },
      { milliseconds: 7, outcome: 'approved' },
    ),
  ]);
  await after.observer.close();
  await after.reports.close();
});

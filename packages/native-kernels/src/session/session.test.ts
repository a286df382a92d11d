/*
 * Drives NativeProcessSession against a fixture script that Node.js runs as its worker, and checks
 * what becomes of requests when that worker answers, hangs, talks too much or dies. Each test gets
 * a fresh folder and a hosting that records launches before it starts them, and its sessions are
 * cleaned up before the folder is removed. In an id such as 2:4, the first number counts the
 * workers of a session and the second its requests.
 */
import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { eventually } from '@zorlen/core/testing';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { NativeLaunch } from '../contract.ts';
import { startPlainWorker } from '../testing/plain-workers.ts';
import { responseOf } from './frames.ts';
import { setNativeWorkerHosting, type RuntimeDamage } from './hosting.ts';
import { NativeProcessSession, type NativeSessionOptions } from './session.ts';

const entry = fileURLToPath(new URL('fixtures/worker.js', import.meta.url));
/**
 * Requests get this signal unless they bring their own. Nothing keeps its controller, so it is
 * never aborted.
 */
const { signal } = new AbortController();
let folder: string;
let launches: NativeLaunch[];
let sessions: NativeProcessSession[];

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'qiv-session-'));
  launches = [];
  sessions = [];
  setNativeWorkerHosting({ launch: startPlainly });
});

afterEach(async () => {
  await Promise.all(sessions.map((session) => session.cleanup()));
  setNativeWorkerHosting(undefined);
  rmSync(folder, { recursive: true });
});

function startPlainly(launch: NativeLaunch) {
  launches.push(launch);
  return startPlainWorker(launch);
}

/**
 * The words reach the worker as further arguments and choose how it misbehaves from its start.
 * Options come last and so replace the defaults.
 */
function openSession(options: Partial<NativeSessionOptions> = {}, ...words: string[]) {
  const session = new NativeProcessSession({
    sessionName: 'Played',
    executablePath: process.execPath,
    executableSha256: '',
    executableName: 'Node.js',
    arguments: [entry, folder, ...words],
    runtimePath: folder,
    resources: [],
    workspacePath: folder,
    artifactPath: folder,
    protocolVersion: 1,
    parseReady(line) {
      if ((line as { type?: unknown }).type !== 'ready') throw new Error('not ready');
    },
    parseResponse: (line) => responseOf(line as { requestId: string }),
    maxArtifactBytes: 10,
    logger: { debug: () => undefined },
    ...options,
  });
  sessions.push(session);
  const ask = (method: string, params?: unknown, more: object = {}) =>
    session.request({ method, params, parseResult: (result) => result, signal, ...more });
  return { session, ask };
}

test('one worker answers all requests, and another follows when it dies', async () => {
  const { session, ask } = openSession();
  const [first, second] = await Promise.all([ask('echo', 'a'), ask('echo', 'b')]);
  expect([first, second]).toEqual([
    { id: '1:1', params: 'a' },
    { id: '1:2', params: 'b' },
  ]);
  // Both are asked while the first worker lives. Its crash fails only the request that caused it,
  // and the other is answered by the second worker.
  const [crash, after] = await Promise.allSettled([ask('crash'), ask('echo', 'c')]);
  expect(crash).toMatchObject({ reason: { message: 'Played exited (3).' } });
  expect(after).toMatchObject({ value: { id: '2:4', params: 'c' } });
  await expect(ask('farewell')).resolves.toBe('bye');
  // Recycling ends the worker but not the session, so the next request starts a third one. Only
  // after cleanup are requests refused.
  await session.recycle();
  expect(session.liveGeneration).toBeUndefined();
  // Requests are counted on across workers: farewell was the fifth, so this is the sixth.
  await expect(ask('echo')).resolves.toEqual({ id: '3:6' });
  expect(launches.map(({ commandId }) => commandId)).toEqual(['Played#1', 'Played#2', 'Played#3']);
  await session.cleanup();
  await expect(ask('echo')).rejects.toThrow('Played session is closed.');
});

test('what the worker reports reaches the request that it is about', async () => {
  const { ask } = openSession();
  const events: unknown[] = [];
  const sink = { events: (event: unknown) => events.push(event) };
  await expect(ask('events', undefined, sink)).resolves.toBe('done');
  expect(events).toEqual([1, 3, 4]); // 2 came behind 3
  await expect(ask('issues')).rejects.toMatchObject({ issues: ['wrong'] });
  await expect(ask('both')).rejects.toThrow('Expected exactly one of result or error.');
  // Neither the issues nor the malformed response cost the worker its life: the first one still
  // answers the fourth request.
  await expect(ask('echo')).resolves.toMatchObject({ id: '1:4' });
});

test('a cancelled request is answered by its worker, or ends it', async () => {
  const { session, ask } = openSession();
  // Has the worker running first, so that the 50 milliseconds below fall into the request and not
  // into the start.
  await ask('echo');
  const cancel = async (method: string, cancelMethod?: string) => {
    const controller = new AbortController();
    const answer = ask(method, undefined, { signal: controller.signal, cancelMethod });
    setTimeout(() => controller.abort(new Error('enough')), 50);
    await expect(answer).rejects.toThrow('enough');
  };
  // With a cancel method, the worker is asked to stop and may answer, which keeps it alive.
  await cancel('hang', 'cancel');
  expect(session.liveGeneration).toBe(1);
  // Without one, the worker itself is ended, and the echo after it, the fourth request, goes to
  // the second.
  await cancel('hang');
  await expect(ask('echo')).resolves.toMatchObject({ id: '2:4' });
  await cancel('stuck', 'cancel'); // it never reads on, and is ended after a while
  await expect(ask('echo')).resolves.toMatchObject({ id: '3:6' });
});

test('a worker that takes too long is ended', async () => {
  const { session, ask } = openSession({ requestTimeout: 3000 }); // within which it has to start
  await expect(ask('hang')).rejects.toThrow('Played hang request timed out.');
  expect(session.liveGeneration).toBeUndefined();
  // This worker never says that it is ready, so a short limit does: it runs out in the handshake,
  // before any request is sent.
  const silent = openSession({ requestTimeout: 300 }, 'silent');
  await expect(silent.ask('echo')).rejects.toThrow('Played handshake timed out.');
});

test('lines are taken up to the limit, whole or not', async () => {
  const { ask } = openSession({ maxProtocolLineBytes: 2001 });
  // The limit counts bytes, of which é takes two in UTF-8, and a line of just that size still
  // passes.
  await expect(ask('lineOf', 2001)).resolves.toContain('é');
  const tooLong = 'Played wrote a line of more than 2001 bytes.';
  await expect(ask('lineOf', 2003)).rejects.toThrow(tooLong);
  // A line needn't end to be refused, since its pieces are added up as they arrive.
  await expect(ask('endless')).rejects.toThrow(tooLong);
});

test('private folders are kept out of what is logged', async () => {
  const debug = vi.fn();
  const { session, ask } = openSession({ logger: { debug } });
  await ask('complain', `lost: ${folder}/model.py is gone\n`); // written in two pieces, with the path in both
  // Error output comes by a stream of its own and may arrive after the answer. What is kept has
  // its line end, while the logged text is trimmed.
  await eventually(() => expect(session.stderr).toBe('lost: <private>/model.py is gone\n'));
  expect(debug).toHaveBeenCalledWith('Played: lost: <private>/model.py is gone');
});

test('artifacts are files of the stated size in the folder of the worker', async () => {
  const { session, ask } = openSession();
  const make = async (method: string, params?: object) =>
    session.readArtifact((await ask(method, params)) as never);
  expect(Buffer.from(await make('file', { name: 'a', text: 'mesh' })).toString()).toBe('mesh');
  // Reading an artifact takes it away.
  expect(existsSync(join(folder, 'a'))).toBe(false);
  const wrongSize = 'Played returned an artifact with an invalid size.';
  // The file has 4 bytes where 5 are stated. It is refused before it is read.
  await expect(make('file', { name: 'b', text: 'mesh', byteLength: 5 })).rejects.toThrow(wrongSize);
  // Eleven bytes are one more than the session allows.
  await expect(make('file', { name: 'b', text: '12345678901' })).rejects.toThrow(wrongSize);
  await expect(make('link')).rejects.toThrow('Played returned an invalid artifact file.');
  // A refused artifact isn't removed, and neither is what the link points to.
  expect(existsSync(join(folder, 'link'))).toBe(true);
  writeFileSync(join(folder, 'secret'), 'x');
  // The file exists and its size is right, so only its place can be the reason to refuse it.
  const outside = { artifactPath: '../secret', byteLength: 1 };
  await expect(session.readArtifact(outside)).rejects.toThrow('outside its private directory');
});

test('a worker that ends at once has its files checked', async () => {
  // Seven files, of which the message names five and counts the other 2.
  const damage: RuntimeDamage = { files: [...'abcdefg'], remedy: 'Repair it.' };
  const verify = vi.fn(async (): Promise<RuntimeDamage | undefined> => damage);
  setNativeWorkerHosting({ launch: startPlainly, verify });
  const { ask } = openSession({}, 'exit');
  await expect(ask('echo')).rejects.toThrow(
    `Played exited (7) before it was ready, and re-verifying its runtime at ${folder} found files that differ from their receipt: a, b, c, d, e and 2 more. Repair it.`,
  );
  // With no damage found, the message is the plain one. The pattern is anchored at both ends, so
  // nothing may be added to it.
  verify.mockResolvedValue(undefined);
  await expect(ask('echo')).rejects.toThrow(/^Played exited \(7\)\.$/);
});

test('no more requests wait than can be served in good time', async () => {
  const { ask } = openSession();
  // All 64 are asked before anything is awaited, so they still wait when the next one comes. That
  // one is refused at once, and the queue takes requests again when they are answered.
  const waiting = Array.from({ length: 64 }, () => ask('echo'));
  await expect(ask('echo')).rejects.toThrow('Played request queue exceeds 64 operations.');
  await Promise.all(waiting);
  await expect(ask('echo')).resolves.toBeDefined();
});

/*
 * Runs both ends of the worker service in one process, joined by a message channel, with a copy of
 * the shell as the prepared program. Each test connects, launches a small script and watches its
 * output, its end or the files it writes. Tests that really start a worker are skipped where the
 * sandbox's tools are missing; the refusals at the end need none of them.
 */
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { sha256Hex } from '@zorlen/core';
import { canRun, eventually } from '@zorlen/core/testing';
import { wrapMessagePort } from '@zorlen/rpc';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { NativeLaunch } from '../contract.ts';
import { createRemoteWorkers } from './remote-workers.ts';
import { serveNativeWorkers } from './serve-workers.ts';

const hasSandbox = canRun('bwrap', 'socat', 'rg');
/**
 * Never aborted: it serves the launches that are not meant to be given up.
 */
const { signal } = new AbortController();
let folder: string;
let ports: MessageChannel;

beforeEach(() => {
  // The temporary folder can itself be a symlink, as on macOS, so its real path is taken before
  // folders are compared.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'qiv-hosting-')));
  ports = new MessageChannel();
  // "store" holds programs and "own" belongs to the asker, while "other" lies outside both and
  // serves as a forbidden folder.
  for (const name of ['store/sh', 'own/workspace', 'own/artifacts', 'other']) {
    mkdirSync(join(folder, name), { recursive: true });
  }
  copyFileSync('/bin/sh', join(folder, 'store/sh/sh'));
});

afterEach(() => {
  ports.port1.close();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * Port 1 is the serving side and port 2 the asking side, so closing port 2 stands for an asker
 * that goes away.
 */
function connect(options?: { readonly maxResidentBytes: number }) {
  serveNativeWorkers(wrapMessagePort(ports.port1), {
    store: join(folder, 'store'),
    temporaryFolder: join(folder, 'own'),
    programsReady: Promise.resolve(),
    ...options,
  });
  return createRemoteWorkers(wrapMessagePort(ports.port2));
}

/**
 * The digest is taken from the copied shell, so a launch passes the check unless a test changes
 * it.
 */
function launchOf(script: string): NativeLaunch {
  const runtimePath = join(folder, 'store/sh');
  const executablePath = join(runtimePath, 'sh');
  return {
    executablePath,
    executableSha256: sha256Hex(readFileSync(executablePath)),
    executableName: 'Shell',
    arguments: ['-c', script],
    runtimePath,
    resources: [],
    workspacePath: join(folder, 'own/workspace'),
    artifactPath: join(folder, 'own/artifacts'),
    commandId: 'Shell#1',
  };
}

test.skipIf(!hasSandbox)('a process that may start no programs has a worker', async () => {
  const workers = connect();
  // Covers input, both outputs and the exit code at once; three million bytes are far more than a
  // single pipe buffer holds, so they have to arrive in pieces.
  const script = `read word; echo "got $word" >&2; head -c 3000000 /dev/zero; exit 4`;
  const worker = await workers.launch(launchOf(script), signal);
  let zeros = 0;
  let said = '';
  worker.stdout.on('data', (chunk) => (zeros += chunk.length));
  worker.stderr.on('data', (chunk) => (said += chunk));
  worker.stdin.write('flour\n');
  expect(await worker.ended).toEqual({ exitCode: 4 });
  // The last chunks may be delivered after the end is told, hence the repeated look.
  await eventually(() => expect([zeros, said]).toEqual([3_000_000, 'got flour\n']));
});

test.skipIf(!hasSandbox)('a worker ends when it is told, and when its asker goes', async () => {
  const workers = connect();
  // With "sh -c script name" the name becomes $0, so each worker beats into a file of its own in
  // its home folder.
  const beating = `while :; do date +%N > "$HOME/$0"; done`;
  const start = (name: string) => {
    const launch = launchOf(beating);
    return workers.launch({ ...launch, arguments: [...launch.arguments, name] }, signal);
  };
  // Fifty looks, 10 milliseconds apart, take at least half a second. A loop that still ran would
  // have written a new time by then.
  const hasStopped = async (name: string) => {
    const beat = () => readFileSync(join(folder, 'own/artifacts', name), 'utf8');
    const last = beat();
    for (let look = 0; look < 50; look += 1) {
      await new Promise((resolve) => setTimeout(resolve, 10));
      expect(beat()).toBe(last);
    }
  };
  const [told, left] = await Promise.all([start('told'), start('left')]);
  // Both must have written once, or a worker that never started would pass for one that has
  // stopped.
  for (const name of ['told', 'left']) {
    await eventually(() => expect(existsSync(join(folder, 'own/artifacts', name))).toBe(true));
  }
  expect(await left.sampleResident!()).toBeGreaterThan(100_000);
  await told.terminate();
  await told.ended;
  ports.port2.close();
  // Nothing tells when the worker of a lost asker has ended, so the whole check is repeated until
  // it holds.
  await eventually(() => hasStopped('left'));
  await hasStopped('told');
});

test.skipIf(!hasSandbox)('no worker is left of a start that was given up', async () => {
  const workers = connect();
  const beating = launchOf(`while :; do date +%N > "$HOME/given-up"; done`);
  // The signal is aborted before the launch is even asked for, the earliest moment at which a
  // start can be given up.
  const givenUp = workers.launch(beating, AbortSignal.abort(new Error('given up')));
  await expect(givenUp).rejects.toThrow('given up');
  // By the time that another one has run, the first would have written.
  expect(await (await workers.launch(launchOf('sleep 0.3'), signal)).ended).toEqual({
    exitCode: 0,
  });
  expect(existsSync(join(folder, 'own/artifacts/given-up'))).toBe(false);
});

// Any process exceeds one byte, and cat waits for input that nobody sends, so it lives until its
// memory is sampled. The limit reads "0.0 GB" because 1 / 1024 ** 3 is rounded to one decimal.
test.skipIf(!hasSandbox)('a worker that takes too much memory is ended', async () => {
  const worker = await connect({ maxResidentBytes: 1 }).launch(launchOf('cat'), signal);
  const message = 'The model took more than 0.0 GB of memory.';
  expect(await worker.ended).toMatchObject({ error: { message } });
});

test.runIf(hasSandbox && process.platform === 'linux')(
  'where memory runs out, the system ends a worker before the pages of a browser',
  async () => {
    // Linux prefers to end processes with a higher oom_score_adj; the worker prints its own.
    const worker = await connect().launch(launchOf('cat /proc/self/oom_score_adj'), signal);
    expect(Number(await text(worker.stdout))).toBeGreaterThan(300);
  },
);

test('only prepared programs run, and only in the folder of their asker', async () => {
  const workers = connect();
  const launch = launchOf('');
  // Each case changes one folder of a launch that is otherwise in order. The store as a whole is
  // refused too: a runtime has to be a folder within it.
  for (const wrong of [
    { runtimePath: '/usr/bin' },
    { runtimePath: join(folder, 'store') },
    { runtimePath: join(folder, 'store/sh/../../other') },
    { workspacePath: join(folder, 'other') },
    { artifactPath: join(folder, 'own/../other') },
  ]) {
    // A case has a single member, so its first value is the folder that the message must name.
    const folderName = Object.values(wrong)[0]!;
    await expect(workers.launch({ ...launch, ...wrong }, signal)).rejects.toThrow(
      `A native worker may not use the folder ${folderName}.`,
    );
  }
  await expect(workers.verify('/etc', signal)).rejects.toThrow('may not use the folder /etc');
  // An allowed folder without a receipt is no error: the answer lists the receipt as the file at
  // fault.
  await expect(workers.verify(launch.runtimePath, signal)).resolves.toMatchObject({
    files: ['receipt.json'],
  });
  // Still 64 hex digits, so it has the form of a digest and fails only when compared with the
  // file.
  const damaged = { ...launch, executableSha256: 'f'.repeat(64) };
  await expect(workers.launch(damaged, signal)).rejects.toThrow('Shell failed its SHA-256');
});

/*
 * Tests how processes and installations share one store, using real child processes, kills and
 * folders on disk. `prepareInProcess` runs the fixture program in a process of its own; hosts
 * opened on the same store then prepare, verify and collect garbage, and the tests look into its
 * folders. What has lost its owner goes only once it is old, so tests that expect closures to
 * vanish call `age` first.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, readdir, rm, utimes, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { text } from 'node:stream/consumers';
import { createRandom } from '@zorlen/core/testing';
import { expect, test } from 'vitest';
import { pluginOf } from './fixtures/plugin-of.ts';
import { archive, files, rootOf, seal, worker } from './fixtures/small-runtime.ts';
import { seedWith, testFolder, testHost } from './fixtures/test-host.ts';

const { signal } = new AbortController();
const selection = { package: '@test/small' };
const program = join(import.meta.dirname, 'fixtures/prepare-in-process.ts');

function prepareInProcess(...args: string[]) {
  const child = spawn(process.execPath, [program, ...args], {
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
  });
  // Both pipes are read from the start, since a child blocks once an unread pipe is full. The exit
  // code is dropped, so `said` also resolves for a killed child; error output is joined on, so
  // that a failed comparison with 'ready' shows it.
  const ended = Promise.all([text(child.stdout!), text(child.stderr!), once(child, 'exit')]);
  const begun = once(child, 'message');
  return { child, begun, said: ended.then(([out, errors]) => `${out}${errors}`.trim()) };
}

test('installations prepare at once, and lose neither files nor what they use', async () => {
  const [store, seed] = [await testFolder(), await seedWith(archive, worker)];
  const installations = [await testFolder(), await testFolder()];
  const runs = [...installations, ...installations].map((path) =>
    prepareInProcess(store, seed, path),
  );
  expect(await Promise.all(runs.map(({ said }) => said))).toEqual(runs.map(() => 'ready'));
  expect(await readdir(join(store, 'staging'))).toEqual([]);

  const plugins = [pluginOf({ runtime: files, worker: files.slice(1) }, { seal })];
  for (const hostPath of installations) {
    const { host } = await testHost({ plugins, store, hostPath });
    expect(await host.inspectLaunch(selection)).toMatchObject({ status: 'ready' });
    expect(await host.verify({ ...selection, signal })).toMatchObject(
      [0, 1].map(() => ({ status: 'intact' })),
    );
  }
  // New closures would stay anyway, so without this step `closures: 0` would prove nothing about
  // the link of the other installation.
  await age(store);
  await rm(installations[0]!, { recursive: true });
  const { host } = await testHost({ plugins, store, hostPath: installations[1]! });
  expect(await host.collectGarbage({ signal })).toMatchObject({ links: 1, closures: 0 });
  await rm(installations[1]!, { recursive: true });
  expect(await host.collectGarbage({ signal })).toMatchObject({ links: 1, closures: 2, blobs: 2 });
});

test('a preparation that is killed at any moment is taken up by the next one', async () => {
  const seed = await seedWith(archive, worker);
  const random = createRandom(7);
  const plugins = [pluginOf({ runtime: files, worker: files.slice(1) }, { seal })];
  const store = await testFolder();
  // An undisturbed run in a store of its own measures the time from the first message to the end.
  // The kills are drawn from that span, so that they fall into the work and not into the start of
  // Node.
  const whole = prepareInProcess(await testFolder(), seed);
  await whole.begun;
  const begun = performance.now();
  expect(await whole.said).toBe('ready');
  const milliseconds = Math.ceil(performance.now() - begun);
  for (let kill = 0; kill < 5; kill += 1) {
    const run = prepareInProcess(store, seed);
    await run.begun;
    const timer = setTimeout(() => run.child.kill('SIGKILL'), random(milliseconds));
    // Waits for the exit, so that the owner's process is gone before a host looks at what it left.
    await run.said;
    clearTimeout(timer);
    const { host } = await testHost({ plugins, store, seed });
    // Nothing is aged here: what lies in staging has to go because its owner is dead.
    await host.collectGarbage({ signal });
    expect(await leftIn(join(store, 'staging'))).toEqual([]);
    rootOf(await host.prepare({ ...selection, signal }));
    const reports = await host.verify({ ...selection, signal });
    expect(reports.map(({ status }) => status)).toEqual(['intact', 'intact']);
    // Makes the next round produce the files again, so that its kill has work to interrupt.
    await rm(join(store, 'closures'), { recursive: true });
    await rm(join(store, 'blobs'), { recursive: true });
  }
});

test('only what is old and belongs to nobody is collected', async () => {
  const plugins = [pluginOf({ runtime: files })];
  const { host, store } = await testHost({ plugins, seed: await seedWith(archive, worker) });
  rootOf(await host.prepare({ ...selection, signal }));
  const [link = ''] = await readdir(join(store, 'links'));
  await rm(join(store, 'links', link));
  await mkdir(join(store, 'staging/elsewhere'), { recursive: true });
  const owner = { pid: 1, hostname: 'elsewhere' };
  await writeFile(join(store, 'staging/elsewhere/owner.json'), JSON.stringify(owner));
  // The closure has lost its link and the staging folder's owner is on another host, yet both are
  // new, so neither may go.
  expect(await host.collectGarbage({ signal })).toMatchObject({ closures: 0, staging: 0 });

  await age(store);
  await mkdir(join(store, 'links', link)); // as little to be read as a link on a broken disk
  // A link that can't be read may still name a closure, so the collection must fail before it
  // deletes the one that is now old.
  await expect(host.collectGarbage({ signal })).rejects.toThrow('EISDIR');
  expect(await readdir(join(store, 'closures'))).toHaveLength(1);
  await rm(join(store, 'links', link), { recursive: true });
  // Three collections race for one closure. Which of them counts it is open, so the highest count
  // is compared.
  const summaries = await Promise.all([1, 2, 3].map(() => host.collectGarbage({ signal })));
  expect(Math.max(...summaries.map(({ closures }) => closures))).toBe(1);
  expect(Math.max(...summaries.map(({ freedBytes }) => freedBytes))).toBeGreaterThan(
    archive.length,
  );
  for (const name of ['closures', 'staging', 'blobs/sha256']) {
    expect(await readdir(join(store, name)), name).toEqual([]);
  }
});

/** A kill may come before an attempt has said whose its folder is. Then the folder is empty, and waits to be old. */
async function leftIn(staging: string): Promise<string[]> {
  // Of `a`, `a/owner.json` and `a/data`, only `a/data` counts as left over. A missing staging
  // folder counts as empty.
  const paths = await readdir(staging, { recursive: true }).catch(() => []);
  return paths.filter((path) => dirname(path) !== '.' && !path.endsWith('owner.json'));
}

/** Makes everything in the store two days old. */
async function age(store: string): Promise<void> {
  // `utimes` takes seconds, so two days are 172,800. Direct entries of the three folders get this
  // time; links keep theirs.
  const then = Date.now() / 1000 - 2 * 24 * 60 * 60;
  for (const folder of ['closures', 'staging', 'blobs/sha256']) {
    const names = await readdir(join(store, folder));
    await Promise.all(names.map((name) => utimes(join(store, folder, name), then, then)));
  }
}

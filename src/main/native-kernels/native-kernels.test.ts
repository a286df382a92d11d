/*
 * Runs the kernels against fixture packages, with a new temporary folder for each test. Most tests
 * go through NativeKernels, which prepares in a thread, and read the frames and events that it
 * hands out; the others call prepareKernel with a made-up host, or the command line within this
 * process. Several tests build on their own earlier steps: a kernel is prepared, then its files or
 * the environment are changed, and a second instance over the same folder has to cope.
 */
import { existsSync } from 'node:fs';
import { mkdir, mkdtemp, readFile, realpath, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { NativeKernelsFrame } from '@zorlen/types';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { desktopNativeDeployments } from './fixtures/deployments.ts';
import { readPlugins } from './declared-kernels.ts';
import { NativeKernels, type PreparationNews } from './native-kernels.ts';
import { runPrepareCommand } from './prepare-command.ts';
import { prepareKernel } from './prepare-kernel.ts';

const deployments = new URL('./fixtures/deployments.ts', import.meta.url).href;
/**
 * The real path is taken because the temporary folder can lie behind a symbolic link, as on macOS,
 * and the tests compare whole paths.
 */
let folder: string;
beforeEach(async () => {
  folder = await realpath(await mkdtemp(join(tmpdir(), 'qiv-kernels-')));
  // Vitest runs a function that beforeEach returns once the test is over.
  return () => rm(folder, { recursive: true, force: true });
});

/**
 * What is in choice replaces the defaults, as it is spread last. A second call within a test acts
 * as the next start of the application, since both share the folder.
 */
function open(choice = {}) {
  const frames: NativeKernelsFrame[] = [];
  const events: string[] = [];
  const kernels = new NativeKernels({
    store: join(folder, 'store'),
    made: join(folder, 'made'),
    hostPath: folder,
    deployments,
    post: (frame) => frames.push(frame),
    log: { log: (_level, event) => events.push(event) },
    ...choice,
  });
  onTestFinished(() => kernels.dispose());
  return { kernels, frames, events };
}

test('a kernel is prepared for all who ask, found at the next start, and repaired', async () => {
  const { kernels, frames, events } = open();
  await kernels.start();
  expect(frames).toEqual([{ type: 'native-kernels', store: join(folder, 'store'), kernels: [] }]);
  // The broken package among the fixtures causes the first event. It keeps neither the start nor
  // the other packages from going on.
  expect(events).toEqual(['native.package', 'native.store', 'native.gc']);

  const news: PreparationNews[] = [];
  kernels.onNews((one) => news.push(one));
  const onProgress = vi.fn();
  const ready = { status: 'ready', kernel: 'small' };
  // Both calls come before the thread has answered, so the second gets the promise that the first
  // put into the map of running preparations. That is why just one ready state is told below.
  const asked = [kernels.prepare('small', onProgress), kernels.prepare('small')];
  expect(await Promise.all(asked)).toEqual([ready, ready]);
  expect(onProgress).toHaveBeenCalledWith(expect.objectContaining({ status: 'preparing' }));
  expect(news.filter(({ state }) => state.status === 'ready')).toHaveLength(1);
  const [entry] = frames.at(-1)!.kernels;
  expect(entry).toMatchObject({ kernel: 'small', extensions: ['small'] });

  const later = open();
  await later.kernels.start();
  expect(later.frames).toEqual([frames.at(-1)]);
  const file = join((entry as { closure: { root: string } }).closure.root, 'bin/deployments.ts');
  const whole = await readFile(file, 'utf8');
  // The kernel still counts as ready at this point, so prepare takes the path that verifies and
  // repairs.
  await writeFile(file, 'damaged');
  expect(await later.kernels.prepare('small')).toEqual(ready);
  expect(await readFile(file, 'utf8')).toBe(whole);

  // The names come from the packages with a manifest first, then from those that make theirs here.
  // So made is listed although nothing has been made for it.
  expect(await kernels.prepare('other')).toMatchObject({
    status: 'failed',
    code: 'UNKNOWN_KERNEL',
    message: "No native kernel is called 'other'. Kernels that can be prepared: small, made.",
  });
});

test('a kernel whose manifest is made here is prepared, follows updates, and gets lost files again', async () => {
  const { kernels } = open();
  await kernels.start();
  // The variables are changed before each call of prepare, because the thread that reads them is
  // started by that call.
  vi.stubEnv('MADE_OBSTACLE', 'Something is missing.');
  onTestFinished(() => void vi.unstubAllEnvs());
  const refusal = { status: 'blocked', kernel: 'made', message: 'Something is missing.' };
  expect(await kernels.prepare('made')).toMatchObject(refusal);
  // The obstacle goes away before acquisition is locked, so the next refusal can only come from
  // the lock.
  vi.stubEnv('MADE_OBSTACLE', undefined);
  vi.stubEnv('QIV_ACQUISITION', 'locked');
  const locked = { status: 'blocked', message: expect.stringContaining('QIV_ACQUISITION=locked') };
  expect(await kernels.prepare('made')).toMatchObject(locked);
  vi.stubEnv('QIV_ACQUISITION', undefined);
  const onProgress = vi.fn();
  const ready = { status: 'ready', kernel: 'made' };
  expect(await kernels.prepare('made', onProgress)).toEqual(ready);
  // The fixture declares 2,000,000 bytes, and the count that its maker tells is passed on as
  // completedBytes, capped at that total.
  const downloading = { phase: 'downloading', completedBytes: 1_000_000, totalBytes: 2_000_000 };
  expect(onProgress).toHaveBeenCalledWith(expect.objectContaining(downloading));
  expect(existsSync(join(folder, 'made/made/library'))).toBe(false); // the store has it

  vi.stubEnv('MADE_SCRIPT', 'second');
  const updated = open();
  await updated.kernels.start();
  // The first frame refuses the kernel, whose manifest has changed since it was prepared. The
  // second has the closure with the new script.
  const [meanwhile, afterwards] = updated.frames.map((frame) => frame.kernels);
  expect(meanwhile).toMatchObject([
    { kernel: 'made', refusal: expect.stringContaining('no download') },
  ]);
  const [entry] = afterwards as readonly { readonly closure: { readonly root: string } }[];
  const root = entry!.closure.root;
  expect(await readFile(join(root, 'bin/script'), 'utf8')).toBe('second');

  // The downloads went when the kernel became ready, and now the blobs go too, so the library
  // can't be restored from what is here. For this case prepareDeclaredKernel makes the manifest a
  // second time.
  await rm(join(folder, 'store/blobs'), { recursive: true });
  await rm(join(root, 'bin/library'));
  expect(await updated.kernels.prepare('made')).toEqual(ready);
  expect(await readFile(join(root, 'bin/library'), 'utf8')).toContain('desktopNativeDeployments');
});

test('a kernel whose damage can’t be repaired isn’t called ready', async () => {
  const plugins = await readPlugins(desktopNativeDeployments, {
    made: folder,
    // The broken package is reported here as well, which doesn't matter to this test.
    log: () => undefined,
  });
  const damaged = { package: '@test/small', dependency: 'runtime', dependencyFiles: ['tool'] };
  const host: Parameters<typeof prepareKernel>[0] = {
    inspectLaunch: async () => ({ status: 'ready', closures: {} }),
    verify: async () => [{ ...damaged, status: 'stale', files: ['bin/tool'] }],
    // This would answer ready, so the test only passes if the stale report ends the attempt
    // before.
    prepare: async () => ({ status: 'ready', attemptId: '1', receipts: {} }),
  };
  const { signal } = new AbortController();
  const request = { kernel: 'small', signal, onProgress: () => undefined };
  expect(await prepareKernel(host, plugins, request)).toMatchObject({
    status: 'failed',
    code: 'DOWNLOAD_FAILED',
    message: expect.stringContaining('runtime closure of @test/small is damaged (bin/tool)'),
  });
});

test('kernel hosts learn why no kernel can be had', async () => {
  // A file stands where the folder of the store should be, which gives the EEXIST below. The frame
  // still names small, so that hosts can tell the reason. The kernel made has no manifest yet and
  // is left out.
  const store = join(folder, 'file');
  await writeFile(store, '');
  const { kernels, frames, events } = open({ store });
  await kernels.start();
  const [frame] = frames as [NativeKernelsFrame];
  expect(frame).toMatchObject({ store, kernels: [{ kernel: 'small', extensions: ['small'] }] });
  expect(frame.kernels[0]).toMatchObject({
    refusal: expect.stringContaining(`Qiv could not open its dependency store at ${store}: EEXIST`),
  });
  expect(events).toEqual(['native.package', 'native.store']);
});

test('the end of the application stops a preparation', async () => {
  const { kernels } = open();
  // The thread is started before prepare returns its promise, so dispose already finds it. Its
  // exit then settles the promise.
  const prepared = kernels.prepare('small');
  await kernels.dispose();
  expect(await prepared).toMatchObject({
    status: 'failed',
    message: 'The preparation has ended before it was done.',
  });
});

test('kernels are prepared from the command line', async () => {
  const said: string[] = [];
  for (const output of ['log', 'error'] as const) {
    vi.spyOn(console, output).mockImplementation((line) => said.push(line));
  }
  vi.spyOn(process.stderr, 'write').mockReturnValue(true);
  onTestFinished(() => void vi.restoreAllMocks());
  await mkdir(join(folder, 'store'));
  const [store, made] = [join(folder, 'store'), join(folder, 'made')];
  const places = { store, made, hostPath: folder, deployments };
  const run = async (...args: string[]) => {
    // The array is emptied in place, since the spies keep pushing to this same one.
    said.length = 0;
    const exitCode = await runPrepareCommand(args, { userData: folder }, places);
    // Runs that read the packages also print the error of the broken one, which is dropped here.
    return [exitCode, ...said.filter((line) => !line.includes('@test/broken'))];
  };
  const absent = ['@test/small runtime: absent, 0.0 MB', '@test/made: absent, 2.0 MB'];
  expect(await run()).toEqual([0, ...absent]);
  expect(await run('small')).toEqual([0, 'small is ready.']);
  const checked = ['@test/small runtime: intact', '@test/made: absent'];
  expect(await run('--verify')).toEqual([0, ...checked]);
  expect(await run('made', '--verify')).toEqual([0, '@test/made: absent']);
  expect(await run('--gc')).toEqual([0, 'Removed 0 unused runtimes: 0.0 MB are free again.']);
  expect(await run('other')).toEqual([1, expect.stringContaining("called 'other'")]);
  expect(await run('--gc', 'small')).toEqual([1, expect.stringContaining('Usage:')]);
});

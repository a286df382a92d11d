/*
 * Puts a serving bundler and its client at the two ends of one message channel, within a single
 * process, and checks what a VM gets through them. Two sets of files are kept apart: the VM's own
 * main.js exports "itself", the served texts export something else, so the exported value tells
 * who bundled. The tests connect a fresh pair, bundle and execute through run(), and change files,
 * modules, clock or server in between.
 */
import { sha256Hex } from '@zorlen/core';
import { wrapMessagePort } from '@zorlen/rpc';
import type { SourceBundle } from '@zorlen/runtime';
import { expect, onTestFinished, test, vi } from 'vitest';
import { projectOf } from '../fixtures/project-of.ts';
import { createBundlerModuleVm } from '../module-vm.ts';
import { createRemoteBundler } from './remote-bundler.ts';
import { serveBundler, type BundlerFiles } from './serve-bundler.ts';

const { signal } = new AbortController();
const bytesOf = (text: string) => new TextEncoder().encode(text);

/** A model VM that knows no files by itself, and the bundler that has them. */
async function connect(texts: Record<string, string>, changed: Partial<BundlerFiles> = {}) {
  const files: BundlerFiles = {
    // Characters count as bytes here, which holds as long as the texts are ASCII.
    stat: (path) => (path in texts ? { type: 'file', size: texts[path]!.length } : undefined),
    readFile: (path) => bytesOf(texts[path]!),
    writeFile: async () => undefined,
    ...changed,
  };
  const { port1, port2 } = new MessageChannel();
  const server = serveBundler(wrapMessagePort(port1), files);
  const bundleSources = createRemoteBundler(wrapMessagePort(port2));
  onTestFinished(() => server.dispose('The test is over.'));
  const filesystem = Object.assign(await projectOf({ 'main.js': 'export const by = "itself";' }), {
    bundleSources,
  });
  const vm = createBundlerModuleVm({ filesystem, acquisition: 'locked' });
  return {
    vm,
    server,
    async run() {
      const bundle = (await vm.bundle({ entryPath: 'main.js' }, signal)) as SourceBundle;
      // A failed bundle becomes a rejection with its first message, which is what the first test
      // waits for.
      if (!bundle.success) throw new Error(bundle.issues[0]?.message);
      const run = await vm.execute(bundle.code, signal);
      return { ...bundle, exports: run.success && run.value };
    },
  };
}

test('a model is bundled by whoever has its files, with the libraries that are offered here', async () => {
  const texts = {
    'main.js': `import { by } from './by.js'; import solids from 'solids'; export { by, solids };`,
    'by.js': `export const by = "others";`,
  };
  const { vm, run } = await connect(texts);
  await expect(run()).rejects.toThrow("'solids' is not available");
  // Registered after the first attempt: the client sends a module with the next bundle call if it
  // hasn't sent that same object yet.
  vm.registerModule('solids', { code: 'export default "a library";' });
  const { exports, hashes, dependencies } = await run();
  expect(exports).toEqual({ by: 'others', solids: 'a library' });
  expect(dependencies).toEqual(['by.js', 'main.js']);
  expect(hashes).toEqual({
    'by.js': sha256Hex(bytesOf(texts['by.js'])),
    'main.js': sha256Hex(bytesOf(texts['main.js'])),
  });
});

test('a file that is renamed while it is bundled is found under its new name', async () => {
  const texts: Record<string, string> = {
    'main.js': `import { by } from './by'; export { by };`,
    'by.ts': 'export const by: string = "others";',
  };
  const { run } = await connect(texts, {
    // './by' is first found as by.ts, and reading that fails. As stat no longer finds it either,
    // the server starts over with fresh stats and comes upon by.js.
    readFile(path) {
      if (path === 'by.ts') {
        texts['by.js'] = 'export const by = "its new name";';
        delete texts['by.ts'];
        throw new Error('It is gone.');
      }
      return bytesOf(texts[path]!);
    },
  });
  expect(await run()).toMatchObject({ exports: { by: 'its new name' } });
});

test('whoever has lost the bundler bundles by itself', async () => {
  const { run, server } = await connect({ 'main.js': 'export const by = "others";' });
  expect(await run()).toMatchObject({ exports: { by: 'others' } });
  // This closes the channel, so the client answers undefined and the VM turns to its own main.js.
  server.dispose('It has ended.');
  expect(await run()).toMatchObject({ exports: { by: 'itself' } });
});

test('a bundler that stood still for minutes bundles afterwards', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { run } = await connect({ 'main.js': 'export const by = "others";' });
  await run();
  // The loop never yields, so no message can be delivered during these ten minutes. A shorter
  // liveness bound would run out here, and the last run would give "itself".
  for (let minute = 0; minute < 10; minute += 1) vi.advanceTimersByTime(60_000); // no sign of life arrives meanwhile
  expect(await run()).toMatchObject({ exports: { by: 'others' } });
});

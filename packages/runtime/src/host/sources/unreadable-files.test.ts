/*
 * Runs a whole host on a file whose bytes can't be read although its hash can. The evaluation has
 * to fail with the reason of the read, and a later one has to succeed once reading works, though
 * no hash has changed in between. Both ways of reading are covered: a kernel that reads the file
 * itself, and one that goes through a bundler backed by the file system.
 */
import { CodedError, sha256Hex } from '@zorlen/core';
import { expect, test } from 'vitest';
import type { KernelOperations } from '../../contracts/kernel.ts';
import type { WorkerFileSystem } from '../../contracts/worker-file-system.ts';
import { adaptInlineFileSystem } from '../../memory-file-system/index.ts';
import { defineBundler, defineKernel } from '../../plugins/capability-factories.ts';
import { startHost } from '../fixtures/start-host.ts';
import { readFileBy } from './read-bytes.ts';

const reason = `EACCES: permission denied, open 'a.txt'`;

/** Reads its model before it builds, either by itself or by its bundler. */
const kernelReading = (read: 'alone' | 'bundled') => {
  const operations: KernelOperations<null, unknown> = {
    initialize: () => null,
    describe: () => ({ success: false, issues: [] }),
    async resolve({ entryPath }, { bundler, filesystem }) {
      if (read === 'bundled') return bundler.resolveDependencies(entryPath);
      // The failed read is swallowed so that resolving still names the file as a dependency; the
      // same read fails again in `evaluate`, where its error becomes the result.
      await filesystem.readFile(entryPath).catch(() => undefined); // the build tells
      return { resolved: [entryPath], unresolved: [] };
    },
    async evaluate({ entryPath }, { bundler, filesystem }) {
      if (read === 'alone') return { handle: await filesystem.readFile(entryPath, 'utf8') };
      const bundle = await bundler.bundle(entryPath);
      // Passes on the bundler's first issue as the error, so that both variants end in the same
      // message.
      if (!bundle.success) throw new Error(bundle.issues[0]?.message);
      return { handle: bundle.code };
    },
    render: ({ handle }) => ({ content: `<svg>${handle}</svg>` }),
    export: () => ({ files: [] }),
  };
  return defineKernel({
    id: 'script',
    extensions: ['txt'],
    version: '1',
    views: { drawing: { title: 'Drawing', mimeType: 'image/svg+xml' } },
    exports: {},
    operations: async () => operations as KernelOperations,
  });
};

/** Has the one that the files bring along do the work, as in the application. */
const bundler = defineBundler({
  id: 'remote',
  extensions: ['txt'],
  // What is returned here comes back as the last argument of `bundle`, which is how that reaches
  // `bundleSources`.
  initialize: (_, { filesystem }) => filesystem,
  async bundle({ entryPath }, { signal }, filesystem) {
    const request = { entryPath, modules: new Map(), locked: false };
    return (await filesystem.bundleSources!(request, signal))!;
  },
  execute: () => Promise.reject(new Error('not needed')),
  forgetExecution: () => undefined,
  registerModule: () => undefined,
});

test.for(['alone', 'bundled'] as const)(
  'a file that may not be read is named as the cause, and is no change: read %s',
  async (read) => {
    // Shared by `readFile` and `bundleSources` below, so one assignment unlocks both ways of
    // reading.
    let isLocked = true;
    const { client } = await startHost({
      files: { 'a.txt': 'a' },
      runtime: { kernels: [kernelReading(read)()], bundlers: [bundler()] },
      openFileSystem(files): WorkerFileSystem {
        const filesystem = adaptInlineFileSystem(files); // which still knows the hash
        const readFile = readFileBy(async (path) => {
          if (isLocked && path === 'a.txt') throw new CodedError('EACCES', reason);
          return filesystem.readFile(path);
        });
        return {
          ...filesystem,
          readFile,
          async bundleSources() {
            // While locked, the file is listed as unresolved and has no hash, since its contents
            // were never seen.
            const files = { dependencies: [], unresolvedPaths: ['a.txt'], issues: [], hashes: {} };
            if (!isLocked) {
              const hashes = { 'a.txt': sha256Hex(await filesystem.readFile('a.txt')) };
              return { ...files, success: true, code: 'a', unresolvedPaths: [], hashes };
            }
            const issue = { message: reason, code: 'BUNDLER_FAILED', type: 'compilation' } as const;
            return { ...files, success: false, issues: [{ ...issue, severity: 'error' }] };
          },
        };
      },
    });
    const document = client.open({ source: { path: 'a.txt' } });
    expect(await document.evaluation()).toMatchObject({
      evaluation: { success: false, issues: [{ message: reason }] },
    });
    // The bytes stay as they are, so nothing that compares hashes can notice this. The update must
    // build again instead of giving back the earlier failure.
    isLocked = false;
    const again = await document.update({ parameters: { width: 1 } });
    expect(again).toMatchObject({ evaluation: { success: true } });
  },
);

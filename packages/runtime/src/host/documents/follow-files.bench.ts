// Prints how long it takes from the moment at which a watch tells of a saved file until the kernel builds the model
// again, in a project of 500 files on disk that the host reaches over a bridge.
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { NodeFsProvider, serveRuntimeFileSystem } from '@zorlen/filesystem';
import { wrapMessagePort } from '@zorlen/rpc';
import { createUtilityRuntimeClient } from '../../client/index.ts';
import type { KernelOperations } from '../../contracts/kernel.ts';
import { defineKernel } from '../../plugins/capability-factories.ts';
import { createWorkerFileSystemProxy } from '../channel/file-system-proxy.ts';
import { createDocumentWorkerDispatcher } from '../channel/dispatcher.ts';

/**
 * An even count, as the middle value is read at `edits / 2`.
 */
const edits = 50;
/**
 * The files are spread over 20 folders: index 27 becomes "part-7/27.txt".
 */
const paths = Array.from({ length: 500 }, (_, index) => `part-${index % 20}/${index}.txt`);
const folder = await mkdtemp(join(tmpdir(), 'qiv-follow-'));
for (const path of paths) {
  // The trailing ".." turns the path of the file into that of its folder. Most folders exist
  // already by then, which `recursive` tolerates.
  await mkdir(join(folder, path, '..'), { recursive: true });
  // Repeating the path gives every file a text of its own, so no two have the same content.
  await writeFile(join(folder, path), path.repeat(300));
}

/**
 * Replaced before each edit. The kernel resolves whichever one is current, and resolving it a
 * second time has no effect.
 */
let evaluated = Promise.withResolvers<number>();
const operations: KernelOperations<null, string> = {
  initialize: () => null,
  // Naming all 500 files as read makes a change to any of them concern the model.
  resolve: () => ({ resolved: paths, unresolved: [] }),
  describe: () => ({ success: false, issues: [] }),
  evaluate: async ({ entryPath }, { filesystem }) => {
    // The clock is read as the evaluation begins, so the kernel's own work isn't part of the
    // measurement.
    evaluated.resolve(performance.now());
    return { handle: await filesystem.readFile(entryPath, 'utf8') };
  },
  render: ({ handle }) => ({ content: handle }),
  export: () => ({ files: [] }),
};
const kernel = defineKernel({
  id: 'text',
  extensions: ['txt'],
  version: '1',
  views: {},
  exports: {},
  operations: async () => operations as KernelOperations,
});

const provider = new NodeFsProvider(folder);
/**
 * One channel carries the file system and the other carries the client's calls, though both ends
 * of each live in this process.
 */
const files = new MessageChannel();
const server = serveRuntimeFileSystem(provider, wrapMessagePort(files.port1));
const { port1, port2 } = new MessageChannel();
const host = createDocumentWorkerDispatcher({
  port: wrapMessagePort(port1),
  runtime: { kernels: [kernel()] },
  openFileSystem: () => createWorkerFileSystemProxy({ port: wrapMessagePort(files.port2) }),
});
const client = createUtilityRuntimeClient({
  origin: 'bench',
  wrappedPort: wrapMessagePort(port2),
});
const document = client.open({ source: { path: paths[0]! } });
await document.evaluation();
await wait(500); // the first look at all files

let heard = 0;
/**
 * This second watch sits directly on the provider, without the bridge, and gives the start of the
 * measurement. Zero stands for nothing heard yet, so `||=` keeps the first event of an edit.
 */
const endWatch = await provider.watch({ paths: [''], recursive: true }, () => {
  heard ||= performance.now();
});
const times: number[] = [];
for (let edit = 0; edit < edits; edit += 1) {
  // Both have to be reset before the write, or an answer to it could be lost or counted from an
  // older event.
  evaluated = Promise.withResolvers();
  heard = 0;
  // Steps of 7 give each edit another file; the last is index 49 * 7 = 343, well within the 500.
  await writeFile(join(folder, paths[edit * 7]!), `${edit}`);
  times.push((await evaluated.promise) - heard);
  // The pause lets late events of this edit pass before `heard` is set to zero for the next one.
  await wait(30);
}
// Without a comparison the numbers would be sorted as strings.
times.sort((a, b) => a - b);
console.log(
  `a saved file: ${times[edits / 2]!.toFixed(1)} ms in the middle, ${times.at(-1)!.toFixed(1)} ms at most`,
);

// The watch and the client end before what serves them, and the folder is removed once the
// provider is disposed.
await endWatch();
await client.terminate();
host.dispose('done');
server.dispose();
await provider.dispose();
await rm(folder, { recursive: true });
for (const port of [port1, files.port1]) port.close();

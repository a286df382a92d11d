import { setTimeout as wait } from 'node:timers/promises';
import { createRandom, trialSeeds } from '@zorlen/core/testing';
import type { WatchEvent } from '@zorlen/types';
import { expect, test } from 'vitest';
import type { RuntimeDocumentView } from '../../client/documents/runtime-document-view.ts';
import { createKernelError, createKernelSuccess } from '../../contracts/results.ts';
import type { WorkerFileSystem } from '../../contracts/worker-file-system.ts';
import { adaptInlineFileSystem, type MemoryFileSystem } from '../../memory-file-system/index.ts';
import { defineMiddlewareV2 } from '../../plugins/capability-factories.ts';
import { BoxKernel } from '../fixtures/box-kernel.ts';
import { startHost } from '../fixtures/start-host.ts';
import { filesReadBy } from '../fixtures/files-read-by.ts';

// Files are saved by other programs and brought along by requests, at any moment, and the host hears of it late
// or only that it missed something. In the end each model is shown as a new host shows it.

const entries = ['a.box', 'b.box'];
const parts = ['x.txt', 'y.txt'];
const records = entries.map((path) => `${path}.json`);

/** Lays the values of a file over the model's own, if there is one. */
const savedValues = defineMiddlewareV2({
  id: 'saved',
  name: 'Saved values',
  resolve: ({ entryPath }) => [{ path: `${entryPath}.json` }],
  async completeParameters({ entryPath, parameters }, { filesystem, describe }) {
    const described = await describe();
    if (!described.success) return described;
    const path = `${entryPath}.json`;
    const text = (await filesystem.exists(path)) ? await filesystem.readFile(path, 'utf8') : '{}';
    if (!text.startsWith('{')) return createKernelError([{ ...unreadable, message: text }]);
    return createKernelSuccess({ ...described.data.defaults, ...JSON.parse(text), ...parameters });
  },
});
const unreadable = { code: 'RUNTIME', type: 'runtime', severity: 'error' } as const;

/** Takes its time for reads and watches, and tells of changes when it is asked to. */
function createSlowFileSystem(random: (below: number) => number) {
  const untold: (() => void)[] = [];
  const pause = async () => {
    if (random(4) === 0) await wait(random(25));
  };
  const open = (files: MemoryFileSystem): WorkerFileSystem => {
    const adapted = filesReadBy(files, async (path) => {
      await pause();
      const content = await files.readFile(path);
      await pause();
      return content;
    });
    return {
      ...adapted,
      watchReady(request, handler) {
        const tell = (event: WatchEvent) =>
          untold.push(() => handler(random(20) === 0 ? { type: 'reset' } : event));
        const opening = pause().then(() => adapted.watchReady!(request, tell)); // deaf until then
        return {
          ready: opening.then(({ ready }) => ready),
          closed: opening.then(({ closed }) => closed),
          unsubscribe: () => void opening.then((watch) => watch.unsubscribe()),
        };
      },
    };
  };
  const tell = (count = untold.length) => untold.splice(0, count).forEach((event) => event());
  return { open, tell };
}

test.each(trialSeeds(1, 2, 3, 4, 18))('what is shown follows the files (seed %i)', async (seed) => {
  const random = createRandom(seed);
  const slow = createSlowFileSystem(random);
  const runtime = { middleware: [savedValues()] };
  const { client, files } = await startHost({
    files: { 'a.box': '1', 'b.box': '2 + x.txt', 'x.txt': '3' },
    openFileSystem: slow.open,
    kernel: new BoxKernel({ rarelyResolves: seed % 2 === 0 }),
    runtime,
  });
  const documents = entries.map((path) => client.open({ source: { path } }));
  const views = documents.map((document) => document.view());

  const one = <Value>(values: readonly Value[]): Value => values[random(values.length)]!;
  /** Parts include each other in one direction only. */
  const textOf = (path: string) => {
    const includable = path === 'y.txt' ? [] : path === 'x.txt' ? ['y.txt'] : parts;
    return random(2) === 0 ? [random(9), ...includable].join(' + ') : `${random(9)}`;
  };
  const save = (path = one([...entries, ...parts])) => files.writeFile(path, textOf(path));
  const stage = (path = one([...entries, ...parts])) =>
    void one(documents).update({ stage: { [path]: textOf(path) } });
  const actions: (() => unknown)[] = [
    () => save(),
    () => save(),
    () => stage(),
    () => stage(),
    () => files.writeFile(one(parts), 'wide'),
    () => files.unlink(one([...entries, ...parts])),
    () => files.writeFile(one(records), one(['{"scale":2}', '{ "scale": 2 }', '{}', 'broken'])),
    () => files.writeFile(one(records), `{"scale":${random(3)}}`),
    () => files.unlink(one(records)).catch(() => undefined), // it may be gone
    () => files.rename('y.txt', 'x.txt').catch(() => undefined), // it may be gone
    () => void one(documents).update({ parameters: {} }),
    () => slow.tell(random(3)),
    () => slow.tell(),
    () => wait(random(30)),
    () => wait(random(30)),
  ];
  const fresh = await startHost({ openFileSystem: () => adaptInlineFileSystem(files), runtime });
  // A later change may hide that an earlier one was missed, so there are few between two looks.
  for (let look = 0; look < 10; look += 1) {
    for (let step = random(8); step >= 0; step -= 1) await one(actions)();
    await client.transcode({ from: '', to: '', files: [] }); // by then, all that was brought along is written
    for (const [index, path] of entries.entries()) {
      const document = fresh.client.open({ source: { path } });
      const expected = await shownIn(document.view());
      document.close();
      const shown = async () => (slow.tell(), shownIn(views[index]!));
      await expect.poll(shown, { interval: 5 }).toBe(expected);
    }
  }
});

/** The picture, or what is wrong with the model. */
async function shownIn(view: RuntimeDocumentView): Promise<string> {
  const outcome = await view.read();
  if (outcome.superseded) return shownIn(view);
  const { rendering } = outcome;
  return rendering.success ? (rendering.artifact.content as string) : rendering.issues[0]!.message;
}

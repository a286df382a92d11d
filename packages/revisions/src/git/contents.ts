// Contents of files that go into the store before any revision has them, so that nobody has to hold them all in memory.

import { once } from 'node:events';
import { PassThrough } from 'node:stream';
import type { RevisionPort } from '../contract/port.ts';
import { unreadable, type LargeObjectStore } from '../large-objects/store.ts';
import { writeLooseObject } from './loose-objects.ts';
import { readObjects } from './object-batch.ts';
import type { GitStore } from './store.ts';
import { importContents, listWholeTreeOf } from './trees.ts';

export function createContentStore(
  store: GitStore,
  largeObjects: LargeObjectStore,
): Pick<RevisionPort, 'readContents' | 'takeContents'> {
  return {
    async readContents(wanted) {
      const own = wanted.filter(({ beside }) => !beside);
      const oids = own.map(({ oid }) => oid);
      const contents = await readObjects(store, oids, 'blob');
      for (const { oid, beside } of wanted) {
        const content = beside && (await largeObjects.read(beside));
        if (beside && !content) throw unreadable(undefined);
        if (content) contents.set(oid, content);
      }
      return contents;
    },

    async takeContents({ present } = {}) {
      const presentOids = new Set(await contentsOf(store, present));
      const known = new Set(presentOids);
      let written = 0;
      let pack: ReturnType<typeof beginPack> | undefined;
      return {
        isPresent: (oid) => presentOids.has(oid),

        async add(oid, content) {
          if (known.has(oid)) return;
          known.add(oid);
          const isAlone = content.length >= aloneFrom || written < maximumSmallFiles;
          if (!isAlone || content.length > aloneUpTo) {
            await (pack ??= beginPack(store)).add(content);
          } else {
            written += 1;
            await writeLooseObject(store.gitFolder, { type: 'blob', oid, body: content });
          }
        },
        end: async () => pack?.end(),
      };
    },
  };
}

// Contents that get a file of their own are compressed side by side. Many small ones are written sooner into a single file,
// and very large ones take less memory on their way there.
const aloneFrom = 512 * 1024; // bytes
const aloneUpTo = 16 * 1024 * 1024; // bytes
const maximumSmallFiles = 64;

async function contentsOf(store: GitStore, revisionId: string | undefined): Promise<string[]> {
  if (revisionId === undefined) return [];
  const { files } = await listWholeTreeOf(store, revisionId, { hasSizes: false });
  return Array.from(files.values(), ({ oid }) => oid);
}

function beginPack(store: GitStore) {
  const input = new PassThrough();
  input.on('error', () => undefined); // Git's own words tell what was wrong
  const imported = store.output(importContents, { input });
  imported.catch(() => undefined); // whoever adds or ends hears of it
  let drained: Promise<unknown> | undefined;
  return {
    async add(content: Uint8Array): Promise<void> {
      input.write(`blob\ndata ${content.length}\n`);
      input.write(content);
      if (input.write('\n')) return;
      drained ??= Promise.race([once(input, 'drain'), imported]).finally(
        () => (drained = undefined),
      );
      await drained;
    },
    async end(): Promise<void> {
      input.end('done\n');
      await imported;
    },
  };
}

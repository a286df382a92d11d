/*
 * Finds the source maps that lie beside the scripts of the replicad package, and gives a function
 * that passes stack frames through each of them in turn. The maps are read once, when
 * loadLibrarySources is called, and the function it returns keeps them in memory. A map that can't
 * be used becomes undefined, and its turn leaves the frames unchanged.
 */
import { readdir } from 'node:fs/promises';
import type { OcErrorContext } from '@zorlen/opencascade';
import {
  applyLibrarySourceMaps,
  loadTextFile,
  SourceMapReader,
} from '@zorlen/runtime/kernel-services';
import { z } from 'zod';

const sourceMapSchema = z.object({
  version: z.literal(3),
  sources: z.array(z.string()),
  names: z.array(z.string()),
  mappings: z.string(),
});

/** What traces stack frames inside the library to its sources. Without a map that can be read, they stay as they are. */
export async function loadLibrarySources(): Promise<
  Pick<OcErrorContext, 'applySecondarySourceMaps'>
> {
  const libraryFolder = new URL('.', import.meta.resolve('replicad'));
  const files = await readdir(libraryFolder);
  const scripts = files.filter((name) => name.endsWith('.js') && files.includes(`${name}.map`));
  const maps = await Promise.all(
    scripts.map(async (name) => {
      const library = { pattern: `replicad/dist/${name}`, moduleName: 'replicad' };
      return { library, map: await loadSourceMap(new URL(`${name}.map`, libraryFolder)) };
    }),
  );
  return {
    applySecondarySourceMaps: (frames) =>
      maps.reduce(
        (traced, { library, map }) =>
          map ? applyLibrarySourceMaps(traced, [library], () => map) : traced,
        frames,
      ),
  };
}

async function loadSourceMap({ href }: URL): Promise<SourceMapReader | undefined> {
  // A read that rejects here, outside the try, fails the whole load, while broken JSON or another
  // map version only costs this one map.
  const text = await loadTextFile(href);
  try {
    return text === undefined
      ? undefined
      : new SourceMapReader(sourceMapSchema.parse(JSON.parse(text)));
  } catch {
    return undefined;
  }
}

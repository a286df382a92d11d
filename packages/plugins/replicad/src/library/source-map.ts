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
  const map = await loadReplicadSourceMap();
  const library = { pattern: 'replicad/dist/replicad.js', moduleName: 'replicad' };
  return map
    ? { applySecondarySourceMaps: (frames) => applyLibrarySourceMaps(frames, [library], () => map) }
    : {};
}

async function loadReplicadSourceMap(): Promise<SourceMapReader | undefined> {
  const text = await loadTextFile(`${import.meta.resolve('replicad')}.map`);
  try {
    return text === undefined
      ? undefined
      : new SourceMapReader(sourceMapSchema.parse(JSON.parse(text)));
  } catch {
    return undefined;
  }
}

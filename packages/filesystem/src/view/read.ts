/*
 * Answers reads, streams, stats and existence checks for a project with overlays laid beside it.
 * Each operation has `layers.find` turn the spelled path into a path and a route, then goes to the
 * overlay helpers or to the base provider. Only a stat can move from one to the other, when the
 * project lacks the path.
 */
import { assertRootedPath, isNotFoundError } from '@zorlen/core';
import type { FileStat, FileSystemProvider, ReadRange } from '@zorlen/types';
import { bufferToStream, pulledStream, readRangeOf } from '../byte-stream.ts';
import { projectProvenance, type ViewLayers } from './layers.ts';
import { overlayStat, readOverlayFile } from './overlay.ts';

export function readFrom(layers: ViewLayers): FileSystemProvider['readFile'] {
  function readFile(spelled: string): Promise<Uint8Array>;
  function readFile(spelled: string, encoding: 'utf8'): Promise<string>;
  async function readFile(spelled: string, encoding?: 'utf8'): Promise<Uint8Array | string> {
    const { path, route } = await layers.find(spelled);
    if (route.kind !== 'overlay') {
      return encoding ? layers.base.readFile(path, encoding) : layers.base.readFile(path);
    }
    const bytes = await readOverlayFile(route.overlay, path);
    // With `fatal`, bytes that are not valid UTF-8 make the read fail instead of turning into
    // replacement characters.
    return encoding ? new TextDecoder('utf-8', { fatal: true }).decode(bytes) : bytes;
  }
  return readFile;
}

/** Looks for the file only when it is pulled. */
export function streamFrom(
  layers: ViewLayers,
  spelled: string,
  options: ReadRange = {},
): ReadableStream<Uint8Array> {
  readRangeOf(options); // a wrong range fails at once
  let reader: ReadableStreamDefaultReader<Uint8Array> | undefined;
  return pulledStream(
    options.signal,
    0,
    async () => {
      reader ??= (await openStream(layers, spelled, options)).getReader();
      // At the end `read` gives no value, and the pull then answers with an empty chunk rather
      // than undefined.
      const { value = new Uint8Array() } = await reader.read();
      return value;
    },
    async (reason?: unknown) => reader?.cancel(reason),
  );
}

async function openStream(
  layers: ViewLayers,
  spelled: string,
  options: ReadRange,
): Promise<ReadableStream<Uint8Array>> {
  const { path, route } = await layers.find(spelled);
  if (route.kind !== 'overlay') return layers.base.readFileStream(path, options);
  // The overlay file is read whole and checked against its declared length first, so a short range
  // still costs the full file.
  return bufferToStream(await readOverlayFile(route.overlay, path, options.signal), options);
}

/** `ofProject` tells whether links are followed. */
export async function statFrom(
  layers: ViewLayers,
  spelled: string,
  ofProject: (path: string) => Promise<FileStat>,
): Promise<FileStat> {
  const { path, route } = await layers.find(spelled);
  if (route.kind === 'overlay') return overlayStat(route.overlay, path);
  try {
    return { ...(await ofProject(path)), provenance: projectProvenance(route) };
  } catch (error) {
    // Only a missing path falls through to the first overlay; any other failure of the project is
    // passed on.
    if (route.kind === 'project' || !isNotFoundError(error)) throw error;
    return overlayStat(route.overlays[0]!, path);
  }
}

export async function existsIn(layers: ViewLayers, spelled: string): Promise<boolean> {
  if (layers.access.isHidden(assertRootedPath(spelled))) return false;
  const { path, route } = await layers.find(spelled);
  if (route.kind === 'overlay') return route.overlay.node(path) !== undefined;
  // A merge route counts as existing without asking the base, since `statFrom` can answer for it
  // from an overlay.
  return route.kind === 'merge' || layers.base.exists(path);
}

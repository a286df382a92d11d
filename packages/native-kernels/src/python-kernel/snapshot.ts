/*
 * Turns a model handle into plain data, and later turns that data into a handle of the current
 * worker session. Keeping has the worker write the shapes to an artifact and reads its bytes back.
 * Restoring writes those bytes to a temporary file, lets the worker load it, and joins the new
 * handle ID with the kept facts.
 */
import { randomUUID } from 'node:crypto';
import { rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { KernelRuntime, NativeHandleSnapshot } from '@zorlen/runtime';
import { z } from 'zod';
import { isLive, type PythonKernelContext } from './context.ts';
import type { PythonModelFacts, PythonModelHandle } from './evaluation.ts';

const format = 'qiv-python-model/1';

interface ModelSnapshot {
  readonly format: typeof format;
  readonly facts: PythonModelFacts;
  /** What the worker tells of the shapes, such as their colours. */
  readonly described: unknown;
  readonly shapes: Uint8Array<ArrayBuffer>;
}

const snapshotSchema = z.object({
  described: z.unknown(),
  artifactPath: z.string(),
  byteLength: z.int().min(0),
});

export async function keepModel(
  { handle }: { readonly handle: PythonModelHandle },
  { signal }: KernelRuntime,
  context: PythonKernelContext,
): Promise<NativeHandleSnapshot | undefined> {
  // The handle ID and session generation stay out of `facts`, since they hold only for the session
  // that made the handle; `restoreModel` fills in new ones.
  const { handleId, sessionGeneration: _, hasUnforeseenSources, ...facts } = handle;
  if (hasUnforeseenSources || !isLive(handle, context)) return undefined;
  const { described, ...written } = await context.session.request({
    method: 'snapshot',
    params: { handleId },
    schema: snapshotSchema,
    signal,
  });
  const shapes = await context.session.readArtifact(written);
  return { format, facts, described, shapes } satisfies ModelSnapshot as NativeHandleSnapshot;
}

/** The worker reads the shapes from a file in the one folder that both can write to. */
export async function restoreModel(
  { serialized }: { readonly serialized: NativeHandleSnapshot },
  { signal }: KernelRuntime,
  { session, mirror }: PythonKernelContext,
): Promise<PythonModelHandle | undefined> {
  const { facts, described, shapes, ...kept } = serialized as unknown as ModelSnapshot;
  // Data in another format gives undefined before a file is written or the worker is asked.
  if (kept.format !== format) return undefined;
  const path = join(mirror.artifactPath, `kept-${randomUUID()}`);
  try {
    await writeFile(path, shapes, { flag: 'wx' }); // never through a link that a model has made
    const { handleId } = await session.request({
      method: 'restore',
      params: { described, path },
      schema: z.object({ handleId: z.string() }),
      signal,
    });
    return { ...facts, handleId, sessionGeneration: session.generation! };
  } finally {
    // Runs whether the worker answered or failed. `force` matters when the write itself failed and
    // left no file: removing it then raises no second error.
    await rm(path, { force: true });
  }
}

/*
 * Turns a finished build into a snapshot and back. On the way out only the objects around the
 * bytes are copied, while the byte arrays are shared with the handle. On the way in the shape is
 * checked first and all bytes are copied, so a restored handle owns its memory.
 */
import type { NativeHandleSnapshot, TessellationReport } from '@zorlen/runtime';
import { z } from 'zod';

/** A finished build. No worker is needed to show or export it. */
export interface PicogkHandle {
  readonly glb: Uint8Array;
  readonly tessellation?: TessellationReport;
  /** Files that the model has written itself. */
  readonly authoredFiles?: readonly AuthoredFile[];
}

export interface AuthoredFile {
  readonly name: string;
  readonly mimeType: string;
  readonly bytes: Uint8Array;
}

const amount = z.number().nonnegative();
const tessellationSchema = z.object({
  triangles: amount,
  vertices: amount,
  elapsed: amount,
  voxelSize: amount.optional(),
  adaptivity: z.number().optional(),
});
/**
 * The tessellation and the bytes of authored files stay unknown here, so that each can fail later
 * with a message of its own instead of the one about GLB bytes.
 */
const snapshotSchema = z.object({
  glb: z.instanceof(Uint8Array, { error: 'expected GLB bytes' }),
  tessellation: z.unknown().optional(),
  authoredFiles: z
    .array(z.object({ name: z.string(), mimeType: z.string(), bytes: z.unknown() }))
    .optional(),
});

export function serializeHandle({
  handle: { glb, tessellation, authoredFiles },
}: {
  readonly handle: PicogkHandle;
}): NativeHandleSnapshot {
  // Absent parts leave out their key instead of setting it to undefined.
  return {
    glb,
    ...(tessellation && { tessellation: { ...tessellation } }),
    ...(authoredFiles && { authoredFiles: authoredFiles.map((file) => ({ ...file })) }),
  };
}

export function deserializeHandle({
  serialized,
}: {
  readonly serialized: NativeHandleSnapshot;
}): PicogkHandle {
  // A bare byte array is taken as a GLB without counts or authored files.
  if (serialized instanceof Uint8Array) return { glb: serialized.slice() };
  const { data } = snapshotSchema.safeParse(serialized);
  if (!data) throw new TypeError('Invalid PicoGK serialized handle: expected GLB bytes.');
  const { glb, tessellation, authoredFiles } = data;
  const files = authoredFiles?.map(({ bytes, ...file }) => {
    if (!(bytes instanceof Uint8Array)) throw new TypeError('Invalid authored file bytes.');
    return { ...file, bytes: bytes.slice() };
  });
  // The tessellation is tested against undefined, not for truth, so that a null or 0 reaches the
  // parser and is refused there.
  return {
    glb: glb.slice(),
    ...(tessellation !== undefined && { tessellation: parseTessellation(tessellation) }),
    ...(files && { authoredFiles: files }),
  };
}

function parseTessellation(value: unknown): TessellationReport {
  const { data } = tessellationSchema.safeParse(value);
  if (data) return data as TessellationReport;
  throw new TypeError('Invalid PicoGK serialized handle: expected the counts of its mesh.');
}

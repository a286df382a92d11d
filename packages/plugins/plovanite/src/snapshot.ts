/*
 * Converts evaluated models to plain data and back, so that another worker can go on with them.
 * Maps become records and are rebuilt on the way in. The diagonal is left out and measured again
 * from the picture, which gives the same value.
 */
import { isJsonObject, isPlainRecord } from '@zorlen/core';
import type { NativeHandleSnapshot } from '@zorlen/runtime';
import { glbDiagonal } from './diagonal.ts';
import type { PlovaniteHandle } from './kernel.ts';

/** Writes a handle as plain data. */
export function serializeHandle({
  handle: { files, binaryFiles, diagonal: _measuredAnew, ...rest },
}: {
  readonly handle: PlovaniteHandle;
}): NativeHandleSnapshot {
  return {
    ...(rest as unknown as Record<string, NativeHandleSnapshot>),
    files: Object.fromEntries(files),
    binaryFiles: Object.fromEntries(binaryFiles),
  };
}

export function deserializeHandle({
  serialized,
}: {
  readonly serialized: NativeHandleSnapshot;
}): PlovaniteHandle {
  // These are the fields that restoring and rendering lean on first. With { previewGlb: 1 } the
  // second test already fails and a TypeError follows.
  const isHandle =
    isPlainRecord(serialized) &&
    serialized['previewGlb'] instanceof Uint8Array &&
    typeof serialized['source'] === 'string' &&
    isPlainRecord(serialized['files']) &&
    isPlainRecord(serialized['binaryFiles']) &&
    isJsonObject(serialized['parameters']);
  if (!isHandle) throw new TypeError('Invalid OpenSCAD model snapshot.');
  const handle = serialized as unknown as PlovaniteHandle & {
    readonly files: Readonly<Record<string, string>>;
    readonly binaryFiles: Readonly<Record<string, Uint8Array>>;
  };
  // The spread comes first, so that the maps replace the records of the same names.
  return {
    ...handle,
    files: new Map(Object.entries(handle.files)),
    binaryFiles: new Map(Object.entries(handle.binaryFiles)),
    diagonal: glbDiagonal(handle.previewGlb),
  };
}

/*
 * Sends a drawing or a GLB to the runtime client for conversion into pictures, and checks what
 * goes in and what comes out. exportImage turns failed conversions into errors and marks those
 * that exceed a limit with a code. assertGlb is meant to run before a model is exported, and
 * requireImageFiles after it, since exportImage itself checks neither the bytes nor the number of
 * files.
 */
import { CodedError, type JsonObject } from '@zorlen/core';
import type { DrawingImageOptions, ExportFile, RenderImageOptions } from '@zorlen/runtime';
import type { RuntimeClient } from '@zorlen/runtime/client';
import type { KernelIssue } from '@zorlen/types';
import { messageOfIssues } from '../issues.ts';

/** The format of pictures for the agent: small, and taken by all models. */
export const captureFormat = { id: 'webp', mimeType: 'image/webp' } as const;

export type ImageSource =
  | { readonly drawing: string; readonly options: DrawingImageOptions }
  | { readonly glb: Uint8Array; readonly options: RenderImageOptions };

/** Has a kernel host draw pictures of what it has rendered. */
export async function exportImage(
  client: RuntimeClient,
  source: ImageSource,
  signal: AbortSignal,
): Promise<readonly ExportFile[]> {
  // The union has no tag, so the presence of the drawing key decides the file's name, its type and
  // the source format.
  const isDrawing = 'drawing' in source;
  const file = isDrawing
    ? {
        name: 'drawing.svg',
        mimeType: 'image/svg+xml',
        bytes: new TextEncoder().encode(source.drawing),
      }
    : { name: 'render.glb', mimeType: 'model/gltf-binary', bytes: source.glb };
  const result = await client.transcode({
    from: isDrawing ? 'svg' : 'glb',
    to: captureFormat.id,
    files: [file],
    options: source.options as JsonObject,
    signal,
  });
  if (result.success) return result.data;
  const message = messageOfIssues(result.issues, 'Image capture failed');
  // One issue beyond the limits is enough for the code. withSectionGuidance depends on it to leave
  // such an error alone instead of blaming the cut.
  throw result.issues.some(isBeyondLimits)
    ? new CodedError('RESULT_TOO_LARGE', message)
    : new Error(message);
}

function isBeyondLimits({ details, message }: KernelIssue): boolean {
  // The code alone covers other unreadable files too, so the wording has to decide. The pattern
  // accepts a message that begins with "GLB accessor" or "GLB accessors" and mentions a limit
  // later on.
  const isUnreadable = details?.['type'] === 'render' && details['code'] === 'parse';
  return isUnreadable && /^GLB accessors? .*limit/.test(message);
}

/** The pictures that were asked for, and no others. */
export function requireImageFiles(
  files: readonly ExportFile[],
  count: number,
  names?: readonly string[],
): readonly ExportFile[] {
  const { mimeType } = captureFormat;
  // Names are compared position by position, so the right files in the wrong order fail as well.
  const isExpected = (file: ExportFile, index: number) =>
    file.mimeType === mimeType &&
    file.bytes.length > 0 &&
    (names === undefined || file.name === names[index]);
  if (files.length === count && files.every(isExpected)) return files;
  throw new Error(`Image capture expected ${count} non-empty ${mimeType} artifact(s)`);
}

export function assertGlb(bytes: Uint8Array): void {
  // The bytes may be a window into a larger buffer, so its offset and length have to be passed
  // along.
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  // The length comes first because reading a header field from fewer than 12 bytes would throw a
  // RangeError. The last field is the container's stated length, so a file that was cut short or
  // has bytes appended is rejected.
  const isGlb =
    bytes.length >= 12 &&
    view.getUint32(0, true) === 0x46546c67 && // "glTF"
    view.getUint32(4, true) === 2 &&
    view.getUint32(8, true) === bytes.length;
  if (!isGlb) throw new Error('Evaluated GLTF display artifact is not a GLB 2 container');
}

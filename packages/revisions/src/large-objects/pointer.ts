import { sha256Hex } from '@zorlen/core';
import { placeholderForm } from '@zorlen/filesystem';
import type { LfsPointer } from '../contract/tree.ts';

/** No longer file is a pointer. */
export const maximumPointerBytes = 1024;

/** Thousands of small files are asked about, and nearly all are told by it. */
const firstByte = 'v'.charCodeAt(0);

/** Returns nothing for any other content. */
export function readLfsPointer(content: Uint8Array): LfsPointer | undefined {
  if (content.length > maximumPointerBytes || content[0] !== firstByte) return undefined;
  const match = placeholderForm.exec(Buffer.from(content).toString());
  return match ? Object.freeze({ oid: match[1]!, size: Number(match[2]) }) : undefined;
}

const longestEditedBytes = 2 * maximumPointerBytes;

/** Whether somebody has written into the text of a pointer, here of any or of a certain one. */
export function isEditedPointer(content: Uint8Array, pointer?: LfsPointer): boolean {
  if (content.length > longestEditedBytes || content.length === 0) return false;
  const text = Buffer.from(content.buffer, content.byteOffset, content.length);
  const parts = pointer
    ? [`oid sha256:${pointer.oid}`, `size ${pointer.size}`]
    : ['oid sha256:', 'https://git-lfs.github.com/spec/'];
  return parts.some((part) => text.includes(part)) && readLfsPointer(content) === undefined;
}

export function pointerFileOf({ oid, size }: LfsPointer): Uint8Array {
  return Buffer.from(
    `version https://git-lfs.github.com/spec/v1\noid sha256:${oid}\nsize ${size}\n`,
  );
}

interface PointerFile {
  readonly pointer: LfsPointer;
  /** The file that stands for the content. */
  readonly bytes: Uint8Array;
}

/** Pointer files by the very bytes of the content, which never change once a tree holds them. */
const known = new WeakMap<Uint8Array, PointerFile>();

export function lfsPointerFor(content: Uint8Array): PointerFile {
  return known.getOrInsertComputed(content, () => {
    const pointer = { oid: sha256Hex(content), size: content.length };
    return { pointer, bytes: pointerFileOf(pointer) };
  });
}

/*
 * Reads a file into text that can be edited and turns what goes wrong into a value the caller can
 * show. The checks run in order of cost: the size before the bytes are read, the bytes before they
 * are decoded, and the digest only for a text that passed.
 */
import { isNotFoundError } from '@zorlen/core';
import { placeholderForm, seemsBinary } from '@zorlen/filesystem/client';
import { reasonOf } from '../reason-of.ts';
import { decodeText, type TextForm } from './text-form.ts';

/** A text as it was found on the disk. */
export interface DiskText {
  readonly text: string;
  readonly form: TextForm;
  /** The digest of the file's bytes, not of the text. */
  readonly sha256: string;
}

/** Nothing where there is no file. */
export type FoundText = DiskText | { readonly problem: string } | undefined;

export interface FileReader {
  sizeOf(path: string): Promise<number>;
  read(path: string): Promise<Uint8Array>;
}

const MAX_BYTES = 32 * 1024 * 1024; // nobody writes longer texts

export async function findText(path: string, files: FileReader): Promise<FoundText> {
  try {
    // Exactly 33,554,432 bytes still pass.
    if ((await files.sizeOf(path)) > MAX_BYTES) {
      return { problem: 'This file is too long to be edited.' };
    }
    const bytes = await files.read(path);
    if (seemsBinary(bytes)) return { problem: 'This file is no text.' };
    const decoded = decodeText(bytes);
    if (decoded && placeholderForm.test(decoded.text)) {
      return { problem: 'What is in this file is still to come.' };
    }
    return decoded
      ? { ...decoded, sha256: await sha256Of(bytes) }
      : {
          problem:
            'This text isn’t in UTF-8. To edit it here, save it so in another text editor first.',
        };
  } catch (error) {
    // A missing file counts as nothing found, while other failures become a problem, so that an
    // unreadable file isn't taken for an absent one.
    return isNotFoundError(error) ? undefined : { problem: reasonOf(error) };
  }
}

export async function sha256Of(bytes: Uint8Array): Promise<string> {
  const digest = await crypto.subtle.digest('SHA-256', bytes as Uint8Array<ArrayBuffer>);
  // Byte 10 becomes `0a`. Without the padding it would be `a`, and the digest would lose its fixed
  // 64 digits.
  return Array.from(new Uint8Array(digest), (byte) => byte.toString(16).padStart(2, '0')).join('');
}

/*
 * Reads a text file for the agent, whole or as a range of lines. The bytes are fetched once and
 * serve both the decoded text and the digest, so the revision in the answer belongs to exactly the
 * text that was paged. Foreign encodings and binary content are turned down before decoding.
 */
import { assertRootedPath, CodedError, contentDigestOf } from '@zorlen/core';
import { detectImageFormat } from '@zorlen/core/images';
import { seemsBinary } from '@zorlen/filesystem';
import type { z } from 'zod';
import type { readFileInputSchema } from '../../contract/schemas/read-file.ts';
import { hasForeignByteOrderMark } from '../../edit/text-snapshot.ts';
import { pageOf } from './file-page.ts';
import { fileHandler } from './file-handler.ts';

export const handleReadFile = fileHandler<z.infer<typeof readFileInputSchema>>(
  async ({ targetFile, offset = 1, limit = Infinity }, files) => {
    const path = assertRootedPath(targetFile);
    const bytes = await files.readBinaryFile(path);
    // A final newline counts as one more, empty line: "a\nb\n" gives 3 lines. An empty file has 1,
    // so offset 1 works there.
    const lines = textOf(path, bytes).split('\n');
    if (offset > lines.length) {
      const message = `'${path}' has only ${lines.length} lines.`;
      throw new CodedError('validationError', message);
    }
    const wanted = lines.slice(offset - 1, offset - 1 + limit);
    const page = pageOf(wanted, { startLine: offset, totalLines: lines.length });
    // The digest covers the whole file, even when only a page of it is returned.
    return { path, ...page, revision: { path, digest: contentDigestOf(bytes) } };
  },
);

function textOf(path: string, bytes: Uint8Array): string {
  // Tested before `seemsBinary`, so that such a file gets the encoding error whatever the second
  // test would say.
  if (hasForeignByteOrderMark(bytes)) {
    const message = `'${path}' is not UTF-8 text. Only UTF-8 text files are supported.`;
    throw new CodedError('unsupportedTextEncoding', message);
  }
  if (seemsBinary(bytes)) {
    const wayOn = detectImageFormat(bytes)
      ? ' To see this picture, have the person attach it to a message.'
      : '';
    const message = `'${path}' is a binary file and holds no text.${wayOn}`;
    throw new CodedError('validationError', message);
  }
  // Old exchange formats come in other encodings: what is plain in them can still be read.
  return new TextDecoder().decode(bytes);
}

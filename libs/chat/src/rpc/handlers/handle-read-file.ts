import { assertRootedPath, CodedError, contentDigestOf } from '@zorlen/core';
import { seemsBinary } from '@zorlen/filesystem';
import type { z } from 'zod';
import type { readFileInputSchema } from '../../contract/schemas/read-file.ts';
import { hasForeignByteOrderMark } from '../../edit/text-snapshot.ts';
import { fileHandler } from './file-handler.ts';

/** Characters of one answer, which are some 10,000 tokens. */
const maximumCharacters = 40_000;

export const handleReadFile = fileHandler<z.infer<typeof readFileInputSchema>>(
  async ({ targetFile, offset = 1, limit = Infinity }, files) => {
    const path = assertRootedPath(targetFile);
    const bytes = await files.readBinaryFile(path);
    const lines = textOf(path, bytes).split('\n');
    if (offset > lines.length) {
      const message = `'${path}' has only ${lines.length} lines.`;
      throw new CodedError('validationError', message);
    }
    const { content, endLine, isCut } = linesFrom(lines, offset - 1, limit);
    const notes = [
      isCut && `Line ${endLine} is cut: it has ${lines[endLine - 1]!.length} characters.`,
      endLine < lines.length && `Go on with offset ${endLine + 1}.`,
    ].filter((note) => note !== false);
    return {
      path,
      content,
      startLine: offset,
      endLine,
      totalLines: lines.length,
      ...(notes.length > 0 && { message: notes.join(' ') }),
      revision: { path, digest: contentDigestOf(bytes) },
    };
  },
);

function textOf(path: string, bytes: Uint8Array): string {
  if (hasForeignByteOrderMark(bytes)) {
    const message = `'${path}' is not UTF-8 text. Only UTF-8 text files are supported.`;
    throw new CodedError('unsupportedTextEncoding', message);
  }
  if (seemsBinary(bytes)) {
    throw new CodedError('validationError', `'${path}' is a binary file and holds no text.`);
  }
  // Old exchange formats come in other encodings: what is plain in them can still be read.
  return new TextDecoder().decode(bytes);
}

/** As many whole lines as there is room for, or the beginning of one that alone is too long. */
function linesFrom(lines: readonly string[], first: number, limit: number) {
  let characters = 0;
  let end = first;
  while (end < lines.length && end - first < limit) {
    characters += lines[end]!.length + 1;
    if (characters > maximumCharacters) break;
    end += 1;
  }
  if (end > first) {
    return { content: lines.slice(first, end).join('\n'), endLine: end, isCut: false };
  }
  const content = lines[first]!.slice(0, maximumCharacters);
  return { content, endLine: first + 1, isCut: true };
}

/*
 * Appends text to a file and reports the size of the added piece in UTF-8 bytes, not characters:
 * "é" counts as 2. Errors become refusals through `fileHandler`.
 */
import { assertRootedPath } from '@zorlen/core';
import { fileHandler } from './file-handler.ts';

/** No tool appends, so no schema has this. */
export interface AppendFileInput {
  readonly targetFile: string;
  readonly content: string;
}

export const handleAppendFile = fileHandler<AppendFileInput>(
  async ({ targetFile, content }, files) => {
    const path = assertRootedPath(targetFile);
    const bytesWritten = new TextEncoder().encode(content).length;
    await files.appendFile(path, content);
    return { message: `Appended ${bytesWritten} bytes to ${path}`, bytesWritten };
  },
);

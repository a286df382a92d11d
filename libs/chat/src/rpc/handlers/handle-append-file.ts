import { assertRootedPath } from '@zorlen/core';
import { fileHandler } from './file-handler.ts';

export const handleAppendFile = fileHandler<{
  readonly targetFile: string;
  readonly content: string;
}>(async ({ targetFile, content }, files) => {
  const path = assertRootedPath(targetFile);
  const bytesWritten = new TextEncoder().encode(content).length;
  await files.appendFile(path, content);
  return { message: `Appended ${bytesWritten} bytes to ${path}`, bytesWritten };
});

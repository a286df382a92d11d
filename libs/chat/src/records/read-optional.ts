import { CodedError, codeOf } from '@zorlen/core';
import type { ToolFileSystem } from '@zorlen/filesystem';
import { maximumRecordBytes } from '@zorlen/workbench';

/** Reads the text of a small record of the application, or nothing when there is none. For tools that change one. */
export async function readOptional(
  files: Pick<ToolFileSystem, 'exists' | 'readFile' | 'stat'>,
  path: string,
): Promise<string | undefined> {
  if (!(await files.exists(path))) return undefined;
  const { isDirectory, size } = await files.stat(path);
  if (isDirectory || size > maximumRecordBytes) throw invalidRecord('invalid record size', path);
  try {
    return await files.readFile(path);
  } catch (error) {
    if (codeOf(error) !== 'INVALID_TEXT_ENCODING') throw error;
    throw invalidRecord('invalid UTF-8 record', path, error);
  }
}

function invalidRecord(message: string, recordPath: string, cause?: unknown): CodedError {
  return Object.assign(new CodedError('INVALID_RECORD', message, { cause }), { recordPath });
}

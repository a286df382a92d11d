/*
 * Reads an entry's parameter record through the project's file client and checks it before it is
 * returned.
 */
import { isNotFoundError } from '@zorlen/core';
import {
  defaultParameterRecord,
  parameterEntryPath,
  requireParameterRecord,
} from '@zorlen/parameters';
import type { ParameterRecord } from '@zorlen/types';
import type { Project } from './project.ts';

/** Returns undefined for a record that can't be read. */
export async function readRecord(
  project: Project,
  entry: string,
): Promise<ParameterRecord | undefined> {
  try {
    const files = await project.files;
    return requireParameterRecord(await files.readFile(parameterEntryPath(entry)));
  } catch (error) {
    // Without a file the defaults hold. Whatever else is thrown above, by the connection, the
    // reading or the check, gives undefined.
    return isNotFoundError(error) ? defaultParameterRecord : undefined;
  }
}

import { isNotFoundError, seemsBinary } from '@zorlen/filesystem/client';
import type { SourceText } from '../panels/source-panel.ts';
import { reasonOf } from '../reason-of.ts';
import type { Project } from './project.ts';

const MAX_SHOWN_BYTES = 1024 * 1024; // longer texts would hold up the page, and nobody reads them here

/** Reads a file for people, or says why it can't be shown. */
export async function readText(project: Project, path: string): Promise<SourceText> {
  try {
    const files = await project.files;
    const { size } = await files.stat(path);
    if (size > MAX_SHOWN_BYTES) return { problem: 'This file is too long to be shown.' };
    const bytes = await files.readFile(path);
    return seemsBinary(bytes)
      ? { problem: 'This file is no text.' }
      : new TextDecoder().decode(bytes);
  } catch (error) {
    if (isNotFoundError(error)) return { problem: 'This file isn’t there any more.' };
    return { problem: reasonOf(error) };
  }
}

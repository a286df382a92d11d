import { hasSameFiles } from '@zorlen/filesystem/client';
import type { SourceRevision } from '@zorlen/runtime';
import type { Project } from './project.ts';

/** Whether the project's files and saved values are still those that something was made from. */
export async function hasSources(
  project: Pick<Project, 'files'>,
  { files: known }: SourceRevision,
): Promise<boolean> {
  return hasSameFiles(await project.files, known);
}

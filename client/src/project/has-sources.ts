import type { SourceRevision } from '@zorlen/runtime';
import type { Project } from './project.ts';

/** Whether the project's files and saved values are still those that something was made from. */
export async function hasSources(
  project: Pick<Project, 'files'>,
  { files: known }: SourceRevision,
): Promise<boolean> {
  const files = await project.files;
  const hashes = await files.hashFiles(Object.keys(known));
  return Object.entries(known).every(([path, digest]) =>
    digest === 'missing' ? hashes[path] === 'missing' : digest === `sha256:${hashes[path]}`,
  );
}

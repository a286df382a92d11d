import { joinRootedPath } from '@zorlen/core';
import type { MachineJob } from '@zorlen/runtime/machines';
import type { Project } from '../project/project.ts';
import { isOver } from './words.ts';

const KEPT_MILLISECONDS = 24 * 60 * 60 * 1000;
const folderOfPrograms = '.qiv/artifacts';

const uuid = String.raw`[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}`;
/** Of one print there may be two folders: it is sliced again once its filaments are known. */
const callPattern = new RegExp(`^(${uuid})(?:-filaments)?__`);

/**
 * The folders with programs that were sliced for the person's jobs, if these ended more than a day ago. What the agent has
 * exported lies in the same place, and perhaps the prints of other devices, of whose jobs nothing is known here.
 */
export function oldPrograms(
  folders: readonly string[],
  jobs: readonly MachineJob[],
  now: number,
): readonly string[] {
  const callOf = (folder: string) => callPattern.exec(folder)?.[1];
  const jobsByCall = Map.groupBy(
    jobs.filter(({ artifact }) => artifact.path.startsWith(`${folderOfPrograms}/`)),
    ({ artifact }) => callOf(artifact.path.slice(folderOfPrograms.length + 1)),
  );
  const isDone = (job: MachineJob) =>
    job.requestedBy.kind === 'user' &&
    isOver(job) &&
    now - Date.parse(job.updatedAt) > KEPT_MILLISECONDS;
  return folders.filter((folder) => {
    const call = callOf(folder);
    return call !== undefined && jobsByCall.get(call)?.every(isDone);
  });
}

export async function removeOldPrograms(
  project: Project,
  jobs: readonly MachineJob[],
): Promise<void> {
  const files = await project.files;
  const folders = await files.readdir(folderOfPrograms);
  for (const name of oldPrograms(folders, jobs, Date.now())) {
    const folder = joinRootedPath(folderOfPrograms, name);
    for (const file of await files.readdir(folder))
      await files.unlink(joinRootedPath(folder, file));
    await files.rmdir(folder);
  }
}
